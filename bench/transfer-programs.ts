/** The programs that our transfers are compared with. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Direction, Places } from "../tests/support/transfers.ts";

export interface Copy extends Places {
  direction: Direction;
  isFolder: boolean;
}

export interface Login {
  host: string;
  port: number;
  username: string;
  keyFile: string;
}

/** Makes the copy. Without one it only logs in. */
export type Program = (login: Login, copy?: Copy) => Promise<void>;

export const sshOptions = ({ keyFile }: Pick<Login, "keyFile">) => [
  ...["-F", "none", "-i", keyFile],
  ...["-oStrictHostKeyChecking=no", "-oUserKnownHostsFile=/dev/null", "-oLogLevel=ERROR"],
];

export const sftp: Program = (login, copy) => {
  const command = copy ? `${copy.direction === "download" ? "get" : "put"} -r ${copy.from} ${copy.to}` : "";
  const target = ["-P", String(login.port), `${login.username}@${login.host}`];
  return run("sftp", [...sshOptions(login), "-b", "-", ...target], `${command}\n`);
};

export const lftp =
  ({ isParallel = false } = {}): Program =>
  (login, copy) => {
    const commands = [
      "set cmd:fail-exit yes",
      `set sftp:connect-program "ssh -a -x ${sshOptions(login).join(" ")}"`,
      ...(isParallel ? ["set sftp:max-packets-in-flight 64", "set mirror:parallel-transfer-count 16"] : []),
      `open -u ${login.username}, -p ${login.port} sftp://${login.host}`,
      copy ? lftpCommand(copy, isParallel) : "cd /",
    ];
    return run("lftp", ["--norc", "-c", commands.join("; ")]);
  };

function lftpCommand({ direction, isFolder, from, to }: Copy, isParallel: boolean): string {
  if (isFolder) return `mirror ${direction === "upload" ? "-R" : ""} ${from} ${to}`;
  if (direction === "upload") return `put ${from} -o ${to}`;
  return `${isParallel ? "pget -n 8" : "get"} ${from} -o ${to}`;
}

const RCLONE_PARALLEL = ["--transfers=16", "--checkers=16", "--multi-thread-streams=8", "--multi-thread-cutoff=16M"];

export const rclone =
  ({ isParallel = false } = {}): Program =>
  ({ host, port, username, keyFile }, copy) => {
    const login = [
      `--sftp-host=${host}`,
      `--sftp-port=${port}`,
      `--sftp-user=${username}`,
      `--sftp-key-file=${keyFile}`,
    ];
    const options = ["--config=", "--quiet", ...login, ...(isParallel ? RCLONE_PARALLEL : [])];
    if (!copy) return run("rclone", [...options, "lsf", ":sftp:.ssh"]);
    const { direction, from, to } = copy;
    const places = direction === "download" ? [`:sftp:${from}`, to] : [from, `:sftp:${to}`];
    return run("rclone", [...options, "copyto", ...places]);
  };

async function run(program: string, args: string[], input?: string): Promise<void> {
  const child = spawn(program, args, { stdio: ["pipe", "ignore", "inherit"] });
  child.stdin.end(input);
  const [code] = await once(child, "close");
  if (code !== 0) throw new Error(`${program} ended with ${code}`);
}
