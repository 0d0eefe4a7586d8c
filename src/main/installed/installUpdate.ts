// Installs the next version of the Linux package. Root runs it, and whoever has a shell can call it: so it trusts nothing
// that it is handed, and installs only what was released for this app and is newer than what is there.
//
//   install-update FILE                 at once, for a person in a terminal
//   install-update --when-asked FILE    says "ready", and installs once the app that asked has said so and ended

import { spawnSync } from 'node:child_process';
import {
  closeSync,
  constants,
  fstatSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { INSTALLED, INSTALLING_MARK } from './places.ts';
import {
  INSTALL_EXIT,
  INSTALL_WORD,
  isRefusal,
  READY_WORD,
  REFUSALS,
  type Refusal,
  WHEN_ASKED,
} from './protocol.ts';
import { isReleased } from './signedPackage.ts';

const PACKAGE = 'ambrovex';
const COPIES = '/var/cache/ambrovex-update-';
const MAX_BYTES = 1024 ** 3;

const words = process.argv.slice(2);
const isAsked = words[0] === WHEN_ASKED;
const [file = ''] = isAsked ? words.slice(1) : words;
// Whoever starts the app reads the mark.
process.umask(0o022);
let folder: string | undefined;
let isMarked = false;
// The app that reads this ends while apt is at work.
process.stdout.on('error', () => {});
try {
  process.exitCode = await install();
} catch (error) {
  if (!isAsked) console.error(error);
  process.exitCode = INSTALL_EXIT.failed;
} finally {
  if (folder) rmSync(folder, { recursive: true, force: true });
  // Another installation may be under way.
  if (isMarked) rmSync(INSTALLING_MARK, { force: true });
}

async function install(): Promise<number> {
  const copy = lookAt();
  if (isRefusal(copy)) {
    console.log(isAsked ? copy : REFUSALS[copy]);
    return INSTALL_EXIT.refused;
  }
  if (isAsked) {
    console.log(READY_WORD);
    if (!(await isToldToInstall())) return INSTALL_EXIT.notWanted;
  }
  const apt = spawnSync(
    'apt-get',
    [
      'install',
      '--yes',
      '--no-remove',
      '-o',
      'DPkg::Lock::Timeout=600',
      '-o',
      'APT::Sandbox::User=root',
      copy,
    ],
    {
      cwd: '/',
      env: { PATH: '/usr/sbin:/usr/bin:/sbin:/bin', LC_ALL: 'C.UTF-8', DEBIAN_FRONTEND: 'noninteractive' },
      stdio: isAsked ? 'ignore' : 'inherit',
    },
  );
  return apt.status === 0 ? 0 : INSTALL_EXIT.failed;
}

/** Answers the path of a copy that nobody can change any more and that may be installed, or why there is none. */
function lookAt(): string | Refusal {
  const content = read();
  if (!content) return 'unreadable';
  try {
    folder = mkdtempSync(COPIES);
    const copy = join(folder, 'ambrovex.deb');
    writeFileSync(copy, content, { mode: 0o600, flag: 'wx' });
    return judge(copy) ?? copy;
  } catch (error) {
    if (!isAsked) console.error(error);
    return 'not-copied';
  }
}

/** A link, a pipe or a device is none that the app made. */
function read(): Buffer | undefined {
  let source: number | undefined;
  try {
    source = openSync(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const found = fstatSync(source);
    return found.isFile() && found.size <= MAX_BYTES ? readFileSync(source) : undefined;
  } catch {
    return undefined;
  } finally {
    if (source !== undefined) closeSync(source);
  }
}

function judge(copy: string): Refusal | undefined {
  const { releases }: { readonly releases?: { readonly key?: string } } = JSON.parse(
    readFileSync(join(INSTALLED, 'package.json'), 'utf8'),
  );
  if (!releases?.key || !isReleased(readFileSync(copy), releases.key)) return 'not-released';
  const name = said('dpkg-deb', '--field', copy, 'Package');
  const version = said('dpkg-deb', '--field', copy, 'Version');
  const present = said('dpkg-query', '--show', '--showformat=$' + '{Version}', PACKAGE);
  if (name !== PACKAGE) return 'not-released';
  const isNewer = spawnSync('dpkg', ['--compare-versions', version, 'gt', present]).status === 0;
  return isNewer ? undefined : 'not-newer';
}

function said(program: string, ...args: readonly string[]): string {
  return spawnSync(program, args, { encoding: 'utf8' }).stdout.trim();
}

/**
 * Waits until the app has ended, which closes the line. An app that crashed, or put the update off, has not said the word.
 * From the word on a start waits, since the program is about to change.
 */
async function isToldToInstall(): Promise<boolean> {
  let heard = '';
  for await (const piece of process.stdin) {
    heard = `${heard}${piece}`.slice(0, INSTALL_WORD.length + 1);
    if (heard.trim() !== INSTALL_WORD) continue;
    writeFileSync(INSTALLING_MARK, String(process.pid));
    isMarked = true;
  }
  return heard.trim() === INSTALL_WORD;
}
