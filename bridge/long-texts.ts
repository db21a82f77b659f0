/**
 * The text of a document may have megabytes. In one message it would hold up all that comes after it, such as terminal
 * output and typed keys. A long one therefore travels by itself, in parts between which other messages pass.
 */

/** In UTF-16 units. A text that is no longer stays in its message. */
export const TEXT_PART_LENGTH = 64 * 1024;

type Member = (...args: never[]) => unknown;
type Listen = (channel: string, callback: (...payload: unknown[]) => unknown) => () => void;

/** Runs in the page as its own text, like the functions in `zyravik.ts`. */
export function passLongTexts(members: Record<string, Member>, listen: Listen, partLength: number) {
  const {
    "sftp.readDocument": read,
    "sftp.writeDocument": write,
    "sftp.sendTextPart": sendPart,
  } = members as Record<
    "sftp.readDocument" | "sftp.writeDocument" | "sftp.sendTextPart",
    (...args: unknown[]) => Promise<unknown>
  >;

  members["sftp.readDocument"] = async (...[sessionId, path, encoding = ""]: unknown[]) => {
    const textId = crypto.randomUUID();
    const parts: unknown[] = [];
    const stopListening = listen("sftp:text-part", (id, part) => {
      if (id === textId) parts.push(part);
    });
    try {
      const document = (await read(sessionId, path, encoding, textId)) as object;
      return parts.length > 0 ? { ...document, content: parts.join("") } : document;
    } finally {
      stopListening();
    }
  };

  members["sftp.writeDocument"] = async (...[sessionId, path, document]: unknown[]) => {
    const { content } = document as { content: string };
    if (content.length <= partLength) return write(sessionId, path, document);
    const textId = crypto.randomUUID();
    for (let start = 0; start < content.length; start += partLength) {
      await sendPart(textId, content.slice(start, start + partLength));
    }
    return write(sessionId, path, { ...(document as object), content: "" }, textId);
  };
}
