import { shellQuote } from "../../bridge/shell-quote.ts";
import { quotePath } from "../sftp/remote-command.ts";

/*
 * Runs on the server, where names are bytes: many archives hold names that are not UTF-8.
 *
 * `check` looks for all that would stop `merge` half-way, before anything is changed. `merge` only renames, so each old
 * file is replaced in one step, and a link is replaced and never followed. A directory that is on both sides stays the
 * old one, with its owner, mode and time.
 */
const MERGE_SCRIPT = `
set -e
is_directory() { [ -d "$1" ] && [ ! -L "$1" ]; }
exists() { [ -e "$1" ] || [ -L "$1" ]; }
refuse() { printf '%s: %s\\n' "$1" "$2" >&2; exit 1; }

check() (
  chmod u+rwx "$1"
  [ -x "$2" ] || refuse "没有权限写入目录" "$2"
  for new in "$1"/* "$1"/.[!.]* "$1"/..?*; do
    exists "$new" || continue
    old="$2/\${new##*/}"
    if is_directory "$old"; then
      is_directory "$new" || refuse "拒绝用文件替换目录目标" "$old"
      check "$new" "$old"
    elif [ ! -w "$2" ]; then
      refuse "没有权限写入目录" "$2"
    elif [ -k "$2" ] && [ ! -O "$2" ] && [ -e "$old" ] && [ ! -O "$old" ] && [ "$(id -u)" != 0 ]; then
      refuse "没有权限替换文件" "$old"
    fi
  done
)

merge() (
  for new in "$1"/* "$1"/.[!.]* "$1"/..?*; do
    if is_directory "$new" && is_directory "$2/\${new##*/}"; then merge "$new" "$2/\${new##*/}"; fi
  done
  touch -r "$2" "$time"
  for new in "$1"/* "$1"/.[!.]* "$1"/..?*; do
    is_directory "$new" || continue
    old="$2/\${new##*/}"
    if exists "$old"; then rm -f "$old"; fi
    # Only a writable directory can move to another parent.
    if [ ! -w "$new" ]; then chmod u+w "$new"; mv "$new" "$old"; chmod u-w "$old"; fi
  done
  find "$1" -mindepth 1 -maxdepth 1 -exec sh -c 'mv -f "$@" "$0/"' "$2" {} +
  # Only its owner may set a directory's time.
  touch -r "$time" "$2" 2>/dev/null || true
  rmdir "$1"
)

time=$(mktemp)
trap 'rm -f "$time"' EXIT
check "$1" "$2"
merge "$1" "$2"
`;

/** Moves all that `source` holds into the directory `target`, and removes `source`. */
export const buildMergeCommand = (source: string, target: string): string =>
  `sh -c ${shellQuote(MERGE_SCRIPT)} sh ${quotePath(source)} ${quotePath(target)}`;
