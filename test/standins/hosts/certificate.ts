/*
 * Builds a self-signed certificate for a list of hosts by hand and returns it with its private
 * key, both as PEM text. The parts are encoded from the inside out by one small encoder. The
 * encoded content is then signed with the private half of the key pair whose public half it
 * carries, and both go into one outer sequence.
 */
import { generateKeyPairSync, sign } from 'node:crypto';

export interface Certificate {
  readonly key: string;
  readonly cert: string;
}

const DAY_MS = 86_400_000;

const SEQUENCE = 0x30;
const SET = 0x31;
const INTEGER = 0x02;
const BITS = 0x03;
const OCTETS = 0x04;
const UTF8 = 0x0c;
const TIME = 0x17;
const ECDSA_WITH_SHA256 = der(SEQUENCE, Buffer.from('06082a8648ce3d040302', 'hex'));
const COMMON_NAME = Buffer.from('0603550403', 'hex');
const OTHER_NAMES = Buffer.from('0603551d11', 'hex');
const CONSTRAINTS = Buffer.from('0603551d13', 'hex');
const TRUE = Buffer.from('0101ff', 'hex');

/** A new certificate for these hosts that vouches for itself: a program trusts it by being told to. */
export function certificateFor(hosts: readonly string[]): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = der(
    SEQUENCE,
    der(SET, der(SEQUENCE, COMMON_NAME, der(UTF8, Buffer.from('Stand-ins of the tests')))),
  );
  const names = der(SEQUENCE, ...hosts.map((host) => der(0x82, Buffer.from(host))));
  const extensions = [
    der(SEQUENCE, OTHER_NAMES, der(OCTETS, names)),
    der(SEQUENCE, CONSTRAINTS, TRUE, der(OCTETS, der(SEQUENCE, TRUE))),
  ];
  // The standard fixes the order of these fields. The same name stands on both sides of the
  // validity, as issuer and as subject, because the certificate is its own issuer. Validity begins
  // a day back, so a clock that runs somewhat behind still accepts it.
  const content = der(
    SEQUENCE,
    der(0xa0, der(INTEGER, Buffer.from([2]))),
    der(INTEGER, Buffer.from([1])),
    ECDSA_WITH_SHA256,
    name,
    der(SEQUENCE, time(Date.now() - DAY_MS), time(Date.now() + 365 * DAY_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, der(SEQUENCE, ...extensions)),
  );
  // The signature covers exactly these encoded bytes, so content must be final here. The leading
  // zero says that no bits of the last byte are unused.
  const signature = der(BITS, Buffer.from([0]), sign('sha256', content, privateKey));
  const whole = der(SEQUENCE, content, ECDSA_WITH_SHA256, signature).toString('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${whole.replace(/.{1,64}/g, '$&\n')}-----END CERTIFICATE-----\n`,
  };
}

function time(at: number): Buffer {
  // 2026-03-02T09:00:00.000Z becomes 20260302090000000, and the slice leaves 260302090000: a
  // two-digit year and no milliseconds.
  const digits = new Date(at).toISOString().replace(/\D/g, '');
  return der(TIME, Buffer.from(`${digits.slice(2, 14)}Z`));
}

/** One value in ASN.1's distinguished encoding. */
function der(tag: number, ...parts: readonly Uint8Array[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  // A length below 128 is its own single byte; 200 becomes 0x81, 200 and 300 becomes 0x82, 1, 44.
  // Two length bytes are the most written here, so content must stay below 65,536 bytes.
  const size =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}
