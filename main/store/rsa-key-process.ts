/** A program of its own that makes one RSA key pair: it gets the options as a message, and answers with the pair. */
import { generateKeyPair, type RSAKeyPairOptions } from "node:crypto";

process.once("message", (options: RSAKeyPairOptions) => {
  generateKeyPair("rsa", options, (error, publicKey, privateKey) => {
    process.send?.(error ? { error: error.message } : { publicKey, privateKey });
  });
});
// A normal exit would wait until the key is made.
process.on("disconnect", () => process.kill(process.pid, "SIGKILL"));
