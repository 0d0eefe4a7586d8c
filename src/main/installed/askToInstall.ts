import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { AllowedInstall, PackageInstaller, RefusedInstall } from '../../core/host.ts';
import { shellWord } from '../../shared/common/shellWord.ts';
import { INSTALL_HELPER } from './places.ts';
import { INSTALL_EXIT, INSTALL_WORD, isRefusal, READY_WORD, WHEN_ASKED } from './protocol.ts';

/** The answers of pkexec itself: the person turned its dialog away, or it could let nobody in. */
const NO_PASSWORD = [126, 127];
/** What pkexec says where the desktop has nothing that asks for passwords, or there is no desktop. */
const NO_DIALOG = /No authentication agent|pkexec: not found/;

export interface InstallAsk {
  /** The package, as it was downloaded. */
  readonly file: string;
  /** Starts the app again then; nothing where somebody else does, as for a command run. */
  readonly startAgain: readonly string[] | undefined;
}

/** Installs the next version of the package; `startAgain` starts the app behind it, where nobody else does. */
export function packageInstaller(startAgain?: readonly string[]): PackageInstaller {
  return {
    ask: (file) => askToInstall({ file, startAgain }),
    command: (file) => `sudo ${INSTALL_HELPER} ${shellWord(file)}`,
  };
}

/**
 * Has the system ask for a password, and the helper look at the package, while the app still runs and nothing has
 * changed. The shell between them outlives this process: it starts the app again, whatever came of the installation.
 */
export function askToInstall({
  file,
  startAgain = [],
}: InstallAsk): Promise<AllowedInstall | RefusedInstall> {
  const child = spawn('/bin/sh', ['-c', SHELL, 'sh', file, ...startAgain], {
    cwd: '/',
    detached: true,
    stdio: ['pipe', 'pipe', 'pipe'],
  });
  // The helper may be gone when its word comes.
  child.stdin.on('error', () => {});
  let complaint = '';
  child.stderr.on('data', (piece) => {
    complaint += piece;
  });
  const { promise, resolve } = Promise.withResolvers<AllowedInstall | RefusedInstall>();
  createInterface({ input: child.stdout }).on('line', (line) => {
    if (line === READY_WORD) {
      resolve({
        ok: true,
        install: () => {
          child.unref();
          child.stdin.write(`${INSTALL_WORD}\n`);
        },
        withdraw: () => child.stdin.end(),
      });
    } else if (isRefusal(line)) resolve({ ok: false, reason: line });
  });
  child.on('error', () => resolve({ ok: false, reason: 'no-dialog' }));
  child.on('close', () => {
    resolve({ ok: false, reason: NO_DIALOG.test(complaint) ? 'no-dialog' : 'declined' });
  });
  return promise;
}

/** Ends of the helper that change nothing, and leave the app open. */
const NOTHING_DONE = [
  ...NO_PASSWORD,
  ...[INSTALL_EXIT.notStarted, INSTALL_EXIT.refused, INSTALL_EXIT.notWanted],
];

const SHELL = `
pkexec --disable-internal-agent ${INSTALL_HELPER} ${WHEN_ASKED} "$1"
code=$?
case $code in ${NOTHING_DONE.join('|')}) exit $code;; esac
shift
if [ $# -gt 0 ]; then exec "$@" </dev/null >/dev/null 2>&1; fi
`;
