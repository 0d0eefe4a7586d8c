/*
 * Tries secrets with the real npm, pass and gpg, and skips a test where its programs aren't
 * installed. For npm, a saved secret goes into the environment of one command after a person
 * allows it, and a small local server hears what npm sends. For pass, a secret is brought over
 * from a store that passStore makes for the test, and is then read back from the vault.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { delimiter, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { programIn } from '../src/core/processes/findProgram.ts';
import { press, savedSecret, startHome } from './standins/secretsHome.ts';
import { testFolder } from './standins/testCore.ts';
import { until } from './standins/until.ts';

/**
 * Gives false when nothing is missing, which lets the test run, or else a sentence that skip shows
 * as its reason. With gpg there and pass not, it is "not installed here: pass".
 */
const without = (...programs: readonly string[]) => {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const absent = programs.filter((program) => programIn(folders, program) === undefined);
  return absent.length > 0 && `not installed here: ${absent.join(', ')}`;
};

test('npm signs in to a registry with a token that its crewmate never saw', {
  skip: without('npm'),
}, async (t) => {
  const heard: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    heard.push(request.headers.authorization);
    response.setHeader('content-type', 'application/json').end('{"username":"sam"}');
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await new Promise((resolve) => server.once('listening', resolve));
  const address = server.address();
  const port = typeof address === 'object' ? address?.port : 0;
  const home = await startHome(t);
  const { ref } = await savedSecret(home, 'npm token', 'npm_token-0815');
  // npm ties a token to a registry address without its scheme, so this begins with the slashes and
  // gets http: only in the registry line. The escaped ${NPM_TOKEN} is written out as it stands:
  // the file holds the name, and npm puts in the value from its environment.
  const registry = `//127.0.0.1:${port}/`;
  writeFileSync(
    join(home.folder, '.npmrc'),
    `registry=http:${registry}\n${registry}:_authToken=\${NPM_TOKEN}\ncache=${join(home.folder, 'cache')}\n`,
  );
  const { request } = await home.core.services.secretsFor('T1').inject({
    ...{ id: 'whoami', reason: 'x', env: { NPM_TOKEN: ref } },
    ...{ argv: ['npm', 'whoami'], cwd: home.folder },
  });
  const [card] = home.core.services.cards.snapshot();
  // What npm runs stands in files of the folder, which the crewmate can write.
  assert.ok(!card?.actions.some(({ id }) => id === 'allow-always'));
  await press(home, 'card-secrets-use-', /Allow once/);
  const { owner } = home.core.services.secrets;
  const end = await until(() => owner.current?.requests.settled(request));
  assert.deepEqual([end.state, end.exitCode], ['completed', 0]);
  // The whole list is compared, so npm must have asked exactly once, with the real token in place
  // of its reference.
  assert.deepEqual(heard, ['Bearer npm_token-0815']);
});

test('a secret moves over from pass', { skip: without('pass', 'gpg') }, async (t) => {
  const store = passStore(t);
  const home = await startHome(t);
  const { services, dispatch } = home.core;
  // pass finds its store by the home folder, which a task can't change.
  const tool = join(home.folder, 'old-pass');
  const env = Object.entries(store).map(([name, value]) => `export ${name}='${value}'`);
  // The mode makes the script runnable, and exec puts pass in the place of the shell, so its
  // output and exit code are those of pass.
  writeFileSync(tool, `#!/bin/sh\n${env.join('\n')}\nexec pass show "$1"\n`, { mode: 0o700 });
  await services.secretsFor('T1').bring({
    ...{ id: 'move', reason: 'x' },
    from: {
      ...{ tool: 'pass', source: { run: ['./old-pass', 'deploy/key'], folder: home.folder } },
      ...{ reads: 'value', secrets: [{ name: 'Deploy key' }] },
    },
  });
  const [card] = services.cards.snapshot();
  const pass = card?.actions.find((one) => one.default)?.id ?? '';
  await dispatch('amx:secrets:bring', [{ pass, picked: ['s1'] }]);
  assert.equal(services.secrets.brings.bringStatus('T1', 'move')?.state, 'kept');
  const opened = await services.secrets.owner.ready();
  assert.ok(typeof opened !== 'string');
  // The store got the value with a line break at its end, and the vault must hold it without one.
  const value = opened.secrets.vault.open('deploy-key')?.value ?? [];
  assert.equal(Buffer.from(value).toString(), 'from-pass-4711');
});

/** A password store of the test's own, with a key that asks for no passphrase. */
function passStore(t: TestContext): Readonly<Record<string, string>> {
  const folder = testFolder(t);
  const store = { GNUPGHOME: join(folder, 'g'), PASSWORD_STORE_DIR: join(folder, 'store') };
  const env = { ...process.env, ...store };
  execFileSync('mkdir', ['-m', '700', store.GNUPGHOME]);
  const run = (program: string, args: readonly string[], input = '') =>
    execFileSync(program, args, { env, input, stdio: ['pipe', 'ignore', 'ignore'] });
  // gpg leaves an agent running in the background for this key folder, and it would outlive the
  // test.
  t.after(() => run('gpgconf', ['--kill', 'gpg-agent']));
  run('gpg', [
    '--batch',
    '--passphrase',
    '',
    '--quick-generate-key',
    'test@example.invalid',
    'default',
    'default',
  ]);
  // The key has to exist before this: pass encrypts to it with each insert.
  run('pass', ['init', 'test@example.invalid']);
  run('pass', ['insert', '--multiline', 'deploy/key'], 'from-pass-4711\n');
  assert.ok(!readFileSync(join(store.PASSWORD_STORE_DIR, 'deploy/key.gpg'), 'latin1').includes('from-pass'));
  return store;
}
