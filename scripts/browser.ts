// Makes sure that a Chromium-family browser is there, whose windows the app and its tests use.

import { spawnSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];

if (!findBrowser()) installBrowser();
if (!findBrowser()) {
  console.error(
    'Ambrovex needs a Chromium-family browser: install Chromium, Google Chrome or Microsoft Edge, or name one in AMBROVEX_BROWSER.',
  );
  process.exitCode = 1;
}

function findBrowser(): string | undefined {
  const folders = process.env['PATH']?.split(delimiter) ?? [];
  return NAMES.flatMap((name) => folders.map((folder) => join(folder, name))).find((path) => {
    try {
      accessSync(path, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/** Only root may, and only where Debian's packages are. */
function installBrowser(): void {
  if (process.getuid?.() !== 0) return;
  const apt = (...words: string[]) =>
    spawnSync('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=600', ...words], {
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
  console.error('Installing Chromium, whose windows Ambrovex uses. This happens once.');
  apt('update');
  apt('install', '--yes', 'chromium');
}
