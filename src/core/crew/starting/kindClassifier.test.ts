/*
 * Runs the kind classifier over a stubbed decision caller, so no model is asked. A helper returns
 * the classifier together with a record of what it asked, which lets the tests check both the
 * verdict that comes out and the question that goes in. The last test passes its own stub and a
 * short time limit instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  DecisionAnswer,
  DecisionCaller,
  DecisionQuestion,
  Decisions,
} from '../../decisions/decision.ts';
import { DecisionKindClassifier } from './kindClassifier.ts';

const work = {
  taskId: 't1',
  title: 'Retries',
  goal: '',
  words: "What is the retry limit in this project's config?",
};

/** A classifier over one answer, and what it asked. */
function classifying(answer: Partial<DecisionAnswer> | Error) {
  // Filled in only when decide runs, so read it after classify has been awaited.
  const asked: { caller?: DecisionCaller; kind?: DecisionQuestion; words?: string | undefined } = {};
  const decide = async (...[caller, state, { kind }]: Parameters<Decisions['decide']>) => {
    Object.assign(asked, { caller, kind, words: state.adapterText });
    if (answer instanceof Error) throw answer;
    return {
      kind: { value: 'unclear', outcome: 'answered', source: 'adapted/v1', version: 'q1-a', ...answer },
    };
  };
  return { classifier: new DecisionKindClassifier({ decide: decide as Decisions['decide'] }), asked };
}

test('a verdict names the kind, who gave it and the words that it was asked in', async () => {
  const own = { value: 'retrieval', model: 'xai/grok' };
  const outside = { value: 'fix', source: 'jev/jev-1.13.0', version: 'jev-1.13.0' };
  // The own case names a model, which takes the place of the stub's default source in the verdict.
  const cases: readonly [Partial<DecisionAnswer> | Error, kind: string, source: string][] = [
    [own, 'retrieval', 'classifier:xai/grok'],
    [outside, 'fix', 'classifier:jev/jev-1.13.0'],
    [{ outcome: 'failed', reason: 'unparsed' }, 'unclear', 'classifier-failed:unparsed'],
    [new Error('provider is down'), 'unclear', 'classifier-failed:error'],
  ];
  for (const [answer, kind, source] of cases) {
    const verdict = await classifying(answer).classifier.classify(work);
    assert.deepEqual([verdict.kind, verdict.source], [kind, source]);
    // Without a model the answer's own version passes through; the other cases, failures included,
    // carry the classifier's version.
    assert.match(verdict.version, answer === outside ? /^jev-1\.13\.0$/ : /^kc1-[0-9a-f]{12}$/);
  }
});

test('only the kinds that hand back what was asked for are offered', async () => {
  const offered = {
    answer: 'delivers: an answer (one of: retrieval, research, plan, reproduce, unclear)',
    change: 'delivers: a change (one of: implement, fix, chore, unclear)',
  } as const;
  for (const deliverable of ['answer', 'change'] as const) {
    const { classifier, asked } = classifying({});
    await classifier.classify({ ...work, deliverable });
    // The list of kinds is the last line of the message, after the title and the words.
    assert.equal(asked.words?.split('\n').at(-1), offered[deliverable]);
    assert.deepEqual(asked.caller, { purpose: 'kind', use: 'kind', taskId: 't1' });
    // Four answer kinds or three change kinds, plus unclear.
    assert.equal(asked.kind?.options.length, deliverable === 'answer' ? 5 : 4);
  }
});

test('work never waits for a model that stays silent', async () => {
  // This promise never settles, so only the 5 ms limit can end the wait.
  const decisions = { decide: () => new Promise<never>(() => {}) };
  const { source } = await new DecisionKindClassifier(decisions, 5).classify(work);
  assert.equal(source, 'classifier-failed:timeout');
});
