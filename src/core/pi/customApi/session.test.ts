import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { ModelServer } from '../../../../test/standins/modelServer.ts';
import { NO_SHELL } from '../../../../test/standins/noShell.ts';
import type { SessionEvent } from '../../session/contract.ts';
import { createModelRuntime } from '../modelRuntime.ts';
import { createPiSessionFactory } from '../sessionFactory.ts';
import { CustomApiClient } from './client.ts';
import { customPictureContext } from './pictureContext.ts';

const PROVIDER = 'zw-custom-0123456789abcdef';
/**
 * Status 400 has no category of its own, so only these words mark the refusal as an overlong
 * conversation.
 */
const TOO_LONG = { status: 400, body: { error: { message: 'maximum context length is 20000 tokens' } } };

/** A crewmate on a server of the captain's own whose model has a small window. */
async function crewmate(t: TestContext) {
  // Each cleanup is registered as soon as its resource exists, so a later failure in the setup
  // still releases it.
  const server = await ModelServer.start();
  t.after(() => server.close());
  const folder = mkdtempSync(join(tmpdir(), 'own-session-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const client = new CustomApiClient(PROVIDER, {
    label: 'Harbour',
    baseUrl: `${server.url}/v1`,
    protocol: 'openai-completions',
    mode: 'local',
    credential: { kind: 'local-no-key' },
    headers: [],
    models: [{ id: 'm1', context: 20_000, output: 4_000 }],
  });
  const runtime = await createModelRuntime({
    authPath: join(folder, 'auth.json'),
    modelsPath: join(folder, 'models.json'),
    catalogBaseUrl: 'http://127.0.0.1:9',
    clients: [await client.provider()],
  });
  const session = await createPiSessionFactory({ agentDir: folder }).open({
    role: 'crewmate',
    owner: 't1',
    binding: { backend: 'pi', runtime },
    model: { provider: PROVIDER, id: 'm1' },
    instructions: { base: 'Answer.' },
    cwd: folder,
    sessionsDir: join(folder, 'sessions'),
    tools: [],
    commands: NO_SHELL,
  });
  t.after(() => session.dispose());
  const events: SessionEvent[] = [];
  session.subscribe((event) => events.push(event));
  // Filters anew at each call, so it follows when a test empties `events`.
  const failures = () => events.flatMap((event) => (event.type === 'turn_failed' ? event : []));
  return { server, session, events, failures };
}

test('the server decides what fits, and its refusal is told in fixed words', async (t) => {
  const { server, session, events, failures } = await crewmate(t);
  const paste = 'x'.repeat(55_000);
  await session.prompt(paste);
  assert.deepEqual([events.at(-1), failures()], [{ type: 'turn_closed', text: 'Aye.' }, []]);
  // The paste arrives whole: nothing on this side cut or refused it.
  assert.equal(server.requests[0]?.turns.at(-1)?.text, paste);
  // Emptied in place, because the subscriber keeps pushing into this same array.
  events.length = 0;
  // Counts characters over all turns. The next prompt alone has 90,000, so shortening the earlier
  // history can't bring the request under 60,000.
  server.otherwise = ({ turns }) =>
    turns.reduce((length, { text }) => length + text.length, 0) > 60_000 ? TOO_LONG : 'Aye.';
  await session.prompt('y'.repeat(90_000));
  const [failure, ...others] = failures();
  // One failure only, in a fixed sentence instead of the server's own words.
  assert.deepEqual(
    [failure?.error, failure?.contextOverflow, others],
    ['The conversation exceeds the context window of this model.', true, []],
  );
  assert(!events.some(({ type }) => type === 'assistant_delta'));
});

test('a server that never counts still has its conversation shortened, and a cut answer kept', async (t) => {
  const { server, session, events, failures } = await crewmate(t);
  // Without usage figures from the server, the session has to judge the length by itself.
  server.otherwise = () => ({ text: 'Aye.', usage: null });
  server.answer({ text: 'Shortened.', cut: true, usage: null });
  await session.prompt('a'.repeat(6_000));
  assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Shortened.' });
  // A single request shows that the cut answer was kept and not asked for again.
  assert.equal(server.requests.length, 1);
  // With the first, twelve prompts make 72,000 characters, at a rough four to a token about 18,000
  // of the 20,000 tokens in the window.
  for (let turn = 0; turn < 11; turn += 1) await session.prompt('a'.repeat(6_000));
  // Shortening is reported as a tool call whose id starts with the session's owner; only one that
  // ended without error counts.
  const shortened = events.some(
    (event) => event.type === 'tool_end' && event.callId === 't1:compaction' && !event.isError,
  );
  assert.deepEqual([shortened, failures()], [true, []]);
});

test('only a summary in the place of pictures says that they are gone', () => {
  const said = (id: string, content: object[]) => ({
    id,
    type: 'message',
    message: { role: 'user', content },
  });
  // Both take id "1", so either can stand as the one entry before `firstKeptEntryId`, which is the
  // part that was summarized.
  const words = said('1', [{ type: 'text', text: 'Ahoy' }]);
  const picture = said('1', [{ type: 'image', data: '', mimeType: 'image/png' }]);
  const compaction = { id: '3', type: 'compaction', firstKeptEntryId: '2' };
  const messages = [
    { role: 'compactionSummary', summary: 'They met.', tokensBefore: 1, timestamp: 1 },
  ] as const;
  const passed = (...branch: readonly object[]) =>
    customPictureContext({ getBranch: () => branch as never })([...messages]);
  assert.deepEqual(passed(words, said('2', []), compaction), messages);
  // JSON writes the line breaks as escapes, so `.*` can span from the old summary to the note
  // after it.
  assert.match(JSON.stringify(passed(picture, said('2', []), compaction)), /They met\..*no longer here/);
});
