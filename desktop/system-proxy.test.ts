/*
 * Checks that the differing outputs of three system programs lead to the same proxy settings, and
 * that a proxy from the environment takes precedence.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { standIn } from "../tests/support/stand-in-programs.ts";
import { readSystemProxy } from "./system-proxy.ts";

// Each output describes a:1 for HTTP and b:2 for HTTPS. Windows lists HTTPS first, so the order
// must not matter.
for (const [platform, program, output] of [
  [
    "win32",
    "reg.exe",
    "  ProxyEnable    REG_DWORD    0x1\r\n  ProxyServer    REG_SZ    https=b:2;http=a:1\r\n  ProxyOverride    REG_SZ    *.lan;c\r\n",
  ],
  [
    "darwin",
    "scutil",
    "ExceptionsList : <array> {\n 0 : *.lan\n 1 : c\n}\nHTTPEnable : 1\nHTTPPort : 1\nHTTPProxy : a\nHTTPSEnable : 1\nHTTPSPort : 2\nHTTPSProxy : b\n",
  ],
  [
    "linux",
    "gsettings",
    [
      " ignore-hosts ['*.lan', 'c']",
      " mode 'manual'",
      ".http host 'a'",
      ".http port 1",
      ".https host 'b'",
      ".https port 2",
    ]
      .map((line) => `org.gnome.system.proxy${line}\n`)
      .join(""),
  ],
] as const) {
  test(`the proxy comes from the environment, else from ${program}`, async (t) => {
    standIn(t, platform, { [program]: { output } });
    // The empty environment keeps proxy variables of the machine that runs the test out of the
    // result.
    assert.deepEqual(await readSystemProxy(platform, {}), {
      http_proxy: "a:1",
      https_proxy: "b:2",
      no_proxy: "*.lan,c",
    });
    assert.equal((await readSystemProxy(platform, { HTTPS_PROXY: "http://d:3" })).https_proxy, "http://d:3");
  });
}
