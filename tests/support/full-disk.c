// Preloaded into the commands of a server, this gives the disk at $FULL_DISK a quota of $FULL_DISK_BYTES as network disks
// have it: what `cp` and `mv` write there seems to have room until they close the file. That fails, and the file has its
// length, but not its content.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

static int is_above_quota(int file, struct stat *written) {
  const char *program = program_invocation_short_name;
  struct stat disk;
  struct statfs room;
  if (strcmp(program, "cp") != 0 && strcmp(program, "mv") != 0) return 0;
  if ((fcntl(file, F_GETFL) & O_ACCMODE) == O_RDONLY || fstat(file, written) || !S_ISREG(written->st_mode)) return 0;
  if (stat(getenv("FULL_DISK"), &disk) || disk.st_dev != written->st_dev || fstatfs(file, &room)) return 0;
  return (room.f_blocks - room.f_bfree) * room.f_bsize > strtoull(getenv("FULL_DISK_BYTES"), NULL, 10);
}

// With $FULL_DISK_TELLS_ONCE, the disk complains only once of the files that have one name.
static int has_told(int file) {
  char link[32], path[PATH_MAX] = "", told[2 * PATH_MAX];
  if (!*getenv("FULL_DISK_TELLS_ONCE")) return 0;
  sprintf(link, "/proc/self/fd/%d", file);
  if (readlink(link, path, sizeof path - 1) < 0) abort();
  sprintf(told, "%s-%s", getenv("FULL_DISK"), basename(path));
  return mkdir(told, 0700) != 0;
}

int close(int file) {
  int (*real)(int) = (int (*)(int))dlsym(RTLD_NEXT, "close");
  struct stat written;
  if (!is_above_quota(file, &written)) return real(file);
  fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, written.st_size);
  int is_silent = has_told(file);
  real(file);
  if (is_silent) return 0;
  errno = EDQUOT;
  return -1;
}
