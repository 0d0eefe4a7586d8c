// One secret's life with this account's real keyring and real questions of polkit; `askedDesktop.ts` starts it.

import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import type { Core } from '../../src/core/index.ts';
import { startCore } from '../../src/core/index.ts';
import { linuxHost } from '../../src/main/host/linuxHost.ts';
import { thisProgram } from '../../src/main/program.ts';
import { finishDueReset } from '../../src/main/reset/finishDueReset.ts';
import { resetCommand } from '../../src/main/reset/resetCommand.ts';
import { filesWithWords } from './secretsHome.ts';
import { TEST_VERSION } from './testVersion.ts';
import { until } from './until.ts';

/**
 * 42 characters, all ASCII, so the byte count that the script writes equals VALUE.length.
 */
const VALUE = 'real-keyring-value-4711\nwith a second line';
const [home = ''] = process.argv.slice(2);
/**
 * Stands in for the two files a person would save; restoring takes the newest pair.
 */
const files: { archive: Uint8Array; key: Uint8Array }[] = [];

async function start(name: string): Promise<Core> {
  const app = {
    version: TEST_VERSION,
    packaged: false,
    userDataDir: join(home, name),
    flavor: 'release',
  } as const;
  const core = await startCore({
    ...linuxHost(app),
    // A reset asks for a restart, which does nothing here: the script disposes of the core and
    // finishes the reset itself.
    startAgain: () => {},
    secretRecoveryFiles: {
      save: async (archive, key) => {
        // Copied, so that the pair stays whole whatever the caller does with its own arrays.
        files.push({ archive: Uint8Array.from(archive), key: Uint8Array.from(key) });
        return 'saved';
      },
      read: async () => files.at(-1),
    },
  });
  if (!core.services.tasks.get('T1')) {
    core.services.tasks.create({ id: 'T1', title: 'Deploy', prompt: '', repoId: null });
  }
  return core;
}

const cardOf = ({ services }: Core, begins: string) =>
  until(() => services.cards.snapshot().find(({ id }) => id.startsWith(begins)));
const viewOf = ({ dispatch }: Core) => dispatch('amx:secrets:view', []);

const core = await start('one');
assert.equal((await viewOf(core)).availability, 'uninitialized');

// A crewmate asks, and the captain types the value.
const command = core.services.secretsFor('T1');
const ask = { id: 'key', reason: 'To deploy.', secrets: [{ name: 'Deploy key' }] };
assert.equal((await command.askToKeep(ask)).state, 'waiting');
/**
 * The card's default button carries the id that the typed value has to be sent with.
 */
const pass = (await cardOf(core, 'card-secrets-ask-')).actions.find((one) => one.default)?.id ?? '';
const kept = await core.dispatch('amx:secrets:keep', [{ pass, values: [{ field: 's1', value: VALUE }] }]);
assert.deepEqual(kept, { kept: true });

// It uses the key for one program, which notes what every program of the computer was called with.
writeFileSync(
  join(home, 'deploy.sh'),
  '#!/bin/sh\nprintf "%s" "$KEY" | wc -c >> ran\ncat /proc/[0-9]*/cmdline > called 2>/dev/null\nexit 0\n',
  { mode: 0o700 },
);
/**
 * The secret that was labelled "Deploy key" is asked for as deploy-key. The program runs in home,
 * so its files land beside the two data folders and not in them.
 */
const use = { id: 'deploy', reason: 'x', env: { KEY: 'deploy-key' }, argv: ['./deploy.sh'], cwd: home };
assert.equal((await command.inject(use)).state, 'waiting');
const card = await cardOf(core, 'card-secrets-use-');
const allow = () => core.services.cardActions.act(card.id, 'allow-once', 'chrome');
// No policy is installed yet: the card names the command that does it.
await allow();
assert.match((await cardOf(core, 'card-secrets-use-')).body, /sudo install -m 644 /);
assert.match((await viewOf(core)).confirmationHelp ?? '', /app\.ambrovex\.secrets\.approve\.policy/);

// Tells whoever started this process which one will ask, then waits for a line on standard input
// before going on.
console.log(`asks as ${process.pid}`);
await createInterface({ input: process.stdin }).question('');
// The help disappears once the policy is found, and from then on allowing leads to a real
// question.
await until(async () => (await viewOf(core)).confirmationHelp === undefined);
// This question has to be declined: the card must say so, and the program must not have run.
await allow();
assert.match((await cardOf(core, 'card-secrets-use-')).body, /weren't confirmed/);
assert.ok(!existsSync(join(home, 'ran')));
// Two presses at once must lead to one run. The script appends its count, so one run leaves "42"
// and two would leave "42" twice, on separate lines.
await Promise.all([allow(), allow()]);
const ran = () => (existsSync(join(home, 'ran')) ? readFileSync(join(home, 'ran'), 'utf8').trim() : '');
await until(async () => (await command.receipts())[0]?.state === 'completed');
assert.equal(ran(), String(VALUE.length));

await core.dispose();
const again = await start('one');
// The same request after a restart answers from what was recorded; the unchanged file shows that
// the program didn't run again.
assert.equal((await again.services.secretsFor('T1').inject(use)).state, 'completed');
assert.equal(ran(), String(VALUE.length), 'it ran once');

// A second data folder on the same keyring loses its key, and comes back from its two files.
const other = await start('two');
await other.dispatch('amx:secrets:put', [{ label: 'Other', value: 'another-value-0815' }]);
await other.dispatch('amx:secrets:action', [{ kind: 'backup-recovery' }]);
assert.equal(files.length, 1);
/**
 * Opened apart from the running core, to take the key away behind its back. Should the host offer
 * no custody, the result is undefined and the next check fails.
 */
const custody = linuxHost({
  ...{ version: TEST_VERSION, packaged: false, flavor: 'release' },
  userDataDir: join(home, 'two'),
}).secretCustody?.({ store: 'secrets' });
assert.equal(await custody?.remove?.('root'), 'removed');
assert.equal((await viewOf(other)).availability, 'lost');
const restored = await other.dispatch('amx:secrets:action', [{ kind: 'restore-recovery' }]);
assert.deepEqual(
  [restored.availability, restored.entries.map(({ label }) => label)],
  ['available', ['Other']],
);
// The first folder's secrets must survive both the loss and the restore in the second.
assert.deepEqual(
  (await viewOf(again)).entries.map(({ label }) => label),
  ['Deploy key'],
);

// A reset asks as well, and takes its own folder's key alone.
writeFileSync(join(home, 'one', 'photo'), 'theirs');
assert.deepEqual(await again.dispatch('amx:reset:start', []), { outcome: 'restarting' });
// The core lets go of its folder before the reset empties it.
await again.dispose();
assert.deepEqual(await finishDueReset({ ...thisProgram(), args: [`--user-data-dir=${join(home, 'one')}`] }), {
  kind: 'done',
  left: [],
});
// A file that the program didn't make is left where it was.
assert.deepEqual(readdirSync(join(home, 'one')), ['photo']);
/**
 * Reads the keyring through a new host, so the answer doesn't depend on what a running core
 * remembers.
 */
const keyOf = (name: string) =>
  linuxHost({ version: TEST_VERSION, packaged: false, flavor: 'release', userDataDir: join(home, name) })
    .secretCustody?.({ store: 'secrets' })
    .read('root');
// Both folders share one keyring, so this shows that the reset removed the first key and spared
// the second.
assert.deepEqual([(await keyOf('one'))?.kind, (await keyOf('two'))?.kind], ['absent', 'value']);
assert.deepEqual(
  (await viewOf(other)).entries.map(({ label }) => label),
  ['Other'],
);
await other.dispose();

// The value must not lie in either folder, plain or as base64, not even in what the reset left.
for (const name of ['one', 'two']) assert.deepEqual(filesWithWords(join(home, name), VALUE), []);

// So does the reset that somebody types, which does all of it at once.
const inTwo = { ...thisProgram(), args: [`--user-data-dir=${join(home, 'two')}`] };
assert.partialDeepStrictEqual(await resetCommand(inTwo, []), { exitCode: 0, stderr: '' });
assert.deepEqual([readdirSync(join(home, 'two')), (await keyOf('two'))?.kind], [[], 'absent']);
// The script noted the command line of each process it could read; the value reached it through
// the environment and must not show up there.
assert.ok(!readFileSync(join(home, 'called'), 'latin1').includes('real-keyring-value'));
console.log('The secret lived.');
// The reader on standard input was never closed and could keep the process alive.
process.exit();
