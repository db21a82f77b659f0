import { type ErrorKind, type Failure, kindOf, type Sentence, sentenceOf } from "../../../bridge/error-kinds.ts";

/** Describes an error in the form in which it is sent to the core. */
export function failureOf(error: unknown): Failure {
  const kind = kindOf(error) ?? kindOfSftpStatus(error);
  const sentence = sentenceOf(error) ?? sentenceOfSftpStatus(error);
  return { error: errorText(error), ...(kind && { kind }), ...(sentence && { sentence }) };
}

export const SFTP_FAILURE = 4;
const SFTP_STATUS_KINDS = new Map<unknown, ErrorKind>([
  [2, "not-found"],
  [3, "permission-denied"],
  [8, "unsupported"],
]);

/** Only the standard texts are replaced: a server's own text says more. */
const SFTP_STATUS_SENTENCES = new Map<unknown, [standardWords: string, sentence: string]>([
  [2, ["No such file", "服务器上没有此文件或目录"]],
  [3, ["Permission denied", "服务器拒绝访问：没有权限"]],
  [SFTP_FAILURE, ["Failure", "服务器未能完成此操作"]],
]);

function sentenceOfSftpStatus(error: unknown): Sentence | undefined {
  const { code, message } = error as { code?: unknown; message?: unknown };
  const [standardWords, sentence] = SFTP_STATUS_SENTENCES.get(code) ?? [];
  return sentence && message === standardWords ? [sentence] : undefined;
}

function kindOfSftpStatus(error: unknown): ErrorKind | undefined {
  if (!(error instanceof Error && "code" in error)) return undefined;
  // Some servers use one status for every failure, and only their text says that the path does not exist.
  if (error.code === SFTP_FAILURE && /^no such file/i.test(error.message)) return "not-found";
  return SFTP_STATUS_KINDS.get(error.code);
}

/**
 * Returns the text of an error. If no address of a host can be reached, the error has no text itself, but contains one
 * error for each.
 */
export function errorText(error: unknown): string {
  if (error instanceof AggregateError && error.errors.length > 0) return errorText(error.errors.at(-1));
  return error instanceof Error ? error.message || error.name : String(error);
}
