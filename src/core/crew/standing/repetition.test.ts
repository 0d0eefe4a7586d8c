/*
 * Runs CrewRepetition over a session file, a call journal in a test folder and the streaks kept in
 * a test database. Each step appends calls to the file, moves the clock, lets the watch look, and
 * checks the rendered wakes. The steps share one task, clock and database, so a row begun in one
 * look counts on in the next, and their order matters.
 */
import assert from 'node:assert/strict';
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { CallJournal } from '../../storage/callJournal.ts';
import { ToolRepetitions } from '../../storage/toolRepetitions.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import type { CrewTasks } from '../crewCore.ts';
import { CrewRepetition } from './repetition.ts';

let calls = 0;
/** A call and its result, as the person's Claude Code client and the in-process runtime write them. */
function pair(dialect: 'claude' | 'pi', command: string, result: string, failed = false): string {
  calls += 1;
  // Ties the result to its call. Equal commands still get ids of their own, so a repeat reads as a
  // new call.
  const id = `c${calls}`;
  const entries =
    dialect === 'claude'
      ? [
          { role: 'assistant', content: [{ type: 'tool_use', id, name: 'Bash', input: { command } }] },
          {
            role: 'user',
            content: [{ type: 'tool_result', tool_use_id: id, content: result, is_error: failed }],
          },
        ]
      : [
          { role: 'assistant', content: [{ type: 'toolCall', id, name: 'bash', arguments: { command } }] },
          { role: 'toolResult', toolCallId: id, content: [{ type: 'text', text: result }], isError: failed },
        ];
  return entries.map((message) => `${JSON.stringify({ type: message.role, message })}\n`).join('');
}

test('a crewmate that makes the same call in a row, to the same end, is told of once', async (t) => {
  const folder = testFolder(t);
  const tasks = new TestTasks();
  const path = join(folder, 'one.jsonl');
  writeFileSync(path, `${JSON.stringify({ type: 'session', version: 3, id: 's' })}\n`);
  tasks.file('t1');
  const news: string[] = [];
  let journal = new CallJournal(join(folder, 'calls'));
  // Reads the variable when the test ends, so it closes the journal that was reopened further
  // down.
  t.after(() => journal.close());
  const runtime = { taskId: 't1', turn: { ended: false } };
  const start = () =>
    new CrewRepetition({
      live: new Map([['t1', runtime]]) as unknown as CrewTasks,
      tasks: tasks.service,
      keptSessions: { filesOf: async () => [path] },
      scan: journal.scan,
      streaks: new ToolRepetitions(tasks.db),
      costOf: () => ({ usd: 1.5 }),
      notify: (wake) => news.push(renderWake(wake)),
      now: () => tasks.now,
    });
  let watch = start();
  const look = async (...pairs: string[]) => {
    appendFileSync(path, pairs.join(''));
    // A minute per look stays well inside the 30 minutes that calls of one row may lie apart.
    tasks.now += 60_000;
    await watch.look();
    return news.splice(0);
  };
  await look();
  const status = () => pair('pi', 'git status', 'clean');
  assert.deepEqual(
    await look(status(), pair('pi', 'make', 'ok'), status(), pair('pi', 'make', 'ok'), status()),
    [],
  );
  // The last status and this one make two in a row, as each make before had broken the row.
  assert.deepEqual(await look(status()), []);
  journal.close();
  journal = new CallJournal(join(folder, 'calls'));
  // A new journal and a new watch go on from disk: this status is the third, so the count outlived
  // both.
  watch = start();
  const [told] = await look(status());
  assert.match(told ?? '', /same call of bash 3 times in a row, and each of them came.*\$1\.50/);
  assert.deepEqual(await look(status(), status()), [], 'the same row');

  const missing = () => pair('claude', 'cat gone', 'No such file', true);
  assert.match(
    (await look(missing(), missing(), missing()))[0] ?? '',
    /every one of those calls failed with the same error/,
  );
  tasks.now += 12 * 60 * 60_000;
  assert.deepEqual(await look(missing(), missing()), [], 'a day later');
  const fact = { kind: 'completed', callId: 'x', toolName: 'read', operation: 'o', result: 'r' } as const;
  // These facts bypass the file and say nothing of failure, so the outcome is unknown. The wake
  // stays in news, as no look empties it.
  watch.observe('t1', [fact, fact, fact]);
  assert.match(news[0] ?? '', /came to the same result/, 'another computer did not say whether they failed');
  watch.closed('t1');
  assert.deepEqual(tasks.db.prepare('SELECT * FROM tool_repetitions').all(), []);
});
