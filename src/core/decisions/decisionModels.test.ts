/*
 * Runs DecisionModels with its real key store, adapted model and native client, while a session
 * answered by hand and an HTTP server on loopback stand in for the models. Each test calls
 * deciding for a fresh set of these, then steers the vendor through the mutable reply object and
 * reads what was sent, spent and noted. The helper ask plays both sides: it puts the question and,
 * if a session opens, answers it. The tests follow a question from the choice of model, through
 * consent and failure, to the fallback.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { HandFactory } from '../../../test/standins/handSession.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import {
  DEFAULT_DECISIONS,
  type DecisionsSettings,
  type DecisionUses,
} from '../../shared/records/decisions.ts';
import { QuestionTurns } from '../session/questionTurns.ts';
import { AdaptedDecisionModel } from './adaptedModel.ts';
import { JevDecisionModel } from './classifiers.ts';
import type { DecisionQuestion } from './decision.ts';
import { DecisionKeyStore } from './decisionKeys.ts';
import type { DecisionBurn } from './decisionModel.ts';
import { DecisionModels } from './decisionModels.ts';

const way: DecisionQuestion = {
  instruction: 'Which way does this go?',
  options: [
    { value: 'left', meaning: 'towards the door' },
    { value: 'right', meaning: 'away from it' },
    { value: 'unsure', meaning: 'cannot tell' },
  ],
  abstention: 'unsure',
  contract: 1,
};
/**
 * The null and the empty fact are here to be left out: the prompt that the first test expects is
 * only "a: one" and "c: 2".
 */
const state = { facts: { a: 'one', b: null, c: 2, d: '' } };
const caller = { purpose: 'fleet-sort', use: 'kind' } as const;
const JEV = { enabled: true, consentedVersion: 2 };

/** Decision models over a model that is answered by hand and an outside vendor on loopback. */
async function deciding(t: TestContext, saved: Partial<DecisionsSettings> = {}, says = 'right') {
  // The setters below replace these variables, so a change made through DecisionModels is seen by
  // its next read, even while a question is under way.
  let settings: DecisionsSettings = { ...DEFAULT_DECISIONS, ...saved };
  let uses: DecisionUses = {};
  const asked: {
    readonly key: string | undefined;
    readonly path: string | undefined;
    readonly body: string;
  }[] = [];
  // The server reads this object at each request, so a test can change the status, the confidence
  // or the hook between two questions.
  const reply = { status: 200, choice: 'left', confidence: 0.9, before: () => {} };
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    asked.push({ key: request.headers.authorization, path: request.url, body });
    // The hook runs when the request has been recorded but not yet answered, which lets a test
    // change something while the question is in flight.
    reply.before();
    const answer = { type: 'choice', choice: reply.choice, probabilities: {}, confidence: reply.confidence };
    response.writeHead(reply.status, { 'content-type': 'application/json' });
    response.end(JSON.stringify({ answers: { way: answer }, usage: { input_tokens: 30, output_tokens: 1 } }));
  });
  // Port 0 lets the system pick a free port, and the port can be read only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const factory = new HandFactory();
  const cheap = { provider: 'xai', id: 'grok-mini' };
  const dear = { provider: 'xai', id: 'grok' };
  const notes: string[] = [];
  const spent: (readonly [owner: string, burn: DecisionBurn])[] = [];
  const keys = new DecisionKeyStore(join(testFolder(t), 'decisions', 'keys.json'));
  const models = new DecisionModels({
    settings: {
      getDecisions: () => settings,
      setDecisions: (next) => {
        settings = next;
      },
      getDecisionUses: () => uses,
      setDecisionUses: (next) => {
        uses = next;
      },
    },
    adapted: new AdaptedDecisionModel({
      offering: () => (settings.answerer.kind === 'adapted' ? settings.answerer.offering : 'auto'),
      available: () => [dear, cheap],
      // The levels are told apart by identity, so available must hand out this same object. The
      // dear model is listed first, so that picking grok-mini can't come from the order of the
      // list.
      levelsOf: (model) => (model === cheap ? ['low'] : ['premium']),
      bind: async () => ({ backend: 'pi', runtime: undefined, accountId: 'a1' }),
      turns: new QuestionTurns({ factories: { pi: factory }, cwd: '/home' }),
    }),
    // It is called outside the try in #ask, so a wrong turn to a provider rejects decide instead
    // of passing as a failed answer.
    provided: () => assert.fail('no provider was chosen'),
    natives: [{ id: 'jev', name: 'Jev', vendor: 'Jev', model: 'jev-1.13.0', address, abstainBelow: 0.5 }],
    createNative: (row, key) => new JevDecisionModel(row, key),
    keys,
    offerings: async () => [],
    changed: () => {},
    onNote: (line) => notes.push(line),
    recordUsage: (owner, burn) => spent.push([owner, burn]),
  });
  /** Asks once, and answers for the person's own model when it is asked. */
  const ask = async () => {
    // A test may ask several times on one factory, so the session of this question is the one at
    // the index that the count had before it.
    const before = factory.sessions.length;
    const deciding = models.decide(caller, state, { way });
    let isDone = false;
    void deciding.then(() => {
      isDone = true;
    });
    // Waits for whichever comes first, a finished decision or a new session. When the vendor
    // answers or the use is off, no session opens, and without isDone the loop would never end.
    while (!isDone && factory.sessions.length === before) await new Promise(setImmediate);
    // Undefined when the person's own model wasn't asked; the optional calls below then do
    // nothing.
    const session = factory.sessions[before];
    session?.emit(
      { type: 'turn_end', taskId: 'fleet-sort', usage: { input: 900, output: 3 } },
      { type: 'turn_closed', text: says },
    );
    await session?.settle();
    return (await deciding).way;
  };
  return { models, ask, asked, reply, notes, spent, factory, keys, cheap, settings: () => settings };
}

test("the person's own models answer a question in exactly one of its words", async (t) => {
  const { ask, factory, spent, cheap } = await deciding(t);
  const answer = await ask();
  // The version holds a hash of the words served, so its form is checked here and its value
  // blanked for the comparison below.
  assert.match(answer.version, /^q1-[0-9a-f]{12}$/);
  assert.deepEqual(
    { ...answer, version: '' },
    { value: 'right', outcome: 'answered', source: 'adapted/v1', version: '', model: 'xai/grok-mini' },
  );
  assert.equal(
    factory.sessions[0]?.spec.instructions.base,
    'Which way does this go?\nleft - towards the door\nright - away from it\nunsure - cannot tell\nAnswer with exactly one of: left, right, unsure.',
  );
  assert.deepEqual(factory.sessions[0]?.prompts, ['a: one\nc: 2']);
  assert.deepEqual(spent, [
    ['fleet-sort', { accountId: 'a1', model: cheap, usage: { input: 900, output: 3 } }],
  ]);
  // "left or right" contains two options but is neither of them, so the answer falls back to the
  // abstention and counts as failed, not as abstained.
  const vague = await deciding(t, {}, 'left or right');
  const { value, outcome, reason } = await vague.ask();
  assert.deepEqual([value, outcome, reason], ['unsure', 'failed', 'unparsed']);
  const named = await deciding(t, { answerer: { kind: 'adapted', offering: 'xai/grok' } });
  assert.equal((await named.ask()).model, 'xai/grok');
});

test('nothing goes to an outside model without its key and a standing consent', async (t) => {
  const answerer = { kind: 'native', id: 'jev' } as const;
  // In turn: consent without a key, a key without consent, consent switched off, consent without a
  // version, and the first version of the consent, which is enough for the use "kind".
  const cases: readonly [DecisionsSettings['egress'], hasKey: boolean, source: string][] = [
    [{ jev: JEV }, false, 'adapted/v1'],
    [{}, true, 'adapted/v1'],
    [{ jev: { ...JEV, enabled: false } }, true, 'adapted/v1'],
    [{ jev: { enabled: true } }, true, 'adapted/v1'],
    [{ jev: { enabled: true, consentedVersion: 1 } }, true, 'jev/jev-1.13.0'],
  ];
  for (const [egress, hasKey, source] of cases) {
    const { ask, keys, asked } = await deciding(t, { answerer, egress });
    if (hasKey) keys.set('jev', 'secret-key');
    assert.equal((await ask()).source, source, JSON.stringify(egress));
    // Checks the traffic as well as the source: where the person's own model answered, not one
    // request may have reached the vendor.
    assert.equal(asked.length, source === 'adapted/v1' ? 0 : 1);
  }
});

test('an outside model that fails is told of once, and never shown its key', async (t) => {
  const outside = { answerer: { kind: 'native', id: 'jev' }, egress: { jev: JEV } } as const;
  const { models, ask, asked, reply, notes, spent, keys, settings } = await deciding(t, outside);
  // Puts the key straight into the store, since setKey would also write a consent; here the
  // consent comes from the saved settings alone.
  keys.set('jev', 'secret-key');
  const { value, version } = await ask();
  assert.deepEqual([value, version, asked[0]?.path], ['left', 'jev-1.13.0', '/v1/systemone']);
  // The 31 tokens are the 30 of input and the 1 of output that the server reports.
  assert.deepEqual((await models.view()).natives[0]?.last, { value: 'left', tokens: 31 });
  // The vendor still chooses "left", but 0.4 lies under the row's abstainBelow of 0.5, so the
  // outcome is an abstention. That isn't a failure, and no other model is asked.
  reply.confidence = 0.4;
  assert.equal((await ask()).outcome, 'abstained');

  // A rate limit sends the question on to the person's own model but says nothing about the key,
  // which stays "ready".
  reply.status = 429;
  const limited = await ask();
  assert.equal(limited.detail, 'decision model jev failed: rate-limited; answered by adapted:adapted/v1');
  assert.deepEqual([limited.value, limited.outcome], ['right', 'answered']);
  assert.equal((await models.view()).natives[0]?.state, 'ready');
  reply.status = 401;
  // Asked twice with the same refused key, to show that the second refusal adds no note.
  await ask();
  await ask();
  const view = await models.view();
  assert.deepEqual([view.natives[0]?.state, notes.length], ['key-rejected', 1]);
  assert.doesNotMatch(JSON.stringify([view, notes, spent, settings()]), /secret-key/);

  const gone = await models.removeKey('jev');
  // With the consent and the choice of the model both gone, the settings equal the defaults again.
  assert.deepEqual(gone.settings, DEFAULT_DECISIONS);
  assert.equal(gone.natives[0]?.state, 'absent');
});

test('a use that is turned off while it is asked sends nothing more', async (t) => {
  const outside = { answerer: { kind: 'native', id: 'jev' }, egress: { jev: JEV } } as const;
  const { models, reply, keys, factory, asked } = await deciding(t, outside);
  keys.set('jev', 'secret-key');
  const tags = () => models.decide({ ...caller, use: 'tags' }, state, { way });
  // No uses are saved yet, and "tags" is off until it is switched on, unlike "kind".
  assert.equal((await tags()).way.reason, 'use-off');
  await assert.rejects(models.setUse({ id: 'tags', on: true }), /your yes/);
  await models.setUse({ id: 'tags', on: true, agreed: true });
  reply.status = 500;
  // setUse saves the change before its first await, so the use is already off when the status 500
  // goes out.
  reply.before = () => void models.setUse({ id: 'tags', on: false });
  assert.equal((await tags()).way.reason, 'use-off');
  // One request went to the vendor and no session opened: the failed question wasn't passed on
  // once the use was off.
  assert.deepEqual([asked.length, factory.sessions.length], [1, 0]);
  await assert.rejects(models.setUse({ id: 'kind', on: false }), /always on/);
});

test('a question that nobody waits for any more is put to nobody else', async (t) => {
  const outside = { answerer: { kind: 'native', id: 'jev' }, egress: { jev: JEV } } as const;
  const { models, reply, keys, factory } = await deciding(t, outside);
  keys.set('jev', 'secret-key');
  const given = new AbortController();
  // The caller gives up while the vendor holds the request. The reason is "timeout" for this as
  // for a real one, and no session may open for a fallback.
  reply.before = () => given.abort();
  const { way: answer } = await models.decide(caller, state, { way }, given.signal);
  assert.deepEqual([answer.outcome, answer.reason, factory.sessions.length], ['failed', 'timeout', 0]);
});
