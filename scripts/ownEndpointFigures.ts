/*
 * Measures the custom endpoint client against a local HTTP server that streams a prepared answer,
 * and yields two figures with their limits. The first is the time to the first word less that of a
 * bare request, which leaves the client's own cost. The second is how the time for a tool call
 * grows when its size doubles. Both use the same server, whose reply is whatever `answer` holds at
 * that moment, so the order of the measurements matters.
 */
import { createServer, request, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { normalizeContext } from '@earendil-works/pi-ai/utils/transcript';
import { customModel } from '../src/core/pi/customApi/customModel.ts';
import { customApiSender } from '../src/core/pi/customApi/generate.ts';
import { createCustomApiTransport } from '../src/core/pi/customApi/transport.ts';
import { atMost, type Figure, medianMs } from './figures.ts';

const ROUNDS = 21;
const CALL_ROUNDS = 5;
const MEBIBYTE = 1_048_576;

const chunk = (delta: object, finish: string | null = null) =>
  `data: ${JSON.stringify({ id: 'c', choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`;
const words = chunk({ content: 'Aye.' }) + chunk({}, 'stop');

/** What a server of the captain's own costs in time, beside a request without the app around it. */
export async function* ownEndpointFigures(): AsyncGenerator<Figure> {
  let answer = words;
  const server = createServer((asked, response: ServerResponse) => {
    asked.resume().on('end', () => {
      response.setHeader('content-type', 'text/event-stream').end(`${answer}data: [DONE]\n\n`);
    });
  });
  // Port 0 lets the system pick a free one, so the address is known just after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const transport = createCustomApiTransport({
    baseUrl,
    mode: 'local',
    credential: { kind: 'local-no-key' },
    generation: 'turn',
  });
  const send = await customApiSender({ transport, protocol: 'openai-completions' });
  const limits = { id: 'm1', context: 128_000, output: 8_000 };
  const model = customModel(
    'zw-custom-0123456789abcdef',
    { baseUrl, protocol: 'openai-completions' },
    limits,
  );
  const question = normalizeContext({ messages: [{ role: 'user', content: 'Ahoy', timestamp: 1 }] });
  const ask = () => send(model, question);
  const firstWord = async () => {
    for await (const { type } of ask()) if (type === 'text_delta') return;
  };
  try {
    // A first call outside the measurement keeps one-time costs, such as loading and compiling
    // code, out of the median.
    await firstWord();
    const bare = await medianMs(() => bareRequest(baseUrl), ROUNDS);
    const own = await medianMs(firstWord, ROUNDS);
    yield atMost("models: an own endpoint's first word, after a bare request's", own - bare, 'ms', 25);
    const callOf = async (size: number) => {
      // The repeated line is 16 characters long, so `size / 16` copies make `size` characters:
      // 524,288 of them for 8 MiB. Escaping makes the frame larger still.
      const call = {
        name: 'write',
        arguments: JSON.stringify({ content: 'a line "quoted"\n'.repeat(size / 16) }),
      };
      answer = chunk({ tool_calls: [{ index: 0, id: 'c1', type: 'function', function: call }] });
      answer += chunk({}, 'tool_calls');
      return medianMs(async () => void (await ask().result()), CALL_ROUNDS);
    };
    const half = await callOf(8 * MEBIBYTE);
    const whole = await callOf(16 * MEBIBYTE);
    // Doubling the size should about double the time if the work is linear and quadruple it if it
    // is quadratic; a limit of 3 tells the two apart.
    yield atMost('models: a tool call of 16 MB in one frame, by one of 8 MB', whole / half, 'times', 3);
  } finally {
    transport.close();
    // `close` alone would wait for connections that are still open.
    server.closeAllConnections();
    server.close();
  }
}

function bareRequest(baseUrl: string): Promise<void> {
  return new Promise((resolve, reject) => {
    // `agent: false` gives each bare request a connection of its own, with none reused.
    const asked = request(`${baseUrl}/chat/completions`, { method: 'POST', agent: false }, (response) => {
      // The clock stops at the first data; `resume` lets the rest drain.
      response.once('data', () => resolve()).resume();
    });
    asked.on('error', reject).end('{}');
  });
}
