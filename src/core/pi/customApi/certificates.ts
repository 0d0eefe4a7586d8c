import { X509Certificate } from 'node:crypto';
import type { CustomApiMode, CustomCertificateView } from '../../../shared/records/customApi.ts';
import { CustomApiError } from './customApiError.ts';

const LONGEST_TEXT = 65_536;

const BLOCK = /-----BEGIN ([^-\n]+)-----[\s\S]*?-----END \1-----/g;

/** The authorities that a PEM text holds, as the captain reads them before trusting them. Anything else refuses the text. */
export function reviewCustomApiCertificates(pem: string): readonly CustomCertificateView[] {
  return authoritiesIn(pem).map((certificate) => ({
    subject: distinguishedName(certificate.subject),
    issuer: distinguishedName(certificate.issuer),
    fingerprint: certificate.fingerprint256,
    validFrom: certificate.validFrom,
    validTo: certificate.validTo,
  }));
}

/** The certificates that a connection may trust: those that were approved, all of them, and on a private network alone. */
export function approvedCustomApiCertificates(
  pem: string,
  fingerprints: readonly string[],
  mode: CustomApiMode,
): readonly string[] {
  const authorities = authoritiesIn(pem);
  const found = new Set(authorities.map(({ fingerprint256 }) => fingerprint256));
  const isApproved = found.size === fingerprints.length && fingerprints.every((one) => found.has(one));
  if (mode !== 'private' || !isApproved) throw new CustomApiError('authority');
  return authorities.map(String);
}

function authoritiesIn(pem: string): readonly X509Certificate[] {
  if (pem.length > LONGEST_TEXT) throw new CustomApiError('authority');
  const blocks = [...pem.matchAll(BLOCK)];
  const isAllRead = !pem.replaceAll(BLOCK, '').includes('-----');
  const certificates = blocks.flatMap(([block, label]) => (label === 'CERTIFICATE' ? readable(block) : []));
  const isEachOnce = new Set(certificates.map(({ fingerprint256 }) => fingerprint256)).size === blocks.length;
  if (blocks.length === 0 || !isAllRead || !isEachOnce || certificates.some(({ ca }) => !ca)) {
    throw new CustomApiError('authority');
  }
  return certificates;
}

function readable(block: string): readonly X509Certificate[] {
  try {
    return [new X509Certificate(block)];
  } catch {
    return [];
  }
}

/** Node.js tells it line by line, the name itself last. */
function distinguishedName(lines: string): string {
  return lines.split('\n').toReversed().join(', ');
}
