/*
 * Makes a throwaway certificate authority by running `openssl` in a temporary folder. The root
 * comes first, because every server certificate is signed with the root's files, which stay in
 * that folder until the process exits. Callers get the texts of certificates and keys, not paths.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface Authority {
  /** Its certificate. */
  readonly pem: string;
  readonly key: string;
  /** A certificate of a server that has these names and addresses, such as "DNS:models.corp" and "IP:10.1.2.3". */
  readonly serverFor: (...names: readonly string[]) => { readonly cert: string; readonly key: string };
}

/** An organisation's own certificate authority, made by `openssl`. */
export function makeAuthority(name = 'Harbour CA'): Authority {
  const folder = mkdtempSync(join(tmpdir(), 'authority-'));
  const file = (path: string) => join(folder, path);
  const openssl = (...args: readonly string[]) => execFileSync('openssl', args, { stdio: 'pipe' });
  // Each run makes a fresh P-256 key, left unencrypted so that no passphrase is needed, and a
  // certificate that lasts two days.
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes', '-days', '2'];
  const read = (path: string) => readFileSync(file(path), 'utf8');
  const make = (path: string, subject: string, ...rest: readonly string[]) => {
    openssl(
      'req',
      '-x509',
      ...key,
      '-subj',
      subject,
      '-keyout',
      file(`${path}.key`),
      '-out',
      file(`${path}.pem`),
      ...rest,
    );
    return { cert: read(`${path}.pem`), key: read(`${path}.key`) };
  };
  const folderGone = () => rmSync(folder, { recursive: true, force: true });
  // Not removed on return, because `serverFor` still needs ca.pem and ca.key for signing later.
  process.once('exit', folderGone);
  const root = make('ca', `/O=Harbour/CN=${name}`, '-addext', 'basicConstraints=critical,CA:TRUE');
  return {
    pem: root.cert,
    key: root.key,
    // A further call overwrites server.key and server.pem, but earlier results keep their own
    // texts.
    serverFor: (...names) =>
      make(
        'server',
        '/CN=server',
        ...['-CA', file('ca.pem'), '-CAkey', file('ca.key')],
        ...['-addext', `subjectAltName=${names.join(',')}`, '-addext', 'basicConstraints=critical,CA:FALSE'],
      ),
  };
}
