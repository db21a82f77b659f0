import assert from "node:assert/strict";
import { test } from "node:test";
import { standIn } from "../../tests/support/stand-in-programs.ts";
import { localPing } from "./local-ping.ts";

/**
 * Not a whole number of seconds, so the Linux rows show the rounding up to 60, while Windows and
 * macOS get the milliseconds.
 */
const PATIENT_MS = 59_500;

test("the system's ping measures loopback", async () => {
  const { latency, ttl } = await localPing("127.0.0.1", PATIENT_MS);
  assert.ok(latency >= 0 && ttl > 0);
});

for (const [platform, host, command, output, latency, ttl] of [
  [
    "linux",
    "db1.msk.example",
    "ping -c 1 -W 60 db1.msk.example",
    "PING db1.msk.example\nttl=57 time=12.3 ms",
    12.3,
    57,
  ],
  ["linux", "[fe80::1%eth0]", "ping -6 -c 1 -W 60 fe80::1%eth0", "0 received", -1, 0],
  ["win32", "::1", "ping.exe -6 -n 1 -w 59500 ::1", "Reply from ::1: time<1ms", 1, 0],
  ["darwin", "www.msn.example", "ping -c 1 -W 59500 www.msn.example", "www.msn.example ttl=9 time=4.5 ms", 4.5, 9],
  ["darwin", "::1", "ping6 -c 1 ::1", "icmp_seq=0 hlim=64 time=0.07 ms", 0.07, 64],
] as const) {
  test(`on ${platform} ${host} is pinged with ${command}`, async (t) => {
    const [program = "", ...args] = command.split(" ");
    const callOf = standIn(t, platform, { [program]: { output } });
    assert.deepEqual(await localPing(host, PATIENT_MS), { latency, ttl });
    // The environment is split off because it also holds whatever the test process inherited.
    const { environment, ...call } = callOf(program);
    assert.deepEqual(call.args, args);
    if (platform !== "win32") assert.equal(environment.LC_ALL, "C");
  });
}

test("a ping that could not be sent says why, and is told apart from one without an answer", async (t) => {
  const lost = "1 packets transmitted, 0 received, 100% packet loss, time 0ms";
  // Exit code 1 makes each run fail. "100% " shows that the ping was sent, so no reason is given;
  // in "1%eth0" no space follows the percent sign, so that line is reported as the reason.
  for (const [output, errors, failure] of [
    [lost, "", {}],
    ["", "ping: socket: Operation not permitted\n", { failure: "ping: socket: Operation not permitted" }],
    ["PING fe80::1%eth0 (fe80::1%eth0)", "", { failure: "PING fe80::1%eth0 (fe80::1%eth0)" }],
  ] as const) {
    standIn(t, "linux", { ping: { output, errors, code: 1 } });
    assert.deepEqual(await localPing("db.example", PATIENT_MS), { latency: -1, ttl: 0, ...failure });
  }
});

test("a host that ping would take for an option starts nothing", async (t) => {
  const callOf = standIn(t, "linux", { ping: { output: "time=1 ms" } });
  assert.deepEqual(await localPing("-f"), { latency: -1, ttl: 0 });
  // Asking for a call that never took place throws, which proves that no program was started.
  assert.throws(() => callOf("ping"));
});
