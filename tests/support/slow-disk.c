// Preloaded into Node.js, this makes the disk below the folder $SLOW_DISK as slow as the file $SLOW_DISK_SPEED says: the
// milliseconds of each look at a file, the bytes that are read or written in a second, and the milliseconds of a flush.
// While that file is empty, the disk does not answer.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <linux/fcntl.h>
#include <limits.h>
#include <pthread.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <time.h>
#include <unistd.h>

enum operation { LOOK, MOVE, FLUSH };

static char folder[PATH_MAX], speed_file[PATH_MAX];
static long (*system_call)(long, ...);
static pthread_mutex_t disk = PTHREAD_MUTEX_INITIALIZER;

__attribute__((constructor)) static void prepare(void) {
  system_call = (long (*)(long, ...))dlsym(RTLD_NEXT, "syscall");
  // The programs on the way to Node.js pass all of this on, and those that it starts do without.
  if (strcmp(program_invocation_short_name, "node") != 0 || !getenv("SLOW_DISK")) return;
  strncpy(folder, getenv("SLOW_DISK"), sizeof folder - 1);
  strncpy(speed_file, getenv("SLOW_DISK_SPEED"), sizeof speed_file - 1);
  unsetenv("LD_PRELOAD");
}

static void sleep_ms(double ms) {
  struct timespec time = {ms / 1000, (long)(ms * 1e6) % 1000000000};
  nanosleep(&time, NULL);
}

static void wait_for_disk(const char *path, enum operation operation, size_t length) {
  if (!*folder || !path || strncmp(path, folder, strlen(folder)) != 0) return;
  double look_ms, bytes_per_second, flush_ms;
  for (char text[100] = "";; sleep_ms(20)) {
    long file = system_call(SYS_openat, AT_FDCWD, speed_file, O_RDONLY | O_CLOEXEC);
    if (file < 0) return;
    system_call(SYS_read, file, text, sizeof text - 1);
    system_call(SYS_close, file);
    if (sscanf(text, "%lf %lf %lf", &look_ms, &bytes_per_second, &flush_ms) == 3) break;
  }
  if (operation == LOOK) return sleep_ms(look_ms);
  if (operation == FLUSH) return sleep_ms(flush_ms);
  pthread_mutex_lock(&disk); // All threads share its speed.
  sleep_ms(length * 1000 / bytes_per_second);
  pthread_mutex_unlock(&disk);
}

static void wait_for_file(int file, enum operation operation, size_t length) {
  char link[40], path[PATH_MAX] = "";
  if (!*folder) return;
  snprintf(link, sizeof link, "/proc/self/fd/%d", file);
  if (system_call(SYS_readlinkat, AT_FDCWD, link, path, sizeof path - 1) > 0) wait_for_disk(path, operation, length);
}

static size_t length_of(const struct iovec *parts, int count) {
  size_t length = 0;
  for (int index = 0; index < count; index++) length += parts[index].iov_len;
  return length;
}

#define DELAYED(type, name, parameters, arguments, delay)                                                              \
  type name parameters {                                                                                               \
    static type(*real) parameters;                                                                                     \
    if (!real) real = (type(*) parameters)dlsym(RTLD_NEXT, #name);                                                     \
    delay;                                                                                                             \
    return real arguments;                                                                                             \
  }
#define PARTS int file, const struct iovec *parts, int count

DELAYED(ssize_t, read, (int file, void *to, size_t size), (file, to, size), wait_for_file(file, MOVE, size))
DELAYED(ssize_t, pread64, (int file, void *to, size_t size, off64_t at), (file, to, size, at),
        wait_for_file(file, MOVE, size))
DELAYED(ssize_t, write, (int file, const void *from, size_t size), (file, from, size), wait_for_file(file, MOVE, size))
DELAYED(ssize_t, pwrite64, (int file, const void *from, size_t size, off64_t at), (file, from, size, at),
        wait_for_file(file, MOVE, size))
DELAYED(ssize_t, writev, (PARTS), (file, parts, count), wait_for_file(file, MOVE, length_of(parts, count)))
DELAYED(ssize_t, pwritev64, (PARTS, off64_t at), (file, parts, count, at),
        wait_for_file(file, MOVE, length_of(parts, count)))
DELAYED(int, fsync, (int file), (file), wait_for_file(file, FLUSH, 0))
DELAYED(int, fdatasync, (int file), (file), wait_for_file(file, FLUSH, 0))
DELAYED(int, access, (const char *path, int mode), (path, mode), wait_for_disk(path, LOOK, 0))
DELAYED(int, unlink, (const char *path), (path), wait_for_disk(path, LOOK, 0))
DELAYED(int, rename, (const char *from, const char *to), (from, to), wait_for_disk(to, LOOK, 0))
DELAYED(int, open64, (const char *path, int flags, mode_t mode), (path, flags, mode), wait_for_disk(path, LOOK, 0))
DELAYED(int, open, (const char *path, int flags, mode_t mode), (path, flags, mode), wait_for_disk(path, LOOK, 0))

// Node.js looks at files by this.
long syscall(long number, ...) {
  va_list list;
  long values[6];
  va_start(list, number);
  for (int index = 0; index < 6; index++) values[index] = va_arg(list, long);
  va_end(list);
  if (!system_call) prepare();
  if (number == SYS_statx) wait_for_disk((const char *)values[1], LOOK, 0);
  return system_call(number, values[0], values[1], values[2], values[3], values[4], values[5]);
}
