import { createHash, createPrivateKey, createPublicKey, sign, verify } from 'node:crypto';

/** A package is an archive whose last member holds the signature of all before it; tools for packages pass it over. */
const MEMBER = '_ambrovex-sign';
const SIGNATURE_BYTES = 64;
const HEADER = Buffer.from(
  `${MEMBER.padEnd(16)}${'0'.padEnd(12)}${'0'.padEnd(6)}${'0'.padEnd(6)}${'100644'.padEnd(8)}${String(SIGNATURE_BYTES).padEnd(10)}\`\n`,
);
const END_BYTES = HEADER.length + SIGNATURE_BYTES;

/** What is to stand behind a package for it to count as released. `privateKey` is an Ed25519 key as PEM. */
export function signedEnd(content: Buffer, privateKey: string): Buffer {
  return Buffer.concat([HEADER, sign(null, statement(content), createPrivateKey(privateKey))]);
}

/** Whether the holder of the key released exactly this package. `publicKey` is PEM too. */
export function isReleased(file: Buffer, publicKey: string): boolean {
  const signed = file.subarray(0, -END_BYTES);
  const end = file.subarray(-END_BYTES);
  return (
    end.length === END_BYTES &&
    end.subarray(0, HEADER.length).equals(HEADER) &&
    verify(null, statement(signed), createPublicKey(publicKey), end.subarray(HEADER.length))
  );
}

/** The key may come to sign other things as well: none of them can be taken for a package. */
function statement(content: Buffer): Buffer {
  return Buffer.from(`ambrovex package ${createHash('sha512').update(content).digest('hex')}`);
}
