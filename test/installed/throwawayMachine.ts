import { type ChildProcess, execFileSync, type SpawnOptions, spawn, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  rmdirSync,
  statfsSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const MARK = 'AMBROVEX_THROWAWAY_MACHINE';
/** Here packages, accounts and rules are written. In memory: what is written is gone with the last process. */
const CHANGED = ['usr', 'opt', 'etc', 'var'];
const MEMORY = '/dev/shm';
const SYSTEM_BUS = '/run/dbus/system_bus_socket';

const ANSWER = '/run/answer';

export const PERSON = 'captain';
export const HOME = '/run/captain';

/** Why this computer can't play another one, in words. */
export function missing(): string | undefined {
  if (process.getuid?.() !== 0) return 'only root can install packages, and have a machine of its own for it';
  const absent = ['unshare', 'setpriv', 'dpkg-deb', 'apt-get', 'dbus-daemon', 'useradd'].filter(
    (program) => spawnSync('which', [program]).status !== 0,
  );
  return absent.length > 0 ? `not installed here: ${absent.join(', ')}` : undefined;
}

/**
 * Goes on in a machine of its own: all that this process and its children install or change for the system is real to
 * them, and the computer stays as it is.
 */
export function enterThrowawayMachine(): void {
  if (!process.env[MARK]) {
    const folder = mkdtempSync(join(MEMORY, 'ambrovex-machine-'));
    const again = [process.execPath, ...process.argv.slice(1)];
    const { status } = spawnSync('unshare', ['--mount', '--propagation', 'private', ...again], {
      env: { ...process.env, [MARK]: folder },
      stdio: 'inherit',
    });
    rmdirSync(folder);
    process.exit(status ?? 1);
  }
  const folder = process.env[MARK];
  const mount = (...words: string[]) => execFileSync('mount', words);
  mount('-t', 'tmpfs', 'tmpfs', folder);
  for (const name of CHANGED) {
    const [upper, work] = [join(folder, name), join(folder, `${name}.work`)];
    mkdirSync(upper);
    mkdirSync(work);
    mount(
      '-t',
      'overlay',
      'overlay',
      '-o',
      `lowerdir=/${name},upperdir=${upper},workdir=${work}`,
      `/${name}`,
    );
  }
  mount('-t', 'tmpfs', 'tmpfs', '/run');
}

/** Has the disk of this machine end so many bytes after what it holds now; nothing named lets it grow again. */
export function leaveRoom(bytes?: number): void {
  const folder = process.env[MARK] ?? '';
  const { blocks, bfree, bsize } = statfsSync(folder);
  const size = bytes === undefined ? '50%' : String((blocks - bfree) * bsize + bytes);
  execFileSync('mount', ['-o', `remount,size=${size}`, folder]);
}

/** A system bus, polkit behind it, and an ordinary account. Answers what ends them. */
export async function startSystem(): Promise<() => void> {
  mkdirSync('/run/dbus');
  mkdirSync('/run/lock');
  const bus = spawn('dbus-daemon', ['--system', '--nofork', '--nopidfile'], { stdio: 'ignore' });
  personAnswers('not_handled');
  writeFileSync(
    '/etc/polkit-1/rules.d/10-person.rules',
    `polkit.addRule(function (action) {
      if (action.id === 'app.ambrovex.install') return polkit.Result[polkit.spawn(['/bin/cat', '${ANSWER}'])];
    });`,
  );
  while (!existsSync(SYSTEM_BUS)) await sleep(20);
  execFileSync('useradd', ['--create-home', '--home-dir', HOME, '--shell', '/bin/bash', PERSON]);
  return () => {
    endAllOfThisMachine();
    bus.kill();
  };
}

/** What the bus started by itself has this machine's mounts as well, and nobody else has them. */
function endAllOfThisMachine(): void {
  const own = mountsOf('self');
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    if (Number(pid) === process.pid || mountsOf(pid) !== own) continue;
    try {
      process.kill(Number(pid), 'SIGKILL');
    } catch {
      // It ended by itself.
    }
  }
}

function mountsOf(pid: string): string | undefined {
  try {
    return readlinkSync(`/proc/${pid}/ns/mnt`);
  } catch {
    return undefined;
  }
}

/** How the person answers when polkit asks for their password; by default the computer has nothing that could ask. */
export function personAnswers(answer: 'yes' | 'no' | 'not_handled'): void {
  writeFileSync(ANSWER, answer.toUpperCase());
}

/** Resolves with the exit code of a program. */
export function ended(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve) => child.on('exit', resolve));
}

/** Starts a program as the person would, with nothing of the test's own surroundings. */
export function asPerson(words: readonly string[], env: NodeJS.ProcessEnv = {}, options: SpawnOptions = {}) {
  const person = ['--reuid', PERSON, '--regid', PERSON, '--init-groups', '--', ...words];
  return spawn('setpriv', person, {
    cwd: HOME,
    env: { HOME, USER: PERSON, PATH: '/usr/local/bin:/usr/bin:/bin', LC_ALL: 'C.UTF-8', ...env },
    stdio: ['ignore', 'inherit', 'inherit'],
    ...options,
  });
}
