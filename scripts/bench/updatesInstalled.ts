/*
 * Builds the Debian package, unpacks it into a temporary folder and compares its start with that
 * of this clone. Both programs run the same command with the same data and cache folders, so the
 * folder that they run from is what differs. The package is signed with a key pair made for this
 * run.
 */
import { execFileSync, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { atMost, type Figure, timeRatio } from '../figures.ts';
import { buildDebPackage } from '../release/debPackage.ts';

const STARTS = 3;
const ROOT = join(import.meta.dirname, '../..');

/** The installed app against a clone. `npm run installed` also tells how long an update takes beyond apt's own time. */
export default async function* (): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-installed-'));
  try {
    const { privateKey } = generateKeyPairSync('ed25519');
    const key = String(privateKey.export({ type: 'pkcs8', format: 'pem' }));
    const file = await buildDebPackage(folder, { version: '0.1.0' }, key);
    // Extracting alone installs nothing on the computer; the app lands in usr/lib/ambrovex below
    // the folder.
    execFileSync('dpkg-deb', ['--extract', file, folder]);
    const starts = (program: string) => async () => {
      const words = ['src/main/start.mjs', 'run', `--user-data-dir=${join(folder, 'data')}`];
      const app = spawn(process.execPath, words, {
        cwd: program,
        env: { ...process.env, XDG_CACHE_HOME: join(folder, 'cache') },
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      // The first output ends the wait, while resume keeps the pipe flowing.
      await once(app.stdout.resume(), 'data');
      // Listens before the kill, so that the exit can't be missed.
      const ended = once(app, 'exit');
      // Node.js keeps what it compiled as it ends.
      app.kill();
      await ended;
    };
    const ratio = await timeRatio(starts(ROOT), starts(join(folder, 'usr/lib/ambrovex')), STARTS);
    yield atMost('updatesInstalled start against that of a clone', ratio, '×', 1.05);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
