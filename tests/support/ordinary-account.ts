import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";

/** No account of the machine has it, and neither has that of the test servers. */
const USER_ID = 20_011;

const SET_UP = `
path=$PATH
PATH=/usr/sbin:/usr/bin:/sbin:/bin
mount --bind "$1/passwd" /etc/passwd
mount --bind "$2" "$1/program"
[ -z "$SLOW_DISK" ] || mount --bind "$SLOW_DISK" "$SLOW_DISK"
user=$3
enter=
# The system lets nobody make a sandbox who sees only a part of its files. This part is all of them.
if [ "$4" = without-sandbox ]; then
  mkdir -p "$1/root"
  mount --rbind / "$1/root"
  enter="chroot $1/root"
fi
shift 4
exec $enter setpriv --pdeathsig KILL --reuid "$user" --regid "$user" --clear-groups env PATH="$path" "$@"`;

export interface OrdinaryAccount {
  /** The same program and arguments, run by the account. The process keeps its id. */
  command(program: string, ...args: string[]): [program: string, ...args: string[]];
  /** Where the account finds the folder that it was given to read. */
  program: string;
  /** What `XDG_RUNTIME_DIR` names. */
  runtimeDirectory: string;
}

/**
 * An account without any rights, as the program's users have one. The tests run as root, for whom a browser behaves
 * differently and every file is open. Only what is started by `command` sees the account. `program` is mounted into its
 * home, since the path to it may be closed to others.
 */
export function createOrdinaryAccount(home: string, program: string, { canMakeSandbox = true } = {}): OrdinaryAccount {
  const own = path.join(home, ".account");
  const place = path.join(own, "program");
  const runtimeDirectory = path.join(own, "run");
  mkdirSync(place, { recursive: true });
  mkdirSync(runtimeDirectory, { recursive: true, mode: 0o700 });
  const accounts = readFileSync("/etc/passwd", "utf8");
  writeFileSync(path.join(own, "passwd"), `${accounts}someone:x:${USER_ID}:${USER_ID}::${home}:/bin/bash\n`);
  giveToOrdinaryAccount(home);
  return {
    command: (...command) => {
      const sandbox = canMakeSandbox ? "with-sandbox" : "without-sandbox";
      const setUp = ["/bin/sh", "-ec", SET_UP, "sh", own, program, `${USER_ID}`, sandbox];
      return ["/usr/bin/unshare", "--mount", ...setUp, ...command];
    },
    program: place,
    runtimeDirectory,
  };
}

/** Files of a program that runs already may vanish meanwhile, which is no failure. */
export function giveToOrdinaryAccount(item: string): void {
  spawnSync("chown", ["-hR", `${USER_ID}:${USER_ID}`, item]);
}
