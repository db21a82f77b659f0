/**
 * A program of its own that asks the system's key ring once: it gets the key to store, or none to read it, and answers
 * with the stored key.
 */
process.once("message", async ({ key }: { key?: string }) => {
  try {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // The other store on Linux forgets everything at the next restart.
    const entry = new AsyncEntry("Zyravik", "storage key", { linux: { store: "secret-service" } });
    if (key !== undefined) await entry.setPassword(key);
    process.send?.({ key: await entry.getPassword() });
  } catch (error) {
    process.send?.({ error: (error as Error).message });
  }
});
// A normal exit would wait until the user has answered a locked key ring.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
