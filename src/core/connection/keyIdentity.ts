import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  X509Certificate,
} from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { selfSignedCertificate } from './certificate.ts';

/** A key of one's own, by which the other end of a connection knows this one. */
export interface KeyIdentity {
  /** The private key and its certificate, as PEM. */
  readonly key: string;
  readonly cert: string;
  /** Names the key: 43 characters. */
  readonly pin: string;
}

const FILE = 'identity.pem';

export function createKeyIdentity(): KeyIdentity {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const key = privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
  return { key, cert: selfSignedCertificate(publicKey, privateKey), pin: keyPin(publicKey) };
}

/** The home's own key, made the first time. One that can't be read is never replaced: every device knows the home by it. */
export function loadOrCreateHomeIdentity(folder: string): KeyIdentity {
  const path = join(folder, FILE);
  if (!existsSync(path)) {
    const made = createKeyIdentity();
    writeOwnerOnlyFile(path, made.key + made.cert);
    return made;
  }
  const text = readFileSync(path, 'utf8');
  const at = text.indexOf('-----BEGIN CERTIFICATE-----');
  const [key, cert] = [text.slice(0, at), text.slice(at)];
  const pin = keyPin(createPublicKey(createPrivateKey(key)));
  if (pinOfCertificate(new X509Certificate(cert)) !== pin)
    throw new Error(`${path} holds two different keys.`);
  return { key, cert, pin };
}

export function keyPin(key: KeyObject): string {
  return createHash('sha256')
    .update(key.export({ type: 'spki', format: 'der' }))
    .digest('base64url');
}

export function pinOfCertificate(certificate: X509Certificate): string {
  return keyPin(certificate.publicKey);
}
