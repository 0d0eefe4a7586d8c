// A model on loopback that speaks at the pace of a fast one, in a process of its own: it prints its port.

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

const WORDS = 20_000;
const WORD_EVERY_MS = 15;

const server = createServer((request, response) => {
  request.resume();
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const say = (delta: object, finish: string | null) =>
    response.write(
      `data: ${JSON.stringify({ id: 'a', object: 'chat.completion.chunk', created: 0, model: 'm1', choices: [{ index: 0, delta, finish_reason: finish }] })}\n\n`,
    );
  let said = 0;
  const speaking = setInterval(() => {
    said += 1;
    if (said < WORDS) {
      say({ role: 'assistant', content: `word ${said} ` }, null);
      return;
    }
    clearInterval(speaking);
    say({}, 'stop');
    response.end('data: [DONE]\n\n');
  }, WORD_EVERY_MS);
  response.on('close', () => clearInterval(speaking));
});
server.listen(0, '127.0.0.1', () => console.log((server.address() as AddressInfo).port));
