import assert from 'node:assert/strict';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { DATABASE_FILE } from '../src/core/storage/database.ts';
import { readableError } from '../src/main/ipc/readableError.ts';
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
  const { asked, release } = server.hold();
  await home.say('How do the tides run?');
  await asked;

  const other = new DatabaseSync(join(folder, DATABASE_FILE));
  t.after(() => other.close());
  other.exec('BEGIN IMMEDIATE');
  const from = performance.now();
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
  assert.deepEqual(
    (await home.rounds()).map((round) => round.kind === 'message' && [round.you, round.reply]),
    [['How do the tides run?', { text: 'High water at noon.', eligibility: 'completed' }]],
  );
  assert.match(server.requests[1]?.turns.at(-1)?.text ?? '', /the tide turns/);
  assert.equal(
    home.core.services.usage.byTask('steerwright').length,
    4,
    'each turn asked for an emote and its answer',
  );
});
