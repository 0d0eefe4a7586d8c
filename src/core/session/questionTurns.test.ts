/*
 * Asks single questions through QuestionTurns and plays the model by hand, so each test decides
 * when a session opens, what it emits and when its prompt ends. The asking helper starts a
 * question without waiting for it, and outcomeOf then carries one through to its end. The order
 * matters there: a session must be open and subscribed to before events are emitted, and the
 * prompt settles last. Whichever way a question ends once its session exists, the tests expect
 * that session to be disposed of exactly once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HandFactory } from '../../../test/standins/handSession.ts';
import type { SessionEvent, SessionSpec } from './contract.ts';
import { type Question, type QuestionOutcome, QuestionTurns } from './questionTurns.ts';

const model = { provider: 'xai', id: 'grok' };
const usage = { input: 900, output: 3 };

function asking(question: Partial<Question> = {}) {
  const factory = new HandFactory();
  const failures: (readonly [accountId: string, error: string])[] = [];
  const turns = new QuestionTurns({
    factories: { pi: factory },
    cwd: '/home',
    // Kept as pairs, so that a test can count how often a failure was reported against an account.
    onFailure: (accountId, { error }) => failures.push([accountId, error]),
  });
  const binding = { backend: 'pi', runtime: undefined, accountId: 'a1' } as const;
  const outcome = turns.ask({
    owner: 't1',
    binding,
    model,
    instruction: 'One word.',
    words: 'kind?',
    ...question,
  });
  return { outcome, factory, failures };
}

async function outcomeOf(events: readonly SessionEvent[], question?: Partial<Question>) {
  const { outcome, factory, failures } = asking(question);
  // Lets the pending promise steps of ask run first, so that the session is open and its listener
  // is set. Events emitted earlier would reach nobody.
  await new Promise(setImmediate);
  const [session] = factory.sessions;
  assert(session);
  session.emit(...events);
  await session.settle();
  return { outcome: await outcome, session, failures };
}

test('the outcome keeps apart an answer, a failed provider and what was spent', async () => {
  const end: SessionEvent = { type: 'turn_end', taskId: 't1', usage };
  const refused: SessionEvent = {
    type: 'turn_failed',
    taskId: 't1',
    error: 'no',
    cutOff: { class: 'refused' },
  };
  // Replaces the whole binding of the helper, so the accountId 'a1' is gone. The burn must then
  // lack the key altogether, since a strict deepEqual tells a missing key from an undefined one.
  const noAccount = { binding: { backend: 'pi', runtime: undefined } } as const;
  // Each case holds the emitted events, the outcome, how many failures onFailure hears and, where
  // needed, a changed question. In the last one the text ' ' trims to nothing and no turn_end
  // came, so the outcome is an empty object.
  const cases: readonly [readonly SessionEvent[], QuestionOutcome, number, Partial<Question>?][] = [
    [
      [end, { type: 'turn_closed', text: ' right\n' }],
      { answer: 'right', burn: { accountId: 'a1', model, usage } },
      0,
    ],
    [
      [refused, end, { type: 'turn_closed' }],
      { failure: 'provider', burn: { accountId: 'a1', model, usage } },
      1,
    ],
    [[refused, end, { type: 'turn_closed' }], { failure: 'provider', burn: { model, usage } }, 0, noAccount],
    [[{ type: 'turn_closed', text: ' ' }], {}, 0],
  ];
  for (const [events, expected, noted, question] of cases) {
    const { outcome, session, failures } = await outcomeOf(events, question);
    assert.deepEqual(outcome, expected);
    assert.equal(failures.length, noted);
    assert.equal(session.disposed, 1);
    assert.deepEqual([session.prompts, session.spec.tools], [['kind?'], []]);
    assert.deepEqual(session.spec.instructions, { base: 'One word.' });
  }
});

test('a question given up lets its session go at once', async () => {
  const caller = new AbortController();
  const { outcome, factory } = asking({ signal: caller.signal });
  await new Promise(setImmediate);
  caller.abort(new Error('too late'));
  await assert.rejects(outcome, /too late/);
  assert.equal(factory.sessions[0]?.disposed, 1);
  // The signal has already aborted here, so ask throws before it opens a session.
  await assert.rejects(asking({ signal: caller.signal }).outcome, /too late/);
});

test('a question given up while its session still opens waits for nothing', async () => {
  const caller = new AbortController();
  const opened = Promise.withResolvers<void>();
  const factory = new HandFactory();
  const slow = {
    ...factory,
    open: async (spec: SessionSpec) => {
      await opened.promise;
      // Opens on the outer factory, so that the late session is still found in factory.sessions.
      return factory.open(spec);
    },
  };
  const turns = new QuestionTurns({ factories: { pi: slow }, cwd: '/home' });
  const binding = { backend: 'pi', runtime: undefined } as const;
  const outcome = turns.ask({
    owner: 't1',
    binding,
    model,
    instruction: '',
    words: '',
    signal: caller.signal,
  });
  // By now ask has called open, as it runs up to its first wait at once. The abort therefore meets
  // a pending opening, not the check before it.
  caller.abort(new Error('too late'));
  await assert.rejects(outcome, /too late/);
  opened.resolve();
  // The late session is disposed of in a promise step after ask has rejected, which needs this
  // turn to run.
  await new Promise(setImmediate);
  assert.equal(factory.sessions[0]?.disposed, 1);
});

test('a session whose transport failed rejects the question, and is let go', async () => {
  const { outcome, factory } = asking();
  await new Promise(setImmediate);
  // Ends the prompt with an error instead of a turn_failed event, so ask rejects rather than
  // answering with a provider failure.
  void factory.sessions[0]?.settle(new Error('the client exited with code 1'));
  await assert.rejects(outcome, /exited with code 1/);
  assert.equal(factory.sessions[0]?.disposed, 1);
});
