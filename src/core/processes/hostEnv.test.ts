/*
 * Starts real children to check the environment they get: a scripted shell, a tool found by name,
 * and git talking to a local server. The tests share one process, and with it `process.env` and
 * the module state behind `hostEnv`, so their order matters. The first must run before the login
 * path was ever asked for. The last sets a settings path that nothing takes back, and that would
 * decide PATH in any test after it.
 */
import assert from 'node:assert/strict';
import { execFile, execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { promisify } from 'node:util';
import { configureGitSignIn } from './gitSignIn.ts';
import { hostEnv, withTaskShell } from './hostEnv.ts';
import { captureLoginPath, configureSettingsPath, loginPathCapture } from './loginPath.ts';

const folder = mkdtempSync(join(tmpdir(), 'ambrovex-env-'));
after(() => rmSync(folder, { recursive: true, force: true }));

function program(path: string, script: string): string {
  writeFileSync(path, `#!/bin/sh\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

test('the shell is asked once, and children find what its start-up files put on the path', async () => {
  const tools = join(folder, 'tools');
  mkdirSync(tools);
  program(join(tools, 'own-tool'), 'echo found');
  const asks = join(folder, 'asks');
  // This shell notes the flag it was started with, then runs the printing command with `tools` put
  // first, as a start-up file would do.
  process.env.SHELL = program(
    join(folder, 'shell'),
    `echo "$1" >> '${asks}'\nPATH="${tools}:$PATH" exec /bin/sh -c "$2"`,
  );
  assert.equal(loginPathCapture(), undefined);
  // Neither call has an answer yet when the other is made, so both must share one pending promise.
  const [first, second] = await Promise.all([captureLoginPath(), captureLoginPath()]);
  assert.equal(first, second);
  assert.equal(await captureLoginPath(), first);
  assert.equal(loginPathCapture(), first);
  assert.equal(execFileSync('own-tool', { env: hostEnv(), encoding: 'utf8' }), 'found\n');
  // Sorted because the two shells run side by side and may write in either order. Two lines mean
  // one start per mode for all three calls.
  assert.deepEqual(readFileSync(asks, 'utf8').trim().split('\n').sort(), ['-ilc', '-lc']);
});

test('a child gets the process environment without what must not reach it', () => {
  process.env.AMBROVEX_DEV_STARTER = process.env.ZW3000_DEV_STARTER = '/source';
  const env = hostEnv({ CI: 'true', PATH: '/nowhere', AMBROVEX_DEV_STARTER: '/source' });
  assert.equal(env.CI, 'true');
  assert.equal(env.HOME, process.env.HOME);
  assert.deepEqual([env.AMBROVEX_DEV_STARTER, env.ZW3000_DEV_STARTER], [undefined, undefined]);
  const folders = env.PATH?.split(':') ?? [];
  // A PATH handed in as an extra is dropped, since `hostEnv` builds the search path by itself.
  assert(!folders.includes('/nowhere'));
  for (const entry of process.env.PATH?.split(':') ?? []) assert(folders.includes(entry), entry);
  assert.equal(new Set(folders).size, folders.length);
});

test("a task's shell comes first on the path, once", () => {
  const base = { PATH: '/app/axi-bin:/usr/bin:/bin', HOME: '/home/me' };
  assert.equal(withTaskShell(base), base);
  assert.deepEqual(withTaskShell(base, { env: { KEY: '1' }, path: ['/app/axi-bin'] }), { ...base, KEY: '1' });
  // `/bin` moves from last place to first, `/new` joins it, and the rest keep their order.
  assert.equal(
    withTaskShell(base, { env: {}, path: ['/bin', '/new'] }).PATH,
    '/bin:/new:/app/axi-bin:/usr/bin',
  );
});

test("git signs in to the app's hosts as the app, and to others as the person set it up", async () => {
  const authorizations: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    authorizations.push(request.headers.authorization);
    // Git fails either way: 401 makes it look for credentials, and 404 ends it once it has sent
    // some.
    response.writeHead(request.headers.authorization ? 404 : 401, {
      'WWW-Authenticate': 'Basic realm="git"',
    });
    response.end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = server.address();
  assert(address !== null && typeof address === 'object');
  const host = `127.0.0.1:${address.port}`;

  const helper = program(join(folder, 'person-helper'), 'printf "username=person\\npassword=other\\n"');
  const config = join(folder, 'gitconfig');
  writeFileSync(config, `[credential]\n\thelper = ${helper}\n`);
  const signIns = join(folder, 'forges');
  // The folder has no port although the configured host has one, because the askpass module looks
  // a sign-in up by `hostname`.
  mkdirSync(join(signIns, '127.0.0.1'), { recursive: true });
  const signIn = join(signIns, '127.0.0.1', 'sign-in.json');
  writeFileSync(signIn, JSON.stringify({ token: 'app-token', login: 'captain', gitUser: 'x-access-token' }));

  const askServer = async () => {
    authorizations.length = 0;
    const env = { ...hostEnv({ GIT_CONFIG_GLOBAL: config, GIT_CONFIG_NOSYSTEM: '1' }) };
    const git = promisify(execFile)('git', ['ls-remote', `http://${host}/project.git`], { env });
    await assert.rejects(git);
    // Requests without credentials are left out; the others decode to "user:password".
    return authorizations.flatMap((value) =>
      value === undefined ? [] : [Buffer.from(value.replace('Basic ', ''), 'base64').toString()],
    );
  };
  const askpass = join(import.meta.dirname, '../../../resources/git-askpass');
  try {
    configureGitSignIn({ askpass, signInDir: signIns, hosts: [host] });
    assert.deepEqual(await askServer(), ['x-access-token:app-token']);
    // Now neither the app's helper nor its askpass program answers, and the empty helper entry has
    // cleared the person's own for this address.
    rmSync(signIn);
    assert.deepEqual(await askServer(), [], 'a host without a sign-in gets no answer at all');
    // The app's helper entries now belong to another address, so the person's general helper
    // applies to this server again.
    configureGitSignIn({ askpass, signInDir: signIns, hosts: ['code.example'] });
    assert.deepEqual(await askServer(), ['person:other']);
  } finally {
    server.close();
  }
});

test("a settings file's folders are the whole search path", () => {
  configureSettingsPath(['/opt/tools', '/usr/bin']);
  assert.equal(hostEnv().PATH, '/opt/tools:/usr/bin');
});
