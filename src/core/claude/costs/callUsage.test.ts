/*
 * Plays a client's message stream by hand into ClaudeCallUsage and checks which costs are charged
 * early and which stay in the turn's end. Raw objects pass through readClientMessage first, so
 * they must have the shape that the client's messages have. Requests are streamed, their costs
 * reported, and a boundary lets pending charges out; settling then ends the turn and clears its
 * requests and charges.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ZwUsage } from '../../../shared/records/usage.ts';
import type { SessionEvent } from '../../session/contract.ts';
import { readClientMessage } from '../client/messages.ts';
import { ClaudeCallUsage } from './callUsage.ts';

const OPUS = 'claude-opus-5-5';
const HAIKU = 'claude-haiku-5-5';

/** One client process whose requests and reports the test plays. */
function process() {
  const charges: ZwUsage[] = [];
  const usage = new ClaudeCallUsage((charge) => charges.push(charge));
  const observe = (raw: object) => {
    const message = readClientMessage(raw);
    assert(message);
    usage.observe(message);
  };
  const event = (parent: string | null, streamed: object) =>
    observe({ type: 'stream_event', event: streamed, parent_tool_use_id: parent });
  // The order matters: the assistant message puts the request id on the request still streaming
  // under the same parent, and message_stop marks it completed. A report that finds no id or no
  // completed request is dropped.
  const request = (
    id: string,
    model = OPUS,
    rest: { parent?: string; error?: string; advisor?: string } = {},
  ) => {
    const { parent = null, error, advisor } = rest;
    event(parent, { type: 'message_start', message: { id: `msg_${id}`, model } });
    observe({
      type: 'assistant',
      message: { id: `msg_${id}`, model, content: [] },
      request_id: id,
      error,
      parent_tool_use_id: parent,
    });
    event(parent, {
      type: 'message_delta',
      usage: { iterations: advisor ? [{ model }, { model: advisor }] : null },
    });
    event(parent, { type: 'message_stop' });
  };
  return {
    charges,
    usage,
    event,
    request,
    report: (requestId: string, model = OPUS, input = 100, cost = 0.5) =>
      usage.report({ requestId, model, cost, input, output: 10 }),
    /** What comes between two requests of the main conversation. */
    boundary: () => observe({ type: 'user', message: { content: [] }, parent_tool_use_id: null }),
    // A turn end without usage shows as undefined instead of disappearing, so a test can tell a
    // fully charged turn from no turn end.
    settle: (...models: readonly (readonly [string, number, number])[]) => {
      const parts = models.map(([model, input, cost]) => ({
        model,
        input,
        output: 10,
        cacheRead: 0,
        cacheWrite: 0,
        cost,
        costSource: 'claude' as const,
      }));
      const end: SessionEvent = { type: 'turn_end', taskId: 'T-1', usage: { models: parts } };
      return usage
        .settle([end])
        .flatMap((told) =>
          told.type === 'turn_end'
            ? [told.usage?.models?.map((part) => [part.model, part.input, part.cost])]
            : [],
        );
    },
  };
}

test('a reported request is charged once, between two requests, and the turn ends without it', () => {
  const client = process();
  client.request('r1');
  // Streaming the id again adds a second entry, but a report looks up the first one, which the
  // second report finds already charged.
  client.request('r1');
  client.report('r1');
  client.report('r1');
  assert.equal(client.charges.length, 0);
  client.boundary();
  assert.deepEqual(client.charges, [
    {
      cost: 0.5,
      input: 100,
      output: 10,
      costSource: 'claude',
      models: [{ model: OPUS, cost: 0.5, input: 100, output: 10, costSource: 'claude' }],
    },
  ]);
  assert.deepEqual(client.settle([OPUS, 100, 0.5]), [undefined]);
  client.report('r1');
  client.boundary();
  assert.equal(client.charges.length, 1, 'a report that comes after its turn is dropped');
});

test('a report is held while the main conversation streams, and through all of a subagent', () => {
  const client = process();
  client.request('r1');
  // Leaves a main request open, so the report of r1 comes after the last release and has to wait.
  client.event(null, { type: 'message_start', message: { id: 'msg_r2', model: OPUS } });
  client.report('r1');
  // A subagent's message_start has its own scope and releases nothing; only the main
  // conversation's does.
  client.request('s1', HAIKU, { parent: 'toolu_1' });
  client.report('s1', HAIKU);
  assert.equal(client.charges.length, 0);
  client.boundary();
  assert.deepEqual(
    client.charges.map(({ models }) => models?.[0]?.model),
    [OPUS, HAIKU],
  );
});

test('what no report matches stays in the turn, to the last cent', () => {
  const client = process();
  client.request('r1');
  client.request('r2');
  client.request('failed', OPUS, { error: 'rate_limit' });
  client.request('advised', OPUS, { advisor: HAIKU });
  for (const id of ['failed', 'advised', 'never streamed']) client.report(id);
  // The id fits but the model doesn't, so r2 stays in the turn and r1 is the one charge.
  client.report('r2', HAIKU);
  client.report('r1');
  client.boundary();
  assert.equal(client.charges.length, 1);
  // Opus keeps 300 - 100 = 200 input and 1.5 - 0.5 = 1 of cost; Haiku has no charge against it and
  // stays whole.
  assert.deepEqual(client.settle([OPUS, 300, 1.5], [HAIKU, 7, 0.1]), [
    [
      [OPUS, 200, 1],
      [HAIKU, 7, 0.1],
    ],
  ]);
  client.request('r3');
  client.report('r3');
  // With no boundary, the charge of r3 goes out as a turn end of its own. The last one keeps 0.75
  // - 0.5 = 0.25 with 0 input, as a part is dropped only when all its figures are zero.
  assert.deepEqual(client.settle([OPUS, 100, 0.75]), [[[OPUS, 100, 0.5]], [[OPUS, 0, 0.25]]]);
});
