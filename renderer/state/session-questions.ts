import { create } from "zustand";
import type { LoginRefusal } from "../../bridge/error-kinds.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { HostKeyInfo, LoginQuestion } from "../../bridge/records/sessions.ts";
import { generateId } from "./generate-id.ts";
import { onLinkLost, onLinkUp, onSessionReleased } from "./session-lifecycle.ts";

/** A server's key that the session's connection doesn't know. */
export interface HostKeyQuestion extends HostKeyInfo {
  sessionId: string;
}

/** What a server asks during the login of a session. */
export interface LoginQuestionInfo extends LoginQuestion {
  sessionId: string;
}

/** A session whose login has failed; another password, or the one of its key, may let it in. */
export interface PasswordRetryInfo {
  sessionId: string;
  connection: ConnectionConfig;
  error: string;
  /** The place of the jump host that asks; otherwise it is the server. */
  jumpHost?: number | undefined;
  refusal: LoginRefusal;
}

export type SessionQuestion = { id: string } & (
  | { kind: "host-key"; info: HostKeyQuestion }
  | { kind: "login"; info: LoginQuestionInfo }
  | { kind: "password"; info: PasswordRetryInfo }
);

/** The questions that sessions wait on, oldest first. Only the first is on the screen, until it is answered. */
export const useSessionQuestions = create<{ questions: SessionQuestion[] }>(() => ({ questions: [] }));

function append(question: SessionQuestion): void {
  useSessionQuestions.setState(({ questions }) => ({ questions: [...questions, question] }));
}

/** The core repeats an open question after a tab has moved, also to a window that has it already. */
export function askHostKey(info: HostKeyQuestion): void {
  const isAsked = useSessionQuestions
    .getState()
    .questions.some(
      (open) =>
        open.kind === "host-key" && open.info.sessionId === info.sessionId && open.info.hostHash === info.hostHash,
    );
  if (!isAsked) append({ id: generateId(), kind: "host-key", info });
}

export function askLoginQuestion(info: LoginQuestionInfo): void {
  const isAsked = useSessionQuestions
    .getState()
    .questions.some(
      (open) => open.kind === "login" && open.info.sessionId === info.sessionId && open.info.id === info.id,
    );
  if (!isAsked) append({ id: generateId(), kind: "login", info });
}

export const askPassword = (info: PasswordRetryInfo): void => append({ id: generateId(), kind: "password", info });

export const isAskingUser = (sessionId: string): boolean =>
  useSessionQuestions.getState().questions.some(({ info }) => info.sessionId === sessionId);

export function endQuestion(id: string): void {
  useSessionQuestions.setState(({ questions }) => ({ questions: questions.filter((question) => question.id !== id) }));
}

/** Drops the questions of an attempt that has ended and no longer waits for an answer. */
export function dropQuestions(sessionId: string): void {
  const { questions } = useSessionQuestions.getState();
  const remaining = questions.filter(({ info }) => info.sessionId !== sessionId);
  if (remaining.length < questions.length) useSessionQuestions.setState({ questions: remaining });
}

onLinkUp(dropQuestions);
onLinkLost(dropQuestions);
onSessionReleased(dropQuestions);
