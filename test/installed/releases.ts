/*
 * Builds and publishes packages with the project's own release script, and serves them over HTTP
 * on this computer. The script works on a temporary folder with its own signing key and settings,
 * and the server reads the published site from the same folder at each request. Callers can change
 * the shared line object at any time to spoil package downloads on their way.
 */
import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import {
  createReadStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { debPackageName } from '../../scripts/release/debPackage.ts';
import { FEED_POINTER, parseFeedPointer } from '../../src/core/update/releases/feedSnapshot.ts';

const SCRIPT = join(import.meta.dirname, '../../scripts/release.ts');

/** Releases as their makers build and publish them, on a server of this computer. */
export async function makeReleases() {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-releases-'));
  const site = join(folder, 'site');
  /** What becomes of a package on its way, after its first megabyte. */
  const line: { package: 'whole' | 'cut' | 'held' } = { package: 'whole' };
  const server = createServer((request, response) => {
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://feed').pathname).slice(1);
    const file = path.startsWith('feed/') ? inFeed(site, path.slice('feed/'.length)) : join(site, path);
    if (!existsSync(file)) response.writeHead(404).end();
    else if (line.package !== 'whole' && file.endsWith('.deb')) {
      // The header promises the full size while only the first 1,000,000 bytes are sent. With
      // "cut" the connection then breaks, so the client can tell that bytes are lacking; with
      // "held" it stays open and silent.
      response.writeHead(200, { 'content-length': statSync(file).size });
      response.write(readFileSync(file).subarray(0, 1_000_000), () => {
        if (line.package === 'cut') response.destroy();
      });
    } else createReadStream(file).pipe(response);
  });
  // Port 0 lets the system pick a free port. The settings need that port in their addresses, so
  // they can be written only after the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(join(folder, 'key.pem'), privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const settings = join(folder, 'settings.json');
  const releases = { feedUrl: `${base}feed/`, downloadBase: base, releasesUrl: `${base}list` };
  writeFileSync(settings, JSON.stringify({ trial: true, signingKey: 'key.pem', releases }));
  const buildsOf = (version: string) => join(folder, version);
  // This blocks the process until the script ends, so the server answers nothing in the meantime.
  const run = (...words: string[]) =>
    execFileSync(process.execPath, [SCRIPT, ...words], { encoding: 'utf8' }).trim();
  return {
    folder,
    line,
    /** Answers the package's path. */
    build: (version: string) => run('build', settings, version, buildsOf(version)),
    /** Publishes what was built, or a file of somebody else's making. Answers where the server has the package. */
    publish: (version: string, made?: Buffer) => {
      const builds = buildsOf(version);
      mkdirSync(builds, { recursive: true });
      const name = debPackageName(version, process.arch);
      // A file handed in takes the name the script expects for that version. So a version that was
      // never built can be published, as 0.1.3 with the bytes of 0.1.0.
      if (made) writeFileSync(join(builds, name), made);
      // Only the Linux package is real. The other kinds hold a line of text, such as "zip of
      // 0.1.1".
      for (const kind of ['zip', 'dmg']) {
        writeFileSync(join(builds, `Ambrovex-${version}-universal.${kind}`), `${kind} of ${version}`);
      }
      run('publish', settings, version, builds, 'stable', site);
      // This is the served file itself, so a caller can still change it after the feed was
      // written.
      return join(site, 'releases', `v${version}`, name);
    },
    close: () => server.close(),
  };
}

/**
 * Finds a feed file through the pointer, which is read anew each time, so a new release counts
 * from the next request. Before the first release there is no pointer; its own path is returned,
 * which doesn't exist, and the server answers 404.
 */
function inFeed(site: string, name: string): string {
  const pointer = join(site, FEED_POINTER);
  return existsSync(pointer)
    ? join(site, parseFeedPointer(readFileSync(pointer, 'utf8')).prefix, name)
    : pointer;
}
