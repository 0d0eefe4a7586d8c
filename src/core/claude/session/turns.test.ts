import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startClaudeWorld } from '../../../../test/standins/claude/claudeWorld.ts';
import type { SessionEvent } from '../../session/contract.ts';

/**
 * Wraps raw client messages in a call to the `Say` tool. The tests queue a second answer behind
 * it, for the request that follows the call.
 */
const say = (...messages: readonly object[]) => ({ calls: [{ name: 'Say', args: { messages } }] });
/**
 * Deltas are dropped so that the expected order doesn't depend on how many pieces a text arrives
 * in.
 */
const typesOf = (events: readonly SessionEvent[]) =>
  events.map(({ type }) => type).filter((type) => !type.endsWith('_delta'));

test('a command in the background is told, and its end begins a turn of the client itself', async (t) => {
  const { crewmate, server, cwd } = await startClaudeWorld(t);
  const { session, events, next } = await crewmate();
  // Queues two answers, the call and then 'Started.', so the prompt's own turn closes while the
  // command still runs. The request it returns is the one that the client makes unprompted once
  // the command has ended, and it is still unanswered.
  const inBackground = async (flag: string) => {
    // The command polls for its flag file, so the test decides when it ends. Each use needs a new
    // flag name: a file left from an earlier use would end the loop at once.
    const command = `until [ -e ${flag} ]; do sleep 0.02; done`;
    server.answer({ calls: [{ name: 'Bash', args: { command, run_in_background: true } }] }, 'Started.');
    await session.prompt('run the tests');
    // The last change is the one that counts. A count of 1 in the second and third use also shows
    // that the earlier commands are no longer counted.
    const [told] = events.filter(({ type }) => type === 'background_work_changed').slice(-1);
    assert(told?.type === 'background_work_changed');
    assert.deepEqual([told.count, told.tasks?.[0]?.description], [1, command]);
    assert.equal(session.isStreaming(), false);
    // The hold has to be in place before the flag is written, because the end of the command is
    // what sets off the request.
    const request = server.hold();
    writeFileSync(join(cwd, flag), '');
    await request.asked;
    assert.equal(session.isStreaming(), true);
    return request;
  };

  const before = events.length;
  const answered = await inBackground('first');
  const ended = next('turn_closed');
  answered.release({ text: 'The tests pass.', usage: { input: 7, output: 3 } });
  assert.deepEqual(await ended, { type: 'turn_closed', text: 'The tests pass.' });
  const own = events.slice(before);
  // The events since `before` include the turn of the prompt itself, so the list is cut at the
  // last `continuation_started`.
  assert.deepEqual(typesOf(own.slice(own.findLastIndex(({ type }) => type === 'continuation_started'))), [
    'continuation_started',
    'request_started',
    'turn_end',
    'continuation_ended',
    'turn_closed',
  ]);

  const failing = await inBackground('second');
  const failed = next('continuation_ended');
  failing.release({ status: 500, body: 'upstream' });
  assert.match((await failed).error ?? '', /500/);
  // The turn closes even after a failed continuation, and the next prompt is sent only once it
  // has.
  await next('turn_closed');

  await inBackground('third');
  const interrupted = next('continuation_ended');
  await session.abort();
  // The strict comparison also rules out an `error` field: a continuation that was aborted ends
  // without one, unlike the failed one above.
  assert.deepEqual(await interrupted, { type: 'continuation_ended' });
  assert.equal(session.isStreaming(), false);
  // The server failure was reported on `continuation_ended` alone, so none of the three rounds
  // leaves a `turn_failed`.
  assert.equal(events.filter(({ type }) => type === 'turn_failed').length, 0);
});

test('a steer that no turn took in goes back to its owner, and the client serves it no more', async (t) => {
  const { crewmate, server } = await startClaudeWorld(t);
  const { session } = await crewmate();
  const request = server.hold();
  const prompt = session.prompt('think');
  await request.asked;
  await session.steer('and hurry');
  await session.abort();
  await prompt;
  assert.deepEqual(session.takeUndeliveredSteers(), ['and hurry']);
  await session.prompt('go on');
  // Two requests are one for 'think' and one for 'go on'. A third would mean that the steer had
  // been sent in a turn of its own.
  assert.equal(server.requests.length, 2);
  assert(!JSON.stringify(server.requests.at(-1)?.body).includes('and hurry'));
});

test('a call that was cut off is forgotten: a later stop waits for nothing', async (t) => {
  const { crewmate, server } = await startClaudeWorld(t);
  const { session, next } = await crewmate();
  // `exec` replaces the shell with `sleep`, so the call is a single process that would far outlast
  // the test unless it were cut off.
  server.answer({ calls: [{ name: 'Bash', args: { command: 'exec sleep 600' } }] });
  const begun = next('tool_start');
  const cut = session.prompt('sleep');
  await begun;
  await session.abort();
  await cut;
  const request = server.hold();
  const prompt = session.prompt('think');
  await request.asked;
  const waits: unknown[] = [];
  assert.equal(await session.stopSafely?.({ waiting: (calls) => waits.push(calls) }), 'stopped');
  await prompt;
  // `waiting` was called once, with an empty list. If the aborted Bash call were still on the
  // books, it would be in that list.
  assert.deepEqual(waits, [[]]);
});

test('words that the client still held are answered in a turn of their own before the prompt settles', async (t) => {
  const { crewmate, server } = await startClaudeWorld(t);
  const { session, events } = await crewmate();
  const request = server.hold();
  const prompt = session.prompt('think');
  await request.asked;
  await session.steer('then sum up');
  // The steer came in while this request was open, so the released answer can't take it in. It is
  // left for the second turn, which gets the answer queued next.
  request.release('Thought.');
  server.answer('Summed up.');
  await prompt;
  // One prompt gives two closed turns, and both texts are there as soon as the prompt settles.
  assert.deepEqual(
    events.flatMap((event) => (event.type === 'turn_closed' ? [event.text] : [])),
    ['Thought.', 'Summed up.'],
  );
  assert.deepEqual(session.takeUndeliveredSteers(), []);
});

test('allowance readings go to the account, and a spent one types the failure', async (t) => {
  const { crewmate, server, rateLimits } = await startClaudeWorld(t);
  const { session, events } = await crewmate();
  // The client gives the reset time in seconds and the account receives milliseconds:
  // 1_800_000_000 becomes 1_800_000_000_000.
  const reading = { status: 'rejected', resetsAt: 1_800_000_000, rateLimitType: 'five_hour', utilization: 1 };
  server.answer(say({ type: 'rate_limit_event', rate_limit_info: reading }), { status: 429, body: 'spent' });
  await session.prompt('work');
  assert.deepEqual(rateLimits, [
    ['claude-1', { status: 'rejected', utilization: 1, resetsAt: 1_800_000_000_000, windowId: 'five_hour' }],
  ]);
  const failure = events.find((event) => event.type === 'turn_failed');
  // The status 429 carries no reset time here; the one on the failure equals that of the reading
  // sent just before it.
  assert.deepEqual(failure?.cutOff, { class: 'no_headroom', resetsAt: 1_800_000_000_000 });
});

test('a turn goes on when nobody can take its reading of the allowance', async (t) => {
  // The error thrown here must end up in the log and not in the turn, which still closes with its
  // text.
  const onRateLimit = () => {
    throw new Error('disk full');
  };
  const { crewmate, server, log } = await startClaudeWorld(t, {}, { onRateLimit });
  const { session, events } = await crewmate();
  server.answer(say({ type: 'rate_limit_event', rate_limit_info: { status: 'allowed' } }), 'Done.');
  await session.prompt('work');
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Done.' });
  assert.match(log.join(), /disk full/);
});

test('a model that took over from another is the one the session names from then on', async (t) => {
  const { crewmate, server } = await startClaudeWorld(t);
  const { session, events } = await crewmate({
    model: { provider: 'anthropic-claude', id: 'claude-opus-5-5' },
  });
  assert.equal(session.modelLabel(), 'Claude Opus 5.5');
  // Only `scope` differs between the two uses: 'local' leaves the session's model as it was,
  // 'session' changes it. The `[1m]` ending of the original model is gone in the `from` of the
  // event.
  const moved = (scope: string) => ({
    type: 'system',
    subtype: 'model_refusal_fallback',
    scope,
    original_model: 'claude-opus-5-5[1m]',
    fallback_model: 'claude-opus-4-8',
    api_refusal_category: 'cyber',
  });
  server.answer(say(moved('local')), 'Done.');
  await session.prompt('work');
  assert.equal(session.modelRef()?.id, 'claude-opus-5-5');
  server.answer(say(moved('session')), 'Done.');
  await session.prompt('work');
  assert.equal(session.modelRef()?.id, 'claude-opus-4-8');
  assert.deepEqual(events.filter(({ type }) => type === 'model_served').slice(0, 2), [
    { type: 'model_served', model: 'claude-opus-5-5' },
    {
      type: 'model_served',
      model: 'claude-opus-4-8',
      fallback: { from: 'claude-opus-5-5', category: 'cyber' },
    },
  ]);
});

test('each turn is charged what it spent, also on a client that goes on with the totals of the last', async (t) => {
  for (const countsOn of [false, true]) {
    const { seat, server } = await startClaudeWorld(t, { countsOn });
    const { session, events } = await seat();
    for (const usage of [
      { input: 10, output: 5 },
      { input: 30, output: 4 },
      { input: 20, output: 6 },
    ]) {
      // Where the client counts on, its raw totals after the second turn would be 40 in and 9 out.
      // The turn must still be charged 30 and 4, the difference from the 10 and 5 before it.
      server.answer({ text: 'Aye.', usage });
      await session.prompt('work');
      await session.detach?.();
    }
    assert.deepEqual(
      events.flatMap((event) =>
        event.type === 'turn_end' ? [[event.usage?.input, event.usage?.output]] : [],
      ),
      [
        [10, 5],
        [30, 4],
        [20, 6],
      ],
    );
  }
});
