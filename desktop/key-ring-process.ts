/**
 * A separate process that makes one request to the system's key ring. If the message contains a key, that key is
 * stored. The answer is the stored key.
 */
process.once("message", async ({ key }: { key?: string }) => {
  try {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // The package's other store for Linux loses everything when the computer restarts.
    const entry = new AsyncEntry("Zyravik", "storage key", { linux: { store: "secret-service" } });
    if (key !== undefined) await entry.setPassword(key);
    process.send?.({ key: await entry.getPassword() });
  } catch (error) {
    process.send?.({ error: (error as Error).message });
  }
});
// A normal exit would wait for as long as a locked key ring asks the user for its password.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
