/*
 * Runs generateCustomApi over real HTTP against servers on this machine. One test uses the shared
 * model server to check requests and answers in all three dialects; the others send exact bytes
 * through streaming() to check how frames are cut, finished, counted and bounded. ask() creates a
 * new transport for each request, so no test depends on the connection of another.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { dialects } from '../../../../test/standins/modelDialects.ts';
import { ModelServer } from '../../../../test/standins/modelServer.ts';
import { wordsOf } from '../wordsOf.ts';
import { CustomApiError } from './customApiError.ts';
import { type CustomApiRequest, generateCustomApi } from './generate.ts';
import { createCustomApiTransport } from './transport.ts';

const PROTOCOLS = ['openai-completions', 'openai-responses', 'anthropic-messages'] as const;
const NAMES = {
  'openai-completions': 'completions',
  'openai-responses': 'responses',
  'anthropic-messages': 'messages',
} as const;

const ECHO = {
  name: 'echo',
  description: 'Says it back.',
  parameters: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
} as const;

/**
 * The generation goes to the transport; everything else overrides fields of the request.
 */
type Rest = Partial<Omit<CustomApiRequest, 'context'>> & { readonly generation?: 'check' | 'turn' };

async function ask(
  baseUrl: string,
  { generation = 'turn', protocol = 'openai-completions', ...rest }: Rest = {},
) {
  const transport = createCustomApiTransport({
    baseUrl,
    mode: 'local',
    credential: { kind: 'bearer', key: 'sk-harbour' },
    anthropic: protocol === 'anthropic-messages',
    generation,
  });
  const question = { role: 'user' as const, content: 'Say it.', timestamp: 1 };
  // The output of 32,768 also sets how many frames an answer may have: 4,096 more, so 36,864.
  return generateCustomApi(transport, {
    protocol,
    model: { id: 'm1', context: 131_072, output: 32_768 },
    context: { instructions: 'Obey.', messages: [question], tools: [ECHO] },
    ...rest,
  });
}

/** A server that answers with these very bytes, in pieces of any size. */
async function streaming(t: TestContext, frames: string, size = 65_536): Promise<string> {
  const server = createServer(async (request, response) => {
    // The request is read to its end before the answer starts.
    await text(request);
    response.setHeader('content-type', 'text/event-stream');
    const bytes = Buffer.from(frames);
    // A size of 1 splits even a single character, since é takes two bytes. When write() reports a
    // full buffer, the loop waits for it to drain.
    for (let from = 0; from < bytes.length; from += size) {
      if (!response.write(bytes.subarray(from, from + size)))
        await new Promise((go) => response.once('drain', go));
    }
    response.end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  // close() alone would wait for connections still in use.
  t.after(() => server.closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * The rest is spread beside the choices, which is where usage belongs.
 */
const chunk = (delta: object, finish: string | null = null, rest: object = {}) =>
  `data: ${JSON.stringify({ id: 'c', object: 'chat.completion.chunk', choices: [{ index: 0, delta, finish_reason: finish }], ...rest })}\n\n`;
const said = (content: string) => chunk({ content });
const stop = chunk({}, 'stop', { usage: { prompt_tokens: 20, completion_tokens: 8 } });
const DONE = 'data: [DONE]\n\n';

/**
 * The cases put 'secret' into the answers and 'exceeded' into a finish reason, so this also proves
 * that the error's text quotes nothing the server sent.
 */
function category(name: string) {
  return (error: unknown) => {
    assert(error instanceof CustomApiError);
    assert.equal(error.category, name);
    assert.doesNotMatch(error.message, /secret|exceeded/);
    return true;
  };
}

test('each dialect asks and answers in its own form, calls and counts included', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  for (const protocol of PROTOCOLS) {
    // Two answers are queued for each protocol: the words for the first request, the call for the
    // second.
    server.answer({ text: ['Aye, ', 'captain'] }, { calls: [{ name: 'echo', args: { text: 'hé' } }] });
    const answer = await ask(`${server.url}/v1`, { protocol });
    assert.deepEqual([wordsOf(answer), answer.stopReason], ['Aye, captain', 'stop'], protocol);
    assert.deepEqual([answer.usage.input, answer.usage.output], [10, 2], protocol);
    const called = await ask(`${server.url}/v1`, { protocol });
    const [call] = called.content;
    assert(call?.type === 'toolCall');
    assert.deepEqual(
      [call.name, call.arguments, called.stopReason],
      ['echo', { text: 'hé' }, 'toolUse'],
      protocol,
    );
    // The latest request is the one that was answered with a call; both requests ask the same
    // question.
    const { system, turns, tools, body, dialect, headers } = server.requests.at(-1) ?? assert.fail();
    assert.deepEqual([dialect, tools, body.stream], [NAMES[protocol], ['echo'], true]);
    assert.deepEqual([system.trim(), turns], ['Obey.', [{ role: 'user', text: 'Say it.' }]], protocol);
    // Messages carries the bare key in a header of its own, the others carry it behind 'Bearer '.
    const key = protocol === 'anthropic-messages' ? headers['x-api-key'] : headers.authorization;
    assert.equal(String(key).replace('Bearer ', ''), 'sk-harbour');
  }
  // With two requests for each protocol, the even indexes 0, 2 and 4 are the first of each, in the
  // order of PROTOCOLS.
  const [chat, responses, messages] = server.requests
    .filter((_, index) => index % 2 === 0)
    .map(({ body }) => body);
  assert.deepEqual(chat?.stream_options, { include_usage: true });
  // The instructions must leave the input list and stand in their own field, which the exchange
  // does after the library has built the request.
  assert.equal(responses?.instructions, 'Obey.');
  assert(Array.isArray(messages?.system));
});

test('an answer reads alike in whatever pieces it comes, and late words are no part of it', async (t) => {
  // The comment line carries no data, and ' and more' comes behind the finish reason, so neither
  // may show in the words.
  const answer = [said('héllo'), ': still here\n\n', said(' wörld'), stop, said(' and more'), DONE].join('');
  // The second round uses CRLF line ends and single bytes, so characters and line ends are both
  // split between pieces.
  for (const [frames, size] of [
    [answer, 65_536],
    [answer.replaceAll('\n', '\r\n'), 1],
  ] as const) {
    const { stopReason, usage, ...rest } = await ask(await streaming(t, frames, size));
    assert.deepEqual([wordsOf(rest), stopReason, usage.input, usage.output], ['héllo wörld', 'stop', 20, 8]);
  }
  // Counts that arrive behind the finish reason, with no choices, must still reach the answer.
  const behind = `data: ${JSON.stringify({ choices: [], usage: { prompt_tokens: 3, completion_tokens: 1 } })}\n\n`;
  const counted = await ask(await streaming(t, [said('Aye'), chunk({}, 'stop'), behind, DONE].join('')));
  assert.deepEqual([counted.usage.input, counted.usage.output], [3, 1]);
  // Without counts, an answer cut at its length has NaN as its output, never zero. The strict
  // deepEqual takes NaN as equal to NaN.
  const uncounted = await ask(await streaming(t, [said('Aye'), chunk({}, 'length'), DONE].join('')));
  assert.deepEqual(
    [wordsOf(uncounted), uncounted.stopReason, uncounted.usage.output],
    ['Aye', 'length', Number.NaN],
  );
});

test('an answer that broke off, ran over or overflowed is none', async (t) => {
  const overflow = chunk({}, 'model_context_window_exceeded');
  const messages = [...dialects.messages.write({ text: 'secret' }, 'm1')];
  const responses = [...dialects.responses.write({ text: 'secret' }, 'm1')];
  // The first case lacks the blank line that closes its frame; the second has a closed frame but
  // no finish reason. The third is a closed frame that isn't JSON. The shortened Messages and
  // Responses streams stop before the event that would finish them.
  const cases = [
    ['malformed', said('secret').trimEnd()],
    ['malformed', said('secret')],
    ['malformed', 'data: {secret\n\n'],
    ['context-limit', said('secret') + overflow + DONE],
    [
      'context-limit',
      `${said('secret')}data: {"error":{"message":"maximum context length is 5 tokens"}}\n\n`,
    ],
    ['malformed', messages.slice(0, -2).join(''), 'anthropic-messages'],
    ['malformed', responses.slice(0, -1).join(''), 'openai-responses'],
    [
      'too-busy',
      'event: error\ndata: {"type":"error","error":{"type":"overloaded_error"}}\n\n',
      'anthropic-messages',
    ],
  ] as const;
  for (const [failure, frames, protocol = 'openai-completions'] of cases) {
    await assert.rejects(ask(await streaming(t, frames), { protocol }), category(failure), frames);
  }
});

test('an answer may be as long as was asked for, and one frame as long as a file', async (t) => {
  // That makes 20,001 frames with the stop, within the 36,864 allowed.
  const long = await streaming(t, said('a').repeat(20_000) + stop + DONE);
  assert.equal(wordsOf(await ask(long)).length, 20_000);
  // A bound of 512 allows only 4,608 frames, so the same answer is now too long.
  await assert.rejects(ask(long, { maxOutput: 512 }), category('oversized'));
  // The generation doesn't change the frame limit, so this refusal comes from the transport's own
  // bound for a check.
  await assert.rejects(ask(long, { generation: 'check' }), category('oversized'));
  // 26 characters repeated 400,000 times make 10.4 million in a single data line, which arrives in
  // more than 600 pieces and has to be joined again.
  const content = 'a line of a file "quoted"\n'.repeat(400_000);
  const call = {
    index: 0,
    id: 'c1',
    type: 'function',
    function: { name: 'write', arguments: JSON.stringify({ content }) },
  };
  const frames = chunk({ tool_calls: [call] }) + chunk({}, 'tool_calls') + DONE;
  const [written] = (await ask(await streaming(t, frames, 16_384))).content;
  assert(written?.type === 'toolCall' && written.arguments.content === content);
});
