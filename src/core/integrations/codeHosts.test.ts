import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { codeHosts, forgeIntegrationId } from './codeHosts.ts';
import { inboxBinding } from './inbox/inboxBinding.ts';
import { InboxNotes } from './inbox/inboxNotes.ts';
import { IntegrationRefusal } from './integrationBinding.ts';

test("a code host's row keeps its id, and no two hosts share one", () => {
  // Hashes the host as it was given, before any character is replaced or cut.
  const digest = (host: string) => createHash('sha256').update(host).digest('hex').slice(0, 12);
  const long = 'a-very-long-name-of-a-host.example.com';
  const cases = [
    ['github', 'github.com', 'github'],
    ['gitlab', 'gitlab.com', 'gitlab'],
    ['gitlab', 'git.acme.test', `gitlab-git-acme-test-${digest('git.acme.test')}`],
    ['github-enterprise', 'Git.test', `github-enterprise--it-test-${digest('Git.test')}`],
    ['bitbucket', long, `bitbucket-a-very-long-name-of-a-host-${digest(long)}`],
  ] as const;
  // In `Git.test` the capital and the dot each become a dash, which gives `-it-test`; the long
  // name is cut after its 26th character, at the end of `host`.
  for (const [kind, host, id] of cases) assert.equal(forgeIntegrationId(kind, host), id);
  // Both names are the same in their first 26 characters, so only the digest of the whole host
  // keeps these ids apart.
  assert.notEqual(forgeIntegrationId('gitlab', `${long}.au`), forgeIntegrationId('gitlab', `${long}.nz`));
});

test("the forges' sign-ins are rows, and only GitHub's own can be written to", async () => {
  // Collects the checks and sign-outs in the order they arrive, for the comparison at the end.
  const did: unknown[] = [];
  const bindings = codeHosts({
    now: () => 0,
    signIns: {
      checkNow: async (host) => void did.push(['check', host]),
      signOut: (host) => void did.push(['out', host]),
      onHealthChange: () => () => {},
      onSignedIn: () => () => {},
      view: () => ({
        ...{ hosts: [], servers: [] },
        signIns: [
          { host: 'github.com', name: 'GitHub', kind: 'github', login: 'ada', state: 'ok' },
          { host: 'git.test', name: 'git.test', kind: 'github', login: 'ada', state: 'needs_reauth' },
        ],
      }),
    },
    // Echoes its arguments, so the answers below prove which path, body and task id came through.
    github: () => ({
      readAccount: async ({ path }, taskId) => `${taskId} read ${path}`,
      writeAccount: async (write, taskId) => ({ ok: false, text: JSON.stringify([write, taskId]) }),
      readForLook: async () => assert.fail('nothing looks'),
    }),
  });
  // Each binding sees both sign-ins in the view and must pick out its own; a sign-in taken twice
  // would add a row here.
  const rows = bindings.flatMap((binding) => binding.connections().map((row) => ({ binding, row })));
  assert.deepEqual(
    rows.map(({ binding: { kind }, row: { account, health, actions } }) => [
      kind,
      account,
      health,
      actions.length,
    ]),
    [
      ['github', 'ada', 'ok', 2],
      ['github-enterprise', 'ada', 'needs_reauth', 0],
    ],
  );
  // The defaults run only when a row is missing, which fails the test at once and leaves both
  // names defined.
  const [github = assert.fail(), own = assert.fail()] = rows;
  const by = { caller: { kind: 'task', taskId: 't1' } } as const;
  const write = { method: 'POST', path: '/repos/a/b/issues', body: { title: 'A' } };
  assert.deepEqual(await github.binding.call('github', 'read', { path: '/user' }, by), {
    text: 't1 read /user',
  });
  assert.deepEqual(await github.binding.call('github', 'write', write, by), {
    ...{ text: JSON.stringify([{ ...write, body: '{"title":"A"}' }, 't1']), refused: 'refused' },
  });
  // The refusal comes before any call goes out, so `did` gains nothing from it.
  await assert.rejects(own.binding.call(own.row.id, 'read', {}, by), IntegrationRefusal);
  await own.binding.check(own.row.id);
  await own.binding.remove(own.row.id);
  assert.deepEqual(did, [
    ['check', 'git.test'],
    ['out', 'git.test'],
  ]);
});

test('notes are kept once and told as events, and none outlives the inbox', async (t) => {
  const folder = join(testFolder(t), 'integrations');
  const notes = new InboxNotes(folder, () => 5);
  const inbox = inboxBinding(notes);
  const look = (cursor?: string) => inbox.look?.('inbox', 'note', cursor, {}) ?? assert.fail('no events');
  assert.deepEqual(inbox.connections(), []);
  inbox.turnOn?.();
  // This look without a cursor comes before the first note, so its cursor marks the place from
  // which the notes below count as new.
  const { cursor } = await look();
  notes.note({ text: 'Build 17 is red', requestId: 'b17', source: 'ci' });
  // Repeats the request id `b17`, so it must not be told a second time, even though it names no
  // source.
  notes.note({ text: 'Build 17 is red', requestId: 'b17' });
  notes.note({ text: 'Lunch' });
  const told = await look(cursor);
  assert.deepEqual(
    told.items.map(({ summary }) => summary),
    ['From ci: Build 17 is red', 'Lunch'],
  );
  assert.deepEqual((await look(told.cursor)).items, []);
  await inbox.remove('inbox');
  // A new `InboxNotes` on the same folder knows only what is on disk, so this shows that removing
  // the inbox reaches the saved notes too.
  assert.deepEqual([new InboxNotes(folder, () => 5).after(0), inbox.connections()], [[], []]);
  inbox.turnOn?.();
  notes.note({ text: 'After' });
  assert.equal((await look(told.cursor)).items.length, 1, 'a rule that listened before goes on');
});

test('of large notes the newest are kept, and a month later none', (t) => {
  let now = 5;
  const folder = testFolder(t);
  const notes = new InboxNotes(folder, () => now);
  notes.turnOn();
  // Thirty notes of 20,000 characters make 600,000; the 25 that stay make 500,000, and the last is
  // still number 30.
  for (let count = 0; count < 30; count += 1) notes.note({ text: 'a'.repeat(20_000) });
  const numbers = (of: InboxNotes) => of.receipts(0).map(({ number }) => number);
  assert.deepEqual([numbers(notes).length, numbers(notes).at(-1)], [25, 30]);
  assert.deepEqual(numbers(new InboxNotes(folder, () => now)), numbers(notes));
  now += 31 * 24 * 60 * 60_000;
  notes.dropOld();
  // Dropping the notes leaves `last` at 30 and the inbox on, so numbering has a place to go on
  // from although nothing is left to count.
  assert.deepEqual([numbers(new InboxNotes(folder, () => now)), notes.last, notes.isOn], [[], 30, true]);
});
