import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { createReadStream, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { FEED_POINTER, parseFeedPointer } from '../../src/core/update/releases/feedSnapshot.ts';

const SCRIPT = join(import.meta.dirname, '../../scripts/release.ts');

/** Releases as their makers build and publish them, on a server of this computer. */
export async function makeReleases() {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-releases-'));
  const site = join(folder, 'site');
  const server = createServer((request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://feed').pathname).slice(1);
    const file = path.startsWith('feed/') ? inFeed(site, path.slice('feed/'.length)) : join(site, path);
    if (!existsSync(file)) response.writeHead(404).end();
    else createReadStream(file).pipe(response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(join(folder, 'key.pem'), privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const settings = join(folder, 'settings.json');
  const releases = { feedUrl: `${base}feed/`, downloadBase: base, releasesUrl: `${base}list` };
  writeFileSync(settings, JSON.stringify({ signingKey: 'key.pem', releases }));
  const buildsOf = (version: string) => join(folder, version);
  const run = (...words: string[]) =>
    execFileSync(process.execPath, [SCRIPT, ...words], { encoding: 'utf8' }).trim();
  return {
    folder,
    buildsOf,
    /** Answers the package's path. */
    build: (version: string) => run('build', settings, version, buildsOf(version)),
    publish: (version: string) => {
      const builds = buildsOf(version);
      mkdirSync(builds, { recursive: true });
      for (const kind of ['zip', 'dmg']) {
        writeFileSync(join(builds, `Ambrovex-${version}-universal.${kind}`), `${kind} of ${version}`);
      }
      return run('publish', settings, version, builds, 'stable', site);
    },
    close: () => server.close(),
  };
}

function inFeed(site: string, name: string): string {
  const pointer = join(site, FEED_POINTER);
  return existsSync(pointer)
    ? join(site, parseFeedPointer(readFileSync(pointer, 'utf8')).prefix, name)
    : pointer;
}
