import { spawnSync } from 'node:child_process';

/**
 * Installs Debian packages where that needs no question: as root on a machine that has apt-get.
 * @param {string[]} names
 * @param {string} reason Said to the person before it starts.
 * @returns {boolean} Whether apt-get says that they are there now.
 */
export function aptInstall(names, reason) {
  if (process.getuid?.() !== 0 || spawnSync('apt-get', ['--version']).status !== 0) return false;
  console.error(reason);
  return apt('update') && apt('install', '--yes', '--no-install-recommends', ...names);
}

/** @param {string[]} words */
function apt(...words) {
  const { status, stderr } = spawnSync('apt-get', ['-qq', '-o', 'DPkg::Lock::Timeout=600', ...words], {
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    encoding: 'utf8',
  });
  if (status !== 0) console.error(stderr);
  return status === 0;
}
