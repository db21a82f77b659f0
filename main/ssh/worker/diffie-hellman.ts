import { createPublicKey, diffieHellman, generateKeyPairSync, type KeyObject } from "node:crypto";

const BIT_STRING = 3;
const INTEGER = 2;
const SEQUENCE = 0x30;
/** 1.2.840.113549.1.3.1, which names a key for this exchange. */
const KEY_AGREEMENT = Buffer.from("06092a864886f70d010301", "hex");

/**
 * Does the same as `createDiffieHellman` of Node.js, which first checks whether the number that it gets is a safe prime.
 * For one of 8192 bits, as some servers choose it, that takes many seconds, and the connection stands still meanwhile.
 * OpenSSH does not check it either: the server's signature covers it.
 */
export function createFastDiffieHellman(prime: Buffer, generator: Buffer) {
  const { publicKey, privateKey } = generateKeyPairSync("dh", {
    prime,
    generator: generator.readUIntBE(0, generator.length),
  });
  return {
    generateKeys: () => publicValue(publicKey),
    computeSecret(othersValue: Buffer): Buffer {
      const group = sequence(integer(prime), integer(generator));
      const value = element(BIT_STRING, Buffer.concat([Buffer.of(0), integer(othersValue)]));
      const key = sequence(sequence(KEY_AGREEMENT, group), value);
      return diffieHellman({ privateKey, publicKey: createPublicKey({ key, type: "spki", format: "der" }) });
    },
    getPrime: () => prime,
    getGenerator: () => generator,
  };
}

/** The public value is the last element of the key, and nearly as long as the prime. */
function publicValue(key: KeyObject): Buffer {
  const der = key.export({ type: "spki", format: "der" });
  let [start, end] = [0, der.length];
  // Enters the outer sequence, skips the group, and enters the bit string and the integer.
  for (const step of ["enter", "skip", "enter", "enter"]) {
    const lengthBytes = (der[start + 1] ?? 0) & 0x80 ? (der[start + 1] ?? 0) & 0x7f : 0;
    const length = lengthBytes ? der.readUIntBE(start + 2, lengthBytes) : (der[start + 1] ?? 0);
    const isBitString = der[start] === BIT_STRING;
    start += 2 + lengthBytes;
    end = start + length;
    if (step === "skip") start = end;
    else if (isBitString) start += 1;
  }
  return der.subarray(start, end);
}

const sequence = (...elements: Buffer[]): Buffer => element(SEQUENCE, Buffer.concat(elements));

function integer(value: Buffer): Buffer {
  const first = value.findIndex((byte) => byte !== 0);
  const digits = value.subarray(Math.max(0, first));
  return element(INTEGER, (digits[0] ?? 0) & 0x80 ? Buffer.concat([Buffer.of(0), digits]) : digits);
}

function element(tag: number, content: Buffer): Buffer {
  const { length } = content;
  const header = length < 0x80 ? [tag, length] : [tag, 0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from(header), content]);
}
