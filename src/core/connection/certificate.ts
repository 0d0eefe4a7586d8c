import { type KeyObject, randomBytes, sign } from 'node:crypto';

const SEQUENCE = 0x30;
const SET = 0x31;
const INTEGER = 0x02;
const BITS = 0x03;
const TEXT = 0x0c;
const UTC_TIME = 0x17;
const LONG_TIME = 0x18;
const VERSION = 0xa0;

/** 1.2.840.10045.4.3.2: ECDSA with SHA-256. */
const ECDSA_SHA256 = tlv(SEQUENCE, Buffer.from('06082a8648ce3d040302', 'hex'));
/** 2.5.4.3: the common name. */
const COMMON_NAME = Buffer.from('0603550403', 'hex');
const NAME = tlv(SEQUENCE, tlv(SET, tlv(SEQUENCE, COMMON_NAME, tlv(TEXT, Buffer.from('Ambrovex')))));
/** Its key alone says who somebody is, so the certificate never runs out. */
const VALID = tlv(
  SEQUENCE,
  tlv(UTC_TIME, Buffer.from('500101000000Z')),
  tlv(LONG_TIME, Buffer.from('99991231235959Z')),
);

/** A certificate that a P-256 key signed for itself, as PEM. Node.js reads certificates and makes none. */
export function selfSignedCertificate(publicKey: KeyObject, privateKey: KeyObject): string {
  // A first byte of 1 keeps the number positive and as long as it is.
  const serial = tlv(INTEGER, Buffer.concat([Buffer.from([1]), randomBytes(15)]));
  const said = tlv(
    SEQUENCE,
    tlv(VERSION, tlv(INTEGER, Buffer.from([2]))),
    ...[serial, ECDSA_SHA256, NAME, VALID, NAME],
    publicKey.export({ type: 'spki', format: 'der' }),
  );
  const signature = sign('sha256', said, privateKey);
  const whole = tlv(SEQUENCE, said, ECDSA_SHA256, tlv(BITS, Buffer.from([0]), signature));
  const lines = whole.toString('base64').replace(/.{64}(?=.)/g, '$&\n');
  return `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`;
}

/** One value with its kind and length before it, which is how DER writes everything. */
function tlv(kind: number, ...parts: readonly Buffer[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([kind, ...size]), content]);
}
