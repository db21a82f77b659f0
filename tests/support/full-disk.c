// Preloaded into the commands of a server, this gives the disk at $FULL_DISK a quota of $FULL_DISK_BYTES as network disks
// have it: what `cp` and `mv` write there seems to have room until they close the file. That fails, and the file has its
// length, but not its content.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/statfs.h>

static int is_above_quota(int file, struct stat *written) {
  const char *program = program_invocation_short_name;
  struct stat disk;
  struct statfs room;
  if (strcmp(program, "cp") != 0 && strcmp(program, "mv") != 0) return 0;
  if ((fcntl(file, F_GETFL) & O_ACCMODE) == O_RDONLY || fstat(file, written) || !S_ISREG(written->st_mode)) return 0;
  if (stat(getenv("FULL_DISK"), &disk) || disk.st_dev != written->st_dev || fstatfs(file, &room)) return 0;
  return (room.f_blocks - room.f_bfree) * room.f_bsize > strtoull(getenv("FULL_DISK_BYTES"), NULL, 10);
}

int close(int file) {
  int (*real)(int) = (int (*)(int))dlsym(RTLD_NEXT, "close");
  struct stat written;
  if (!is_above_quota(file, &written)) return real(file);
  fallocate(file, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, written.st_size);
  real(file);
  errno = EDQUOT;
  return -1;
}
