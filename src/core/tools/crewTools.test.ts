/*
 * Tests the crew tools from the outside: a tool is run by name with the arguments a model would
 * send, and the test checks the words that come back and what reached the operations behind it.
 * The helper crew builds the tools over fake operations that write their arguments into one shared
 * list, so an empty list proves that a call was turned away before any noted operation ran. Later
 * tests also run the supervision tools, and feed the offers made in idle wakes back into the
 * tools.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { longDescriptions } from '../../../test/suites/longDescriptions.ts';
import { crewHoldWays, idleStallWays } from '../wakes/idle.ts';
import type { CommissionedCrewmate, CrewDelegate, SteerWord } from './crewToolDelegate.ts';
import { createCrewTools } from './crewTools.ts';
import { createFlagMissedEscalationTool, createSupervisionLogTool } from './supervisionTools.ts';

/**
 * The tools are generic over the type of their call, so a plain string will do, and it is easy to
 * recognise when it arrives.
 */
const CALL = 'the call';

/** The tools over operations that note what reaches them. */
function crew(over: Partial<CrewDelegate<string>> & { readonly commissioned?: CommissionedCrewmate } = {}) {
  // By default a commission answers that t1 is starting. The commissioned field is split off
  // because it is the answer of an operation, not an operation itself.
  const { commissioned = { taskId: 't1', crewmate: 'starting' }, ...delegate } = over;
  const calls: unknown[] = [];
  // Makes a fake operation that gives a fixed answer. It takes any number of arguments, so one
  // helper serves operations of different shapes.
  const noting =
    <Answer>(answer: Answer) =>
    async (...args: readonly unknown[]) => {
      // The call must come last, after the optional arguments too. Every noted operation checks
      // this, so each test that reaches one covers the rule.
      assert.equal(args.at(-1), CALL, 'every operation is told its call');
      // Drops the call and adds the rest one by one, not as a group. A steer therefore leaves
      // three entries: the task, the message and the options.
      calls.push(...args.slice(0, -1));
      return answer;
    };
  const tools = createCrewTools<string>({
    commission: noting(commissioned),
    steerCrewmate: noting<SteerWord>('mid-turn'),
    interruptCrewmate: noting(undefined),
    moveTask: noting({ ok: true, text: 'Moving.' }),
    settleTask: noting({ text: 'Settled.' }),
    closeDone: noting({ text: 'Closed.' }),
    crewStatus: noting([{ taskId: 't1', title: 'Mend', times: { at: 1 } }]),
    // The captain's turn is the default, so a test about another turn has to override it. The
    // overrides are spread last and replace the noting fakes, which means that an overridden
    // operation leaves nothing in calls.
    isCaptainTurn: () => true,
    ...delegate,
  });
  // Gives back the text alone. An unknown tool name fails the test here, instead of as a property
  // read on undefined.
  const run = async (name: string, args: object) => {
    const tool = tools.find((each) => each.name === name) ?? assert.fail(name);
    return (await tool.run(args, CALL)).text;
  };
  return { tools, calls, run };
}

// Covers both ends of the input: sparse arguments must not produce empty fields in the commission,
// and full ones must each land in their place.
test('a spawn hands on what was said, and nothing that was not', async () => {
  const { run, calls } = crew();
  const said = await run('spawn_crewmate', {
    title: ' Mend ',
    goal: 'Mend the cart',
    personal_ui: false,
    shape: {},
  });
  assert.equal(
    said,
    'Recorded task t1; it is starting now, and its tile shows any wait, such as for room on its computer. You hear an [zw-op] if it cannot start or waits for something its tile does not name.',
  );
  const schema = { type: 'object', required: ['files'] };
  // Mixes filled fields with empty ones: repo_id and basis are empty strings and must not show up
  // in what is handed on.
  await run('spawn_crewmate', {
    title: 'Look',
    goal: 'Find the leak',
    user_words: 'why is it wet?',
    personal_ui: true,
    repo_id: '',
    blocked_by: ['A-1'],
    start_after: { when_quota_resets: 'codex' },
    at_time: '2030-01-31T09:00:00+01:00',
    constraints: [{ kind: 'read-only' }, { kind: 'free', text: 'no new packages' }],
    result_schema: schema,
    shape: { runs_on_ask: ' mini-id ', premium_ask: true, basis: '' },
  });
  // The strict comparison also fails on a key that holds undefined, so it proves that left-out
  // fields are absent. In the first entry the title is trimmed, and the empty shape and the false
  // personal_ui vanish, while userWords stays as an empty string. In the second, 09:00 at +01:00
  // becomes 08:00 UTC (month 0 is January) and joins the quota wait in one startAfter, and
  // result_schema moves into shape.
  assert.deepEqual(calls, [
    { title: 'Mend', intent: { goal: 'Mend the cart', userWords: '' } },
    {
      title: 'Look',
      intent: {
        goal: 'Find the leak',
        userWords: 'why is it wet?',
        constraints: [{ kind: 'read-only' }, { kind: 'free', text: 'no new packages' }],
        kind: 'personal-ui',
      },
      blockedBy: ['A-1'],
      shape: { runs_on_ask: 'mini-id', premium_ask: true, result_schema: schema },
      startAfter: { whenQuotaResets: 'codex', at: Date.UTC(2030, 0, 31, 8) },
    },
  ]);
  // A blank goal and an absent one get the same words. The last row puts premium_ask beside shape
  // instead of inside it, and the refusal has to name the field rather than drop it silently.
  const refused: readonly (readonly [object, RegExp])[] = [
    [{ title: 'x', goal: ' ' }, /goal is required/],
    [{ title: 'x' }, /goal is required/],
    [{ title: 'x', goal: 'y', constraints: [{ kind: 'free' }] }, /needs its text/],
    [{ title: 'x', goal: 'y', at_time: 'tomorrow' }, /ISO time/],
    [{ title: 'x', goal: 'y', premium_ask: true }, /premium_ask: this tool has no such field/],
  ];
  for (const [args, words] of refused) await assert.rejects(run('spawn_crewmate', args), words);
  // Still the two commissions from above: no refused call got as far as the operation.
  assert.equal(calls.length, 2);
});

// The wording depends on three things: whether the task starts or is queued, whether a model was
// named, and what is known of the reviewed version.
test('the answer to a spawn says when its model is known, and which version a review is given', async () => {
  const named = { title: 'x', goal: 'y', shape: { override_model_id: 'gpt' } };
  assert.match(
    await crew().run('spawn_crewmate', named),
    /does not name, and which model took it once it runs\.$/,
  );
  const queued = crew({ commissioned: { taskId: 't1', crewmate: 'queued' } });
  const wait = 'Queued task t1; it starts when its wait ends and you will hear about it as [zw-op] messages.';
  assert.equal(await queued.run('spawn_crewmate', { title: 'x', goal: 'y' }), wait);
  // A queued task has no model yet, so the sentence about it is added to the plain answer only
  // when the call named one.
  assert.equal(
    await queued.run('spawn_crewmate', named),
    `${wait} Which model takes it is known only once it starts.`,
  );
  // Null must read differently from false: it says that the edits could not be read, not that
  // there are none. The answer shortens the commit id to its first seven characters.
  const ends: readonly (readonly [boolean | null, RegExp])[] = [
    [false, /committed version 0123456\.$/],
    [true, /0123456\. The builder also has edits not yet committed; .+ newer version\.$/],
    [null, /0123456\. Whether the builder has edits not yet committed could not be read\.$/],
  ];
  for (const [uncommitted, end] of ends) {
    const review = { head: '0123456789abcdef', uncommitted };
    const { run } = crew({ commissioned: { taskId: 't1', crewmate: 'starting', review } });
    assert.match(await run('spawn_crewmate', { title: 'x', goal: 'y', shape: { review_of: 'A-1' } }), end);
  }
});

// The same call gives a commission in the captain's turn and a list of ways in any other.
test('only the captain rejects an outcome; another turn is answered with what to offer them', async () => {
  const escalation = { title: 'x', goal: 'y', shape: { escalate_from: 'A-1' } };
  // Each row holds whether a stronger model is left, whether premium can serve, and the expected
  // labels in order. In the last row premium could serve, but it is not offered because no
  // stronger model is left. The captain's guidance is offered in all three.
  const ways: readonly (readonly [boolean, boolean, readonly string[]])[] = [
    [true, true, ['Try a stronger model', 'Try a premium model', "Retry with the captain's guidance"]],
    [true, false, ['Try a stronger model', "Retry with the captain's guidance"]],
    [false, true, ["Retry with the captain's guidance"]],
  ];
  for (const [stronger, premium, labels] of ways) {
    const { run, calls } = crew({
      isCaptainTurn: () => false,
      escalationEligible: () => stronger,
      premiumCanServe: () => premium,
    });
    // The refusal comes back as an answer in JSON text, not as a thrown error, so it can be parsed
    // here.
    const refusal = JSON.parse(await run('spawn_crewmate', escalation));
    assert.deepEqual(
      refusal.ways.map(({ label }: { label: string }) => label),
      labels,
    );
    assert.deepEqual(calls, []);
  }
  const captains = crew();
  assert.match(await captains.run('spawn_crewmate', escalation), /^Recorded task t1/);
});

// Each word that the operation answers has its own text. Those for a message that still waits also
// tell the model not to resend it, which would deliver it twice.
test('a steer expects an answer unless it says otherwise, and its words say where the message is', async () => {
  const words: readonly (readonly [SteerWord, RegExp])[] = [
    ['mid-turn', /running turn/],
    ['recorded-sending', /next turn\. Do not resend/],
    ['recorded-queued', /has not started yet.+right after its brief once it starts\. Do not resend/],
    ['recorded-held', /held now.+Do not resend/],
    ['after-files', /right after your earlier message with files\. Do not resend/],
  ];
  for (const [word, said] of words) {
    const { run } = crew({ steerCrewmate: async () => word });
    assert.match(await run('steer_crewmate', { task_id: 't1', message: 'hi' }), said);
  }
  const { run, calls } = crew();
  await run('steer_crewmate', { task_id: 't1', message: 'hi' });
  await run('steer_crewmate', {
    task_id: 't1',
    message: 'hi',
    response_mode: 'guidance-only',
    files_from: 'A-2',
  });
  // Without response_mode the mode is expected, and without files_from the options have no
  // filesFrom key at all.
  assert.deepEqual(calls, [
    't1',
    'hi',
    { mode: 'expected' },
    't1',
    'hi',
    { mode: 'guidance-only', filesFrom: 'A-2' },
  ]);
  // An error from the operation reaches the caller with its own words, since a throw is how an
  // operation refuses.
  const gone = crew({
    steerCrewmate: () => Promise.reject(new Error('Task t1 is completed and no longer steerable.')),
  });
  await assert.rejects(gone.run('steer_crewmate', { task_id: 't1', message: 'hi' }), /no longer steerable/);
});

// Checks the calls that must be stopped first, then those that may pass, all against one list.
test('work is closed only with a sentence that says what became of it, where the close does not', async () => {
  // Gives the tool name and its arguments as a pair, so that a call can be spread straight into
  // run.
  const settle = (mode: string, more: object = {}) =>
    ['settle_task', { task_id: 't1', mode, ...more }] as const;
  // Seven calls that need a sentence: one cancel, three settle modes and three reasons for done.
  // The cancel sends only spaces, which count as no sentence.
  const missing: readonly (readonly [tool: string, args: object])[] = [
    ['interrupt_crewmate', { task_id: 't1', mode: 'cancel', closing_sentence: '  ' }],
    ...['merge-pr', 'land', 'discard'].map((mode) => settle(mode)),
    ...['released', 'finished', 'merged'].map((why) => settle('done', { why })),
  ];
  const { run, calls } = crew();
  for (const [tool, args] of missing) assert.match(await run(tool, args), /closing_sentence is missing/);
  // Without a reason the tool asks for that first, because whether a sentence is needed depends on
  // it.
  assert.match(await run(...settle('done')), /say in why/);
  assert.deepEqual(calls, []);
  const cancel = { task_id: 't1', mode: 'cancel', closing_sentence: ' Not needed. ' };
  assert.equal(await run('interrupt_crewmate', cancel), 'Cancelled task t1.');
  assert.equal(
    await run('interrupt_crewmate', { task_id: 't1', mode: 'interrupt' }),
    'Interrupted task t1; it remains steerable.',
  );
  // Work that another task carries on closes without a sentence; carried_by says where it went.
  assert.equal(await run(...settle('done', { why: 'carried_on', carried_by: ' A-2 ' })), 'Closed.');
  assert.equal(
    await run(...settle('land', { closing_sentence: 'It is in.', proceed_with_open: true })),
    'Settled.',
  );
  // Takes out the task id, which is the same in each call. What is left shows that a plain
  // interrupt has no closingSentence key, and that confirm is sent as false when the model leaves
  // it out.
  assert.deepEqual(
    calls.filter((part) => part !== 't1'),
    [
      { mode: 'cancel', closingSentence: 'Not needed.' },
      { mode: 'interrupt' },
      { why: 'carried_on', carriedBy: 'A-2' },
      { mode: 'land', closingSentence: 'It is in.', confirm: false, proceedWithOpen: true },
    ],
  );
});

// Calls the tool directly, because run would throw away everything but the text.
test('a refused settle carries the refusal beside its words', async () => {
  const refusal = { refused: 'children-open', text: 'Parts are open.', ways: [] };
  const { tools } = crew({ settleTask: async () => ({ text: refusal.text, refusal }) });
  const args = { task_id: 't1', mode: 'land', closing_sentence: 'In.' };
  const answer = await tools.find(({ name }) => name === 'settle_task')?.run(args, CALL);
  assert.deepEqual(answer, { text: 'Parts are open.', refusal });
});

// A blank computer is answered with a question and moves nothing. A cancel reaches the operation
// as null, and leaveBehind is false unless it was asked for.
test('a move goes somewhere or is taken back, and leaves work behind only on a plain yes', async () => {
  const { run, calls } = crew();
  assert.match(await run('move_task', { task_id: 't1', computer: ' ' }), /^Name the computer/);
  await run('move_task', { task_id: 't1', computer: ' mini ', keep: ['build'], leave_behind: true });
  await run('move_task', { task_id: 't1', cancel: true });
  assert.deepEqual(calls, [
    't1',
    'mini',
    { keep: ['build'], leaveBehind: true },
    't1',
    null,
    { leaveBehind: false },
  ]);
});

test('the crew is told without its times, and what supervision says only to whom it concerns', async () => {
  const { run, tools } = crew();
  // The fake entry has times, and they must be gone from the answer, while its other fields stay.
  assert.equal(await run('crew_status', {}), JSON.stringify([{ taskId: 't1', title: 'Mend' }], null, 2));
  assert.equal(await crew({ crewStatus: async () => [] }).run('crew_status', {}), 'No crew right now.');
  const flags: unknown[] = [];
  // Builds the tool for a turn that is the captain's or not; both kinds note into the same list.
  const flag = (isCaptains: boolean) =>
    createFlagMissedEscalationTool<string>(
      async (missed) => {
        flags.push(missed);
        return { status: 'flagged', text: 'Flagged.' };
      },
      () => isCaptains,
    );
  const missed = { task_id: 't1', note: 'You should have asked me.' };
  assert.match((await flag(false).run(missed, CALL)).text, /only the captain/);
  assert.equal((await flag(true).run(missed, CALL)).text, 'Flagged.');
  // One entry after two runs: the flag from the other turn was answered without reaching the
  // operation.
  assert.deepEqual(flags, [{ taskId: 't1', note: missed.note }]);
  // Has a report only for a limit of 1, so the run without a limit gets an empty list and shows
  // the sentence for that case.
  const log = createSupervisionLogTool<string>(async (limit) => (limit === 1 ? [{ rule: 'stopped' }] : []));
  assert.match((await log.run({ limit: 1 }, CALL)).text, /"rule": "stopped"/);
  assert.equal((await log.run({}, CALL)).text, 'No report was sorted yet.');
  // Includes the two supervision tools, which createCrewTools does not return here.
  assert.deepEqual(longDescriptions([...tools, flag(true), log]), []);
});

// Guards the link between two modules: a wake offers ready-made calls, and a renamed field or a
// newly required one in the tools would make them fail.
test('what a wake about an idle crewmate offers can be called as it stands', async () => {
  const { run } = crew();
  for (const { tool, args } of [...idleStallWays('t1'), ...crewHoldWays('t1')]) {
    // Two answers are accepted: a steer that reached the running turn, or a cancel that went
    // through. A cancel offered without its closing sentence would match neither.
    assert.match(await run(tool, args), /in its running turn|^Cancelled task t1/);
  }
});
