import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { SpeechModelFile } from '../../shared/records/voice.ts';
import { clipParts } from './child/clipParts.ts';
import {
  RECOGNIZER_IDLE_MS,
  Recognizer,
  type RecognizerEvents,
  type RecognizerRequest,
} from './recognizer.ts';
import { VoiceModelService } from './voiceModelService.ts';

const MODEL = Buffer.alloc(200_000, 'model');

/**
 * Serves the same bytes for each file and logs the path with the offset asked for. The test
 * changes breaks between downloads, and each request reads it afresh.
 */
async function modelServer(t: TestContext) {
  const asked: string[] = [];
  const breaks = { after: Number.POSITIVE_INFINITY, with: MODEL };
  const server = createServer((request, response) => {
    // A request without a range starts at 0; "bytes=50000-" gives 50000 and is answered with 206
    // and the rest.
    const from = Number(/bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
    asked.push(`${request.url} ${from}`);
    response.writeHead(from > 0 ? 206 : 200);
    const bytes = breaks.with.subarray(from);
    if (bytes.length <= breaks.after) response.end(bytes);
    else {
      response.write(bytes.subarray(0, breaks.after));
      // What the client hasn't read by then is lost with the connection.
      const look = () => {
        const part = statSync(`${service.places().encoder}.partial`, { throwIfNoEntry: false });
        if (part?.size) response.destroy();
        else setTimeout(look, 5);
      };
      look();
    }
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const pinned = (path: string): SpeechModelFile => ({
    path,
    bytes: MODEL.length,
    sha256: createHash('sha256').update(MODEL).digest('hex'),
  });
  const repo = `http://127.0.0.1:${(server.address() as AddressInfo).port}/model`;
  const folder = testFolder(t);
  const pins = {
    repo,
    revision: 'abc',
    encoder: pinned('e.onnx'),
    decoder: pinned('d.onnx'),
    tokens: pinned('t'),
  };
  const service = new VoiceModelService(folder, pins);
  return { asked, breaks, service };
}

test('a download that was cut off goes on, and nothing counts that is not what was pinned', async (t) => {
  const { asked, breaks, service } = await modelServer(t);
  assert.deepEqual(service.state(), { model: 'missing', bytes: 3 * MODEL.length });
  breaks.after = 50_000;
  await assert.rejects(service.ensureModel(() => {}));
  breaks.after = Number.POSITIVE_INFINITY;
  // Two calls at once have to share one download, or the count of requests below would be higher.
  await Promise.all([service.ensureModel(() => {}), service.ensureModel(() => {})]);
  assert.equal(service.state().model, 'ready');
  assert.match(
    asked[1] ?? '',
    /^\/model\/resolve\/abc\/e\.onnx [1-9]/,
    'what was there is not fetched again',
  );
  // One request that was cut off, one that resumed the encoder, and one each for the decoder and
  // the tokens.
  assert.equal(asked.length, 4);
  assert.deepEqual(readFileSync(service.places().encoder), MODEL);

  const other = await modelServer(t);
  // The length is as pinned and only the content differs, so the checksum has to catch it.
  other.breaks.with = Buffer.alloc(MODEL.length, 'another');
  await assert.rejects(
    other.service.ensureModel(() => {}),
    /didn't arrive as it should/,
  );
  assert.equal(existsSync(other.service.places().encoder), false);
  const { encoder } = other.service.places();
  // This partial file is already whole, with no bytes left to fetch, and must still end up as the
  // finished encoder.
  writeFileSync(`${encoder}.partial`, MODEL);
  other.breaks.with = MODEL;
  await other.service.ensureModel(() => {});
  assert.equal(other.service.state().model, 'ready');
});

test('answers reach whoever asked, a dead recogniser is replaced, and an idle one lets its model go', async (t) => {
  // The clock is mocked before any request, so that the idle timer is set on it and three minutes
  // pass at once.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const started: (RecognizerEvents & { asked: RecognizerRequest[]; stopped: boolean })[] = [];
  const recognizer = new Recognizer((events) => {
    const one = { ...events, asked: [] as RecognizerRequest[], stopped: false };
    started.push(one);
    return {
      post: (request) => one.asked.push(request),
      stop: () => void Object.assign(one, { stopped: true }),
    };
  });
  const [a, b] = [recognizer.transcribe(Buffer.from('a')), recognizer.transcribe(Buffer.from('b'))];
  const [first] = started;
  assert(first);
  // The answers come in reverse order, so only the ids, counted from 1, can lead each one to its
  // caller.
  first.message({ id: 2, kind: 'text', text: 'B' });
  first.message({ id: 1, kind: 'text', text: 'A' });
  assert.deepEqual(await Promise.all([a, b]), ['A', 'B']);
  const lost = recognizer.transcribe(Buffer.from('c'));
  // The request in flight is rejected and the connection dropped, which is why the next request
  // starts a second one.
  first.failed();
  await assert.rejects(lost, /could not be turned into words/);
  const again = recognizer.prepare();
  assert.equal(started.length, 2);
  // The id is 4 because the count runs on across connections: a and b took 1 and 2, and the lost
  // request took 3.
  started[1]?.message({ id: 4, kind: 'ready' });
  await again;
  t.mock.timers.tick(RECOGNIZER_IDLE_MS - 1);
  assert.equal(started[1]?.stopped, false);
  t.mock.timers.tick(1);
  assert.equal(started[1]?.stopped, true);
});

test('a long clip is cut in its pauses and loses nothing', () => {
  const rate = 100;
  const clip = new Float32Array(70 * rate).fill(0.5);
  // At 100 samples a second, the silence covers samples 2500 to 2600. The first cut is sought from
  // 2000 to 2800 in steps of 20, and the first silent step starts at 2500, so the cut falls in its
  // middle, at 2510. The rest is evenly loud, so the next cut takes the earliest step, at 4520,
  // and the parts hold 2510, 2010 and 2480 samples.
  clip.fill(0, 25 * rate, 26 * rate);
  const parts = clipParts(clip, rate);
  assert.equal(
    parts.reduce((sum, part) => sum + part.length, 0),
    clip.length,
  );
  assert(parts.every((part) => part.length <= 28 * rate));
  const [first] = parts;
  assert(first && first.length >= 25 * rate && first.length <= 26 * rate);
});
