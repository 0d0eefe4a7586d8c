// A desktop on which polkit really asks: run by root in a mount namespace of its own, it starts a system bus, polkit and a
// keyring there, has an ordinary account run the module that is named, and answers polkit's questions as that person would.
//
//   unshare --mount node test/standins/askedDesktop.ts MODULE no,yes

import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { chownSync, cpSync, existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { createClient, defineInterface } from 'dbus-native';

/**
 * In memory, and gone with the mount namespace. The person's home and the project are reached through it, because an
 * ordinary account may not enter the folder of temporary files, nor that of the project.
 */
const DESKTOP = '/run/dbus';
const SYSTEM_BUS = `${DESKTOP}/system_bus_socket`;
const PROJECT = join(import.meta.dirname, '../..');
const ACTIONS = '/usr/share/polkit-1/actions';
const POLICY = new URL('../../resources/polkit/app.ambrovex.secrets.approve.policy', import.meta.url);
const AUTHORITY = {
  destination: 'org.freedesktop.PolicyKit1',
  path: '/org/freedesktop/PolicyKit1/Authority',
  interface: 'org.freedesktop.PolicyKit1.Authority',
};
/** "nobody". */
const PERSON = 65_534;

const [module = '', answers = ''] = process.argv.slice(2);
const started: ChildProcess[] = [];
process.exitCode = 1;
try {
  process.exitCode = await run();
} finally {
  for (const child of started.toReversed()) child.kill();
}
process.exit();

async function run(): Promise<number> {
  execFileSync('mount', ['-t', 'tmpfs', 'tmpfs', DESKTOP]);
  const actions = join(DESKTOP, 'actions');
  cpSync(ACTIONS, actions, { recursive: true });
  execFileSync('mount', ['--bind', actions, ACTIONS]);
  const project = join(DESKTOP, 'project');
  for (const entry of readdirSync(PROJECT, { withFileTypes: true })) {
    const [from, to] = [join(PROJECT, entry.name), join(project, entry.name)];
    if (!entry.isDirectory()) cpSync(from, to);
    else {
      mkdirSync(to, { recursive: true });
      execFileSync('mount', ['--bind', from, to]);
    }
  }
  start('dbus-daemon', ['--system', '--nofork', '--nopidfile']);
  while (!existsSync(SYSTEM_BUS)) await sleep(20);
  start('/usr/lib/polkit-1/polkitd', ['--no-debug']);

  const home = join(DESKTOP, 'home');
  mkdirSync(home);
  chownSync(home, PERSON, PERSON);
  const inProject = (path: string) =>
    path.startsWith(`${PROJECT}/`) ? join(project, relative(PROJECT, path)) : path;
  const keyring = 'printf pw | gnome-keyring-daemon --unlock --components=secrets >/dev/null';
  const person = spawn(
    'setpriv',
    [
      ...[`--reuid=${PERSON}`, `--regid=${PERSON}`, '--clear-groups', 'dbus-run-session', '--'],
      ...['sh', '-c', `${keyring}; exec "$@"`, 'sh', inProject(process.execPath), inProject(module), home],
    ],
    {
      cwd: home,
      env: { PATH: process.env.PATH, HOME: home, XDG_RUNTIME_DIR: home, TMPDIR: home },
      stdio: ['pipe', 'pipe', 'inherit'],
    },
  );
  started.push(person);
  const ended = new Promise<number>((resolve) => person.on('exit', (code) => resolve(code ?? 1)));
  // It tells its process number, then waits until somebody answers for it.
  for await (const line of createInterface({ input: person.stdout })) {
    const [, pid] = /^asks as (\d+)$/.exec(line) ?? [];
    if (pid === undefined) console.log(line);
    else {
      cpSync(POLICY, join(ACTIONS, 'app.ambrovex.secrets.approve.policy'));
      await answerFor(Number(pid), answers.split(','));
      person.stdin.write('answered\n');
    }
  }
  return ended;
}

function start(program: string, args: readonly string[]): void {
  started.push(spawn(program, args, { stdio: 'ignore' }));
}

/** Stands in for the desktop's own dialog. Once the answers are used up, the person always says yes. */
async function answerFor(pid: number, left: readonly string[]): Promise<void> {
  const answers = [...left];
  const bus = createClient({ busAddress: `unix:path=${SYSTEM_BUS}`, variants: 'plain' });
  const call = (member: string, signature: string, body: unknown[]) =>
    bus.invoke({ ...AUTHORITY, member, signature, body });
  await bus.export(
    '/agent',
    defineInterface({
      name: 'org.freedesktop.PolicyKit1.AuthenticationAgent',
      methods: {
        BeginAuthentication: {
          in: {
            action: 's',
            message: 's',
            icon: 's',
            details: 'a{ss}',
            cookie: 's',
            identities: 'a(sa{sv})',
          },
          out: {},
          handler: async ({ cookie }: { cookie: string }) => {
            const self = ['unix-user', [['uid', ['u', PERSON]]]];
            if (answers.shift() !== 'no')
              await call('AuthenticationAgentResponse2', 'us(sa{sv})', [0, cookie, self]);
            return null;
          },
        },
        CancelAuthentication: { in: { cookie: 's' }, out: {}, handler: () => null },
      },
    }),
  );
  const startTime = BigInt(readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ')[19] ?? 0);
  const subject = [
    'unix-process',
    [
      ['pid', ['u', pid]],
      ['start-time', ['t', startTime]],
    ],
  ];
  for (let tries = 0; ; tries += 1) {
    try {
      await call('RegisterAuthenticationAgent', '(sa{sv})ss', [subject, 'en_US.UTF-8', '/agent']);
      return;
    } catch (error) {
      // polkit may still be on its way.
      if (tries === 100) throw error;
      await sleep(50);
    }
  }
}
