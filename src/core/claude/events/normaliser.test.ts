/*
 * Checks how raw client messages turn into session events, failures, allowance readings and usage.
 * Messages pass through the real message reader first and then through the normaliser, whose state
 * lives as long as one reader. Many cases depend on that memory, so the order of messages within a
 * reader matters, and a test that needs a clean start makes a new one. Usage is checked as
 * differences between running totals, with the arithmetic kept small enough to follow by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readClientMessage } from '../client/messages.ts';
import {
  createNormalizerState,
  type MessageOutcome,
  STOPPED_EARLY_TEXT,
  zwEventsFromClaudeMessage,
} from './normaliser.ts';

/** Feeds a client's stream to the normaliser, as raw as the client writes it. */
function reader(known: Parameters<typeof createNormalizerState>[0] = {}) {
  // One state for all messages given to the returned function, as with one client process.
  const state = createNormalizerState(known);
  return (raw: object): MessageOutcome => {
    const message = readClientMessage(raw);
    // A message that the reader turns away would otherwise make a case pass or fail for the wrong
    // reason.
    assert(message, `not read: ${JSON.stringify(raw)}`);
    return zwEventsFromClaudeMessage(message, 'T-1', state);
  };
}

const result = (rest: object = {}) => ({ type: 'result', subtype: 'success', is_error: false, ...rest });
/**
 * The subtype stays 'success' although the turn failed, so the failure's words are taken from
 * `result`; other subtypes take them from `errors`.
 */
const failed = (rest: object = {}) => result({ is_error: true, result: 'It failed.', ...rest });
/**
 * The content is empty, so the message adds no events and leaves only its error in the state. With
 * a parent it belongs to a subagent and must leave nothing at all.
 */
const said = (error: string, parent: string | null = null) => ({
  type: 'assistant',
  message: { content: [] },
  error,
  parent_tool_use_id: parent,
});
const allowance = (rate_limit_info: object) => ({ type: 'rate_limit_event', rate_limit_info });
const totals = (inputTokens: number, outputTokens: number, costUSD: number) => ({
  inputTokens,
  outputTokens,
  costUSD,
  cacheReadInputTokens: 0,
  cacheCreationInputTokens: 0,
});
/**
 * Gives undefined both when the turn_end has no usage and when there is no turn_end.
 */
const usageOf = ({ events }: MessageOutcome) =>
  events.flatMap((event) => (event.type === 'turn_end' ? [event.usage] : []))[0];

test("a turn's failure, its class and its marks come from what the client typed", () => {
  // In seconds, as the client tells them. The clock below stands one second before `reset`, so
  // that window is still open and the one of `past` is long over.
  const [past, reset] = [1_700_000_000, 1_800_000_000];
  // Each case lists a name, the messages in order and the failure expected of the last one. A
  // result clears the signals of its turn but keeps the last allowance reading. That is why a
  // second 429 can still be traced to an earlier refusal, while a failure without a 429 or a
  // rate_limit error cannot, and neither can one whose window has passed.
  const cases: readonly (readonly [string, readonly object[], MessageOutcome['failure']])[] = [
    [
      'signed out',
      [said('authentication_failed'), failed({ api_error_status: 401 })],
      { error: 'It failed.', cutOff: { class: 'signed_out' } },
    ],
    [
      'a block page of the network',
      [said('authentication_failed'), failed({ api_error_status: 403, result: 'API Error: 403 Attention!' })],
      { error: 'API Error: 403 Attention!' },
    ],
    [
      'refused by the organisation',
      [said('oauth_org_not_allowed'), failed({ api_error_status: null })],
      { error: 'It failed.', cutOff: { class: 'refused' } },
    ],
    [
      'spent allowance',
      [
        allowance({ status: 'rejected', resetsAt: reset }),
        said('rate_limit'),
        failed({ api_error_status: 429 }),
      ],
      { error: 'It failed.', cutOff: { class: 'no_headroom', resetsAt: reset * 1_000 } },
    ],
    [
      'an allowance that was told to be spent before',
      [
        allowance({ status: 'rejected', resetsAt: reset }),
        failed({ api_error_status: 429 }),
        said('rate_limit'),
        failed({ api_error_status: 429 }),
      ],
      { error: 'It failed.', cutOff: { class: 'no_headroom', resetsAt: reset * 1_000 } },
    ],
    [
      'another fault while the allowance is spent',
      [allowance({ status: 'rejected', resetsAt: reset }), failed({ api_error_status: 429 }), failed()],
      { error: 'It failed.' },
    ],
    [
      'an allowance that came back since',
      [
        allowance({ status: 'rejected', resetsAt: past }),
        failed({ api_error_status: 429 }),
        failed({ api_error_status: 429 }),
      ],
      { error: 'It failed.' },
    ],
    ['words that say 401', [said('overloaded'), failed({ result: '401' })], { error: '401' }],
    [
      'conversation too long',
      [failed({ terminal_reason: 'prompt_too_long' })],
      { error: 'It failed.', contextOverflow: true },
    ],
    ['too long, yet answered', [result({ terminal_reason: 'prompt_too_long', result: 'Aye.' })], undefined],
    ['answer too long', [said('max_output_tokens'), failed()], { error: 'It failed.', outputCapped: true }],
    ["a subagent's sign-in", [said('authentication_failed', 'toolu_1'), failed()], { error: 'It failed.' }],
    ["a subagent's error only", [said('overloaded', 'toolu_1'), result({ result: 'Aye.' })], undefined],
    [
      'the turn before it',
      [said('authentication_failed'), failed({ api_error_status: 401 }), result({ result: 'Aye.' })],
      undefined,
    ],
    [
      'cut for an interrupt',
      [{ ...failed(), subtype: 'error_during_execution', terminal_reason: 'aborted_tools' }],
      undefined,
    ],
    ['no words', [failed({ result: '' })], { error: STOPPED_EARLY_TEXT }],
    [
      'no words of an error',
      [{ ...failed(), subtype: 'error_during_execution', errors: [] }],
      { error: 'The turn stopped before it finished (error_during_execution).' },
    ],
  ];
  for (const [name, messages, failure] of cases) {
    // A new reader for each case, so no signal or allowance leaks from one into the next.
    const read = reader({ now: () => (reset - 1) * 1_000 });
    const outcomes = messages.map(read);
    // Only the last outcome is compared; the messages before it are there to set up the state.
    assert.deepEqual(outcomes.at(-1)?.failure, failure, name);
  }
});

test('the words of the main conversation, its calls and its notices become events under the owner', () => {
  // The asked name carries a date that the client's init message lacks. Both have the same
  // canonical form, so events use the name as it was asked for.
  const read = reader({ asked: 'claude-haiku-4-5-20251001' });
  const whole = (block: object, parent: string | null = null) => ({
    type: 'assistant',
    message: { content: [block] },
    parent_tool_use_id: parent,
  });
  // A call with a parent is a subagent's and is not remembered as begun.
  const call = (id: string, name: string, parent: string | null = null) =>
    whole({ type: 'tool_use', id, name, input: {} }, parent);
  // Names no parent even for a subagent's call, so such a result can be told apart only by its id,
  // which was never recorded.
  const answer = (tool_use_id: string, rest: object = {}) => ({
    type: 'user',
    message: { role: 'user', content: [{ type: 'tool_result', tool_use_id, content: 'x', ...rest }] },
  });
  // The order is part of the test. The second call is answered before the first, so ends must be
  // matched by id. The compaction status is told twice, and its change starts and then ends one
  // call. The last init names the model that the fallback already put in place, marked with a
  // suffix, and so must stay silent.
  const stream = [
    { type: 'system', subtype: 'init', model: 'claude-haiku-4-5' },
    {
      type: 'stream_event',
      event: { type: 'message_start', message: { id: 'm' } },
      parent_tool_use_id: null,
    },
    whole({ type: 'thinking', thinking: 'Hm.', signature: 's' }),
    whole({ type: 'text', text: 'Aye.' }),
    whole({ type: 'text', text: 'A subagent talks.' }, 'toolu_9'),
    { ...whole({ type: 'text', text: 'API Error: 500' }), error: 'server_error' },
    call('toolu_1', 'mcp__ambrovex__crew_status'),
    call('toolu_2', 'Bash'),
    call('toolu_3', 'Read', 'toolu_9'),
    answer('toolu_2', { is_error: true }),
    answer('toolu_3'),
    answer('toolu_1'),
    { type: 'system', subtype: 'status', status: 'compacting' },
    { type: 'system', subtype: 'compact_boundary', compact_metadata: { trigger: 'auto', pre_tokens: 9 } },
    { type: 'system', subtype: 'status', status: null, compact_result: 'success' },
    {
      type: 'system',
      subtype: 'background_tasks_changed',
      tasks: [
        { task_id: 'b1', task_type: 'local_bash', description: 'npm test' },
        { task_id: 'b2', task_type: 'monitor', description: 'a watcher of its own', ambient: true },
      ],
    },
    fallback('local'),
    fallback('session'),
    { type: 'system', subtype: 'init', model: 'claude-opus-5-5[1m]' },
  ];
  // The server's prefix is gone from the tool's name, and the end of the call has the same bare
  // name as its start.
  const call1 = { taskId: 'T-1', callId: 'toolu_1', toolName: 'crew_status' };
  const call2 = { taskId: 'T-1', callId: 'toolu_2', toolName: 'Bash' };
  const shortening = { taskId: 'T-1', callId: 'T-1:compaction', toolName: 'compact_context' };
  // Nine of the messages leave no trace where one might expect it to show: a subagent's words,
  // call and result, the client's own error text, the local fallback and the repeated model among
  // them. The ambient task is missing from both the count and the list.
  assert.deepEqual(
    stream.flatMap((message) => read(message).events),
    [
      { type: 'model_served', model: 'claude-haiku-4-5-20251001' },
      { type: 'request_started' },
      { type: 'thinking_delta', taskId: 'T-1', text: 'Hm.' },
      { type: 'assistant_delta', taskId: 'T-1', text: 'Aye.' },
      { type: 'tool_start', ...call1 },
      { type: 'tool_start', ...call2 },
      { type: 'tool_end', ...call2, isError: true },
      { type: 'tool_end', ...call1, isError: false },
      { type: 'tool_start', ...shortening },
      { type: 'context_compacted', turn: 'unknown' },
      { type: 'tool_end', ...shortening, isError: false },
      { type: 'background_work_changed', count: 1, tasks: [{ id: 'b1', description: 'npm test' }] },
      {
        type: 'model_served',
        model: 'claude-opus-5-5',
        fallback: { from: 'claude-haiku-4-5-20251001', category: 'cyber' },
      },
    ],
  );
});

/**
 * With the scope 'local' the session's model does not change and no event follows; with 'session'
 * the fallback model is served from then on.
 */
function fallback(scope: string) {
  return {
    type: 'system',
    subtype: 'model_refusal_fallback',
    scope,
    original_model: 'claude-haiku-4-5',
    fallback_model: 'claude-opus-5-5',
    api_refusal_category: 'cyber',
  };
}

test('a reading of the allowance gives its reset in milliseconds', () => {
  const reading = {
    status: 'allowed_warning',
    utilization: 0.9,
    resetsAt: 1_800_000_000,
    rateLimitType: 'seven_day',
  };
  // The reset goes from 1_800_000_000 seconds to 1_800_000_000_000 milliseconds. No session event
  // comes of it; the reading travels beside the events.
  assert.deepEqual(reader()(allowance(reading)), {
    events: [],
    rateLimit: {
      status: 'allowed_warning',
      utilization: 0.9,
      resetsAt: 1_800_000_000_000,
      windowId: 'seven_day',
    },
  });
  // The strict comparison tells a missing key from one set to undefined, so values that the client
  // left out must be absent.
  assert.deepEqual(reader()(allowance({ status: 'allowed' })).rateLimit, { status: 'allowed' });
  const refused = { status: 'rejected', isUsingOverage: true };
  // Extra usage is passed on for a refusal only, which is why the status here is 'rejected'.
  assert.deepEqual(reader()(allowance(refused)).rateLimit, { status: 'rejected', usingOverage: true });
});

test("each turn's usage is what the running totals grew by, model by model", () => {
  // One reader for all three results, since each is measured against the totals of the one before.
  const read = reader();
  const first = usageOf(
    read(result({ modelUsage: { opus: totals(100, 20, 0.5), haiku: totals(40, 4, 0.01) } })),
  );
  // Nothing came before, so the totals count whole and are summed over the models: 100 + 40 in, 20
  // + 4 out.
  assert.deepEqual([first?.input, first?.output, first?.costSource], [140, 24, 'claude']);
  assert.deepEqual(
    first?.models?.map(({ model }) => model),
    ['opus', 'haiku'],
  );
  const second = usageOf(
    read(result({ modelUsage: { opus: totals(160, 30, 0.8), haiku: totals(40, 4, 0.01) } })),
  );
  // Opus grew by 160 - 100 = 60 and 30 - 20 = 10. Haiku stood still and is left out of the list.
  assert.deepEqual(
    second?.models?.map(({ model, input, output }) => [model, input, output]),
    [['opus', 60, 10]],
  );
  // A total of 30 after 160 cannot be growth. The count has begun again, so all of it belongs to
  // this turn and no negative usage appears.
  const restarted = usageOf(read(result({ modelUsage: { opus: totals(30, 5, 0.1) } })));
  assert.deepEqual([restarted?.input, restarted?.output, restarted?.cost], [30, 5, 0.1]);
});

test('a total that a result leaves out counts on in the next one that names it', () => {
  const read = reader();
  // Results without modelUsage, where any of the three totals may be missing.
  const unnamed = (input?: number, output?: number, total_cost_usd?: number) =>
    usageOf(read(result({ usage: { input_tokens: input, output_tokens: output }, total_cost_usd })));
  unnamed(100, 10, 1);
  // A result that names no total has no usage, and it must not reset what is remembered.
  assert.equal(unnamed(), undefined);
  // Output grew from 10 to 15 and cost from 1 to 1.5. Input is absent, not 0, because nothing was
  // told of it.
  assert.deepEqual(unnamed(undefined, 15, 1.5), { output: 5, cost: 0.5, costSource: 'claude' });
  // Input is measured against the 100 of the first result, two results back. Output was named but
  // did not grow, so it is 0.
  assert.deepEqual(unnamed(120, 15), { input: 20, output: 0 });
  // The cost goes from 1.5 to 2 across a result that named none.
  assert.deepEqual(unnamed(undefined, 20, 2), { output: 5, cost: 0.5, costSource: 'claude' });
});

test('a resumed conversation is charged once, whether its client counts on from its totals or from zero', () => {
  // What the conversation had already been charged before this process took it up.
  const before = { opus: { input: 100, output: 20, cacheRead: 0, cacheWrite: 0, cost: 0.5 } };
  const turn = { usage: { input_tokens: 300, output_tokens: 40 } };
  const charged = (reported: object) => {
    // A new reader for each call, so both variants start from the same earlier totals.
    const usage = usageOf(reader({ totals: before })(result({ ...turn, modelUsage: { opus: reported } })));
    return [usage?.input, usage?.output, usage?.cost];
  };
  // The client counted on: 400 - 100 = 300, 60 - 20 = 40 and 2 - 0.5 = 1.5.
  assert.deepEqual(charged(totals(400, 60, 2)), [300, 40, 1.5]);
  // The client began from zero. Its 300 is above the earlier 100, so no drop gives that away, and
  // subtracting would charge 200. The turn's own usage of 300 and 40, equal to the totals, shows
  // that they hold this turn alone.
  assert.deepEqual(charged(totals(300, 40, 1.5)), [300, 40, 1.5]);
});
