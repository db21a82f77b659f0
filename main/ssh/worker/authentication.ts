import { userInfo } from "node:os";
import type {
  AnyAuthMethod,
  AuthenticationType,
  AuthHandlerMiddleware,
  BaseAgent,
  OpenSSHAgent,
  ParsedKey,
  Prompt,
} from "ssh2";
import type { JumpHostConfig } from "../../../bridge/records/connections.ts";
import type { LoginQuestion } from "../../../bridge/records/sessions.ts";
import { readPrivateKey } from "./private-key.ts";
import { ssh2 } from "./ssh2-internals.ts";

/** The data for a login, which are the same for a server and for a jump host. */
export type Account = Pick<
  JumpHostConfig,
  "username" | "authMethod" | "password" | "privateKey" | "passphrase" | "useAgent"
>;

/** Resolves with an answer for each prompt. Fails if the user gives up. */
export type AskUser = (question: Pick<LoginQuestion, "name" | "instructions" | "prompts">) => Promise<string[]>;

export interface AuthenticationOptions {
  askUser: AskUser;
  /** Called when the server's questions cannot be answered. */
  fail(error: Error): void;
  /** Offers the password before the keys, because the server has disconnected after too many refused keys. */
  isPasswordFirst: boolean;
}

export interface Authentication {
  chooseNext: AuthHandlerMiddleware;
  /** Whether the server has got a password or answers of the user. */
  hasTriedPassword(): boolean;
  /** Whether the server has got only keys so far, although there is a password. */
  hasUntriedPassword(): boolean;
}

/**
 * OpenSSH disconnects at the sixth refused attempt by default, and each key counts as one. The password needs the last
 * one for itself.
 */
const MAX_KEYS_BEFORE_PASSWORD = 5;
const SECRET_METHODS: readonly AuthenticationType[] = ["password", "publickey", "keyboard-interactive"];
/** How often the user may answer the server's questions, as with OpenSSH's client. */
const MAX_ROUNDS = 3;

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
export function authentication(account: Account, options: AuthenticationOptions): Authentication {
  const { authMethod, password = "", privateKey = "", passphrase = "" } = account;
  const username = account.username || userInfo().username;
  const prompts = new PromptAnswers(password, options.askUser);
  const byPassword: AnyAuthMethod = { type: "password", username, password };
  const byPrompts: AnyAuthMethod = {
    type: "keyboard-interactive",
    username,
    prompt: (name, instructions, _language, asked, answer) => {
      prompts.answer(name, instructions, asked).then(answer).catch(options.fail);
    },
  };
  const byKey = () => ({ type: "publickey", username, key: readPrivateKey(privateKey, passphrase) }) as const;

  const agent = account.useAgent ? agentPath() : undefined;
  const ownKey = authMethod === "publickey" && (privateKey || !agent) ? byKey() : undefined;
  const keys: AnyAuthMethod[] = ownKey ? [ownKey] : [];
  /** The keys of the agent for which there was no room before the password. */
  const lastKeys: AnyAuthMethod[] = [];
  if (agent) {
    const byAgent = (from: number, to?: number): AnyAuthMethod => {
      return { type: "agent", username, agent: openAgent(agent, from, to, ownKey?.key) };
    };
    const room = password ? MAX_KEYS_BEFORE_PASSWORD - keys.length : undefined;
    keys.push(byAgent(0, room));
    if (room) lastKeys.push(byAgent(room));
  }
  const secrets: AnyAuthMethod[] = [];
  if (authMethod === "keyboard-interactive") secrets.push(byPrompts);
  else if (password && (authMethod === "password" || options.isPasswordFirst)) secrets.push(byPassword);
  const chosen = options.isPasswordFirst ? [...secrets, ...keys] : [...keys, ...secrets];
  if (chosen.length === 0) chosen.push({ type: "none", username }, byPassword);
  const [first] = chosen;
  const fallbacks = (password ? [byPassword, byPrompts] : [byPrompts]).filter((method) => !chosen.includes(method));
  let hasSpareKey = authMethod !== "publickey" && privateKey !== "";

  let last: AnyAuthMethod | undefined;
  let isPasswordTried = false;
  let isPasswordWrong = false;
  let hasFactor = false;
  let rounds = 0;
  let hasTriedNone = false;

  const chooseNext: AuthHandlerMiddleware = (accepted: AuthenticationType[] | null, isPartialSuccess, next) => {
    const isAccepted = (method: AnyAuthMethod) => accepted === null || accepted.includes(nameOnTheWire(method));
    const take = (methods: AnyAuthMethod[]) => {
      const index = methods.findIndex(isAccepted);
      return index < 0 ? undefined : methods.splice(index, 1)[0];
    };
    if (isPartialSuccess) hasFactor = true;
    if (last && last === first && !isPartialSuccess && !isAccepted(last)) chosen.unshift(last);
    if (last && isPassword(last) && !isPartialSuccess && isAccepted(last)) {
      if (last === byPrompts && prompts.hasAskedUser && rounds < MAX_ROUNDS) chosen.unshift(last);
      else isPasswordWrong = true;
    }

    last = take(chosen);
    // Without a known password, the page asks for it, and can save it. Only what else a server wants to know is asked
    // for here.
    const mayFallBack = password !== "" || hasFactor || !accepted?.includes("password");
    if (!last && !isPasswordWrong && mayFallBack) last = take(fallbacks);
    if (!last && !isPasswordWrong && hasSpareKey && accepted?.includes("publickey")) {
      hasSpareKey = false;
      last = byKey();
    }
    last ??= take(lastKeys);
    // A server that knows its users by other means accepts no secrets at all.
    if (!last && !hasTriedNone && accepted && !accepted.some((name) => SECRET_METHODS.includes(name))) {
      hasTriedNone = true;
      last = { type: "none", username };
    }
    if (last === byPrompts) rounds += 1;
    if (last && isPassword(last)) isPasswordTried = password !== "";
    next(last ?? (false as unknown as AnyAuthMethod)); // `false` tells the library that there is no further method.
  };
  return {
    chooseNext,
    hasTriedPassword: () => isPasswordTried || prompts.hasAskedUser,
    hasUntriedPassword: () => last !== undefined && password !== "" && !isPasswordTried,
  };
}

const nameOnTheWire = ({ type }: AnyAuthMethod): AuthenticationType => (type === "agent" ? "publickey" : type);

const isPassword = ({ type }: AnyAuthMethod): boolean => type === "password" || type === "keyboard-interactive";

/** Offers some of the agent's keys, without the one that has been offered already. */
function openAgent(path: string, from: number, to: number | undefined, offered: ParsedKey | undefined): BaseAgent {
  const agent = ssh2.createAgent(path) as OpenSSHAgent;
  const getIdentities = agent.getIdentities.bind(agent);
  const isOffered = (key: ParsedKey) => offered?.getPublicSSH().equals(key.getPublicSSH());
  agent.getIdentities = (done) =>
    getIdentities((error, keys) => {
      const others = keys?.filter((key) => !isOffered("pubKey" in key ? (key.pubKey as ParsedKey) : key));
      done(error, others?.slice(from, to));
    });
  return agent;
}

const PASSWORD_PROMPT = /passwor[dt]|密码|密碼|口令/i;
const ONE_TIME_PROMPT = /one.?time|\botp\b|一次性|动态|動態/i;

/**
 * Answers what a server asks by keyboard-interactive authentication. The known password answers the first prompt for a
 * password. Everything else, such as a one-time code or a new password, only the user can know.
 */
class PromptAnswers {
  hasAskedUser = false;
  readonly #password: string;
  readonly #askUser: AskUser;
  #isPasswordGiven = false;

  constructor(password: string, askUser: AskUser) {
    this.#password = password;
    this.#askUser = askUser;
  }

  async answer(name: string, instructions: string, prompts: Prompt[]): Promise<string[]> {
    const own = this.#password && !this.#isPasswordGiven ? prompts.findIndex(asksForPassword) : -1;
    if (own >= 0) this.#isPasswordGiven = true;
    const open = prompts.filter((_, index) => index !== own).map(({ prompt, echo = false }) => ({ prompt, echo }));
    if (open.length === 0) return [this.#password];
    this.hasAskedUser = true;
    const answers = await this.#askUser({ name, instructions, prompts: open });
    return own < 0 ? answers : answers.toSpliced(own, 0, this.#password);
  }
}

const asksForPassword = ({ prompt, echo }: Prompt): boolean =>
  !echo && PASSWORD_PROMPT.test(prompt) && !ONE_TIME_PROMPT.test(prompt);
