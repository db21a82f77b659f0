import { userInfo } from "node:os";
import type { AnyAuthMethod, AuthenticationType, AuthHandlerMiddleware, Prompt } from "ssh2";
import type { JumpHostConfig } from "../../../bridge/records/connections.ts";
import { readPrivateKey } from "./private-key.ts";

/** The data for a login, which are the same for a server and for a jump host. */
export type Account = Pick<
  JumpHostConfig,
  "username" | "authMethod" | "password" | "privateKey" | "passphrase" | "useAgent"
>;

/** Where the user's SSH agent listens, if one runs. */
export function agentPath(): string | undefined {
  return process.env.SSH_AUTH_SOCK || (process.platform === "win32" ? "\\\\.\\pipe\\openssh-ssh-agent" : undefined);
}

/**
 * Offers the server one authentication method after another.
 *
 * The chosen method is tried without first asking the server which ones it accepts: that saves a round trip. A server
 * that wants another method first refuses the attempt without checking it, so the chosen one is tried again later.
 *
 * The password is also used if the server asks for it in another way than expected or as a further factor, and so is a
 * stored key. A refused password is not tried again, because servers lock accounts after a few wrong ones.
 */
export function authentication(account: Account): AuthHandlerMiddleware {
  const { authMethod, password = "", privateKey = "", passphrase = "" } = account;
  const username = account.username || userInfo().username;
  const byPassword: AnyAuthMethod = { type: "password", username, password };
  // Only the first prompt with hidden input gets the password. Later prompts ask for something else, such as a one-time
  // code, and a prompt with visible input does not ask for a secret.
  let isPasswordGiven = false;
  const answerPrompt = ({ echo }: Prompt) => {
    if (echo || isPasswordGiven) return "";
    isPasswordGiven = true;
    return password;
  };
  const byPrompts: AnyAuthMethod = {
    type: "keyboard-interactive",
    username,
    prompt: (_name, _instructions, _language, prompts, answer) => answer(prompts.map(answerPrompt)),
  };
  const byKey = (): AnyAuthMethod => ({ type: "publickey", username, key: readPrivateKey(privateKey, passphrase) });

  const chosen: AnyAuthMethod[] = [];
  const agent = account.useAgent ? agentPath() : undefined;
  if (agent) chosen.push({ type: "agent", username, agent });
  if (authMethod === "publickey" && (privateKey || !agent)) chosen.push(byKey());
  if (password && authMethod !== "publickey") chosen.push(authMethod === "password" ? byPassword : byPrompts);
  if (chosen.length === 0) chosen.push({ type: "none", username }, byPassword);
  const [first] = chosen;
  const fallbacks = password ? [byPassword, byPrompts].filter((method) => !chosen.includes(method)) : [];
  let hasSpareKey = authMethod !== "publickey" && privateKey !== "";

  let last: AnyAuthMethod | undefined;
  let isPasswordWrong = false;
  return (accepted: AuthenticationType[] | null, isPartialSuccess, next) => {
    const isAccepted = (method: AnyAuthMethod) => accepted === null || accepted.includes(nameOnTheWire(method));
    const take = (methods: AnyAuthMethod[]) => {
      const index = methods.findIndex(isAccepted);
      return index < 0 ? undefined : methods.splice(index, 1)[0];
    };
    if (last && last === first && !isPartialSuccess && !isAccepted(last)) chosen.unshift(last);
    const usesPassword = last?.type === "password" || last?.type === "keyboard-interactive";
    if (last && usesPassword && !isPartialSuccess && isAccepted(last)) isPasswordWrong = true;

    last = take(chosen) ?? (isPasswordWrong ? undefined : take(fallbacks));
    if (!last && !isPasswordWrong && hasSpareKey && accepted?.includes("publickey")) {
      hasSpareKey = false;
      last = byKey();
    }
    next(last ?? (false as unknown as AnyAuthMethod)); // `false` tells the library that there is no further method.
  };
}

function nameOnTheWire({ type }: AnyAuthMethod): AuthenticationType {
  return type === "agent" ? "publickey" : type;
}
