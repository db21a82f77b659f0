import { userInfo } from "node:os";
import type { AnyAuthMethod, AuthenticationType, AuthHandlerMiddleware, Prompt } from "ssh2";
import type { JumpHostConfig } from "../../../bridge/records/connections.ts";
import { readPrivateKey } from "./private-key.ts";

/** How somebody logs in: the same fields for a server and for a jump host. */
export type Account = Pick<
  JumpHostConfig,
  "username" | "authMethod" | "password" | "privateKey" | "passphrase" | "useAgent"
>;

/** Where the user's SSH agent listens, if one runs. */
export function agentPath(): string | undefined {
  return process.env.SSH_AUTH_SOCK || (process.platform === "win32" ? "\\\\.\\pipe\\openssh-ssh-agent" : undefined);
}

/**
 * Offers the server one way to log in after the other.
 *
 * The chosen way goes first, without the customary question for what the server accepts: that saves a round trip. The
 * password stands in where the server asks for it in another way than expected, or as a second factor after a key. It
 * is not offered twice to a server that has refused it, since servers lock accounts after a few wrong ones.
 */
export function authentication(account: Account): AuthHandlerMiddleware {
  const { authMethod, password = "", privateKey = "", passphrase = "" } = account;
  const username = account.username || userInfo().username;
  const byPassword: AnyAuthMethod = { type: "password", username, password };
  // Further questions are about something else, such as a one-time code, and one with echo is about no secret.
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

  const first: AnyAuthMethod[] = [];
  const agent = account.useAgent ? agentPath() : undefined;
  if (agent) first.push({ type: "agent", username, agent });
  if (authMethod === "publickey" && (privateKey || !agent)) {
    first.push({ type: "publickey", username, key: readPrivateKey(privateKey, passphrase) });
  }
  if (password && authMethod !== "publickey") {
    first.push(authMethod === "password" ? byPassword : byPrompts);
  }
  if (first.length === 0) first.push({ type: "none", username }, byPassword);
  const fallbacks = password ? [byPassword, byPrompts].filter((method) => !first.includes(method)) : [];

  let last: AnyAuthMethod | undefined;
  let isPasswordWrong = false;
  return (accepted: AuthenticationType[] | null, isPartialSuccess, next) => {
    const isAccepted = (method: AnyAuthMethod) => accepted === null || accepted.includes(nameOnTheWire(method));
    const usesPassword = last?.type === "password" || last?.type === "keyboard-interactive";
    if (last && usesPassword && !isPartialSuccess && isAccepted(last)) isPasswordWrong = true;

    do last = first.shift();
    while (last && !isAccepted(last));
    if (!last && !isPasswordWrong) {
      last = fallbacks.find(isAccepted);
      if (last) fallbacks.splice(fallbacks.indexOf(last), 1);
    }
    next(last ?? (false as unknown as AnyAuthMethod)); // `false` is how the library learns that nothing is left.
  };
}

function nameOnTheWire({ type }: AnyAuthMethod): AuthenticationType {
  return type === "agent" ? "publickey" : type;
}
