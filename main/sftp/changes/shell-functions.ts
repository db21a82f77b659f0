import { shellQuote } from "../../../bridge/shell-quote.ts";

/** The words of a failure about one path, as a format for `printf`. */
export const asFormat = (failureOf: (path: string) => Error): string => shellQuote(failureOf("%s").message);

/** The shell does not see the mark: its files are not those of SFTP. */
export const OTHER_FILES_EXIT_CODE = 9;

/*
 * What the scripts of this folder share. They run in every POSIX shell, with the tools of GNU, BSD and BusyBox.
 *
 * `holds_mount` tells whether a path is a mount point or holds one, which is then `$mount`. A disk can be mounted twice,
 * so the numbers of devices do not tell.
 *
 * `find_mark` waits for the mark `$name` in a directory, since it is created at the same time. `$is_newer` is then the
 * test of `find` for what has changed later; BusyBox has only the one for contents. Where times are compared in whole
 * seconds, that begins one second before the mark, so that no change is overlooked in the second in which it was set.
 *
 * `is_within` tells whether a directory is another one or lies in it, also by way of links or of a second mount.
 */
export const SHELL_FUNCTIONS = `
newline='
'
exists() { [ -e "$1" ] || [ -L "$1" ]; }
mounts="$newline$(
  if [ -r /proc/self/mountinfo ]; then
    printf '%b' "$(cut -d ' ' -f 5 /proc/self/mountinfo | sed 's/\\\\/\\\\0/g')"
  else
    mount 2>/dev/null | sed 's/^.* on \\(\\/.*\\) (.*$/\\1/'
  fi
)$newline"
holds_mount() {
  if [ "\${1%/*}" != "$parent" ] || [ -z "$real" ]; then
    parent="\${1%/*}" real=$(cd -P "\${1%/*}/" 2>/dev/null && pwd -P)
  fi
  full="\${real%/}/\${1##*/}"
  case "$mounts" in
    *"$newline$full$newline"*) mount="$full" ;;
    *"$newline$full/"*) mount="\${mounts#*"$newline$full/"}"; mount="$full/\${mount%%"$newline"*}" ;;
    *) return 1 ;;
  esac
}
find_mark() {
  mark="$1/$name"
  for second in 1 2 3; do [ -f "$mark" ] || sleep 1; done
  [ -f "$mark" ] || exit ${OTHER_FILES_EXIT_CODE}
  is_newer=-cnewer
  find "$mark" -cnewer "$mark" >/dev/null 2>&1 || is_newer=-newer
  case "$is_newer $(stat -c %y "$mark" 2>/dev/null)" in
    -newer*|*.000000000*) look_back ;;
  esac
}
look_back() {
  before=$(stat -c %Y "$mark" 2>/dev/null) && before="@$((before - 1))" || return
  if find "$mark" -newerct "$before" >/dev/null 2>&1; then
    is_newer=-newerct mark="$before"
  elif [ ! -s "$mark" ]; then
    # With its content, it tells that it is dated back.
    echo >"$mark" && touch -d "$before" "$mark"
  fi 2>/dev/null
}
is_within() {
  (
    cd -P "$1/" 2>/dev/null || exit 1
    until [ . -ef "$2" ]; do [ "$(pwd -P)" != / ] && cd .. || exit 1; done
  )
}
`;
