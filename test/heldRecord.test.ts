/*
 * Two tests take the write lock on the app's SQLite database from a second connection and let a
 * model turn end while nothing can be written. The model server holds its answer back until the
 * lock is taken, so the order is fixed: ask, lock, release the answer, roll back. After the
 * rollback each test looks for the result exactly once, neither lost nor served a second time.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { DATABASE_FILE } from '../src/core/storage/database.ts';
import { readableError } from '../src/main/ipc/readableError.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

/** What a write waited for another program before: nothing may stand still for as long. */
const FORMER_WAIT_MS = 5_000;

test('while another program writes in the record, no work stands still and none is lost', async (t) => {
  const server = await ModelServer.start();
  server.isOllama = false;
  t.after(() => server.close());
  const folder = testFolder(t);
  const home = await TalkingHome.start(folder, `${server.url}/v1`);
  t.after(() => home.core.dispose());
  // The hold must be in place before the question is sent, or the answer could be written before
  // the lock is taken.
  const { asked, release } = server.hold();
  await home.say('How do the tides run?');
  await asked;

  const other = new DatabaseSync(join(folder, DATABASE_FILE));
  t.after(() => other.close());
  // IMMEDIATE takes the write lock at once instead of at the first write. Reads by the app still
  // work, but its writes can't go through until the ROLLBACK.
  other.exec('BEGIN IMMEDIATE');
  const from = performance.now();
  // The catch turns a refusal into a value. If the message were accepted, its result would not
  // match the pattern below and the test would fail there.
  const refusal = await home.say('And tomorrow?').catch((error: unknown) => error);
  assert(performance.now() - from < FORMER_WAIT_MS);
  assert.match(readableError('amx:converse', refusal), /^Another program is writing in your saved work/);
  home.core.services.steerwright.notifyOp('[zw-op] the tide turns', 'agent');
  release('High water at noon.');
  await home.turnsEnded(1);
  const shown = home.events.findLast(({ type }) => type === 'steerwright_reply');
  assert(shown?.type === 'steerwright_reply' && shown.problem);
  other.exec('ROLLBACK');

  await home.turnsEnded(2);
  // The list has exactly one round: the refused "And tomorrow?" left no trace, and the answer that
  // came during the lock was stored as completed.
  assert.deepEqual(
    (await home.rounds()).map((round) => round.kind === 'message' && [round.you, round.reply]),
    [['How do the tides run?', { text: 'High water at noon.', eligibility: 'completed' }]],
  );
  // The note was given while the lock was held, and still reaches the model as the last turn of
  // the second request.
  assert.match(server.requests[1]?.turns.at(-1)?.text ?? '', /the tide turns/);
  assert.equal(home.core.services.usage.byTask('steerwright').length, 2);
});

test('what a crewmate ends its turn with is not lost while another program writes in the record', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const folder = testFolder(t);
  serveModels(folder, server);
  const home = await CrewHome.start(folder);
  t.after(() => home.core.dispose());
  const { tasks, supervisor, inbox } = home.core.services;
  const { turns, watch } = supervisor.members;
  const { asked, release } = server.hold();
  await home.commission(
    't1',
    'Look around.',
    repository(join(repositoriesFolder(), 'project'), { a: 'b\n' }),
  );
  await asked;

  const other = new DatabaseSync(join(folder, DATABASE_FILE));
  t.after(() => other.close());
  other.exec('BEGIN IMMEDIATE');
  const told = Promise.withResolvers<void>();
  // The logged error is the only signal that the end of the turn met the lock, so the test waits
  // for it before it looks at the task.
  t.mock.method(console, 'error', (words: string) => /end of a turn/.test(words) && told.resolve());
  release('All is well.');
  await told.promise;
  assert.equal(tasks.get('t1')?.outcome, null);
  other.exec('ROLLBACK');
  // The outcome is read on the very next line without an await, so keepEnds has to write the ends
  // that were put aside before it returns.
  turns.keepEnds();
  assert.equal(tasks.get('t1')?.outcome, 'All is well.');
  await watch.sweepInbox();
  // One request in all means that the stored end did not start the turn again, and the empty inbox
  // leaves nothing to deliver for it.
  assert.deepEqual([server.requests.length, inbox.allFor('t1')], [1, []], 'nothing is served twice');
});
