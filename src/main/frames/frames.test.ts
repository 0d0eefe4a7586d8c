/*
 * Tests how frame documents are mounted, when they go away again, and what the frame scheme serves
 * of them. The first four tests work on the registry alone and read back its documents, ids and
 * size. The last sends addresses through the protocol handler, with files in a temporary folder
 * and a fake home that notes what it is asked. Expected hashes of scripts and panel files are
 * worked out here with node's own crypto, apart from the code under test.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { homeThat } from '../../../test/standins/homeThat.ts';
import { RecordingWebView } from '../../../test/standins/recordingWebView.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { FRAME_BRIDGE_SHA256 } from '../../shared/plugins/frameBridge.ts';
import type { AddressAnswer } from '../webview/webview.ts';
import { FRAME_CSP } from './frameCsp.ts';
import { FrameMountRegistry, type PanelSources } from './frameMounts.ts';
import { handleFrameProtocol } from './frameProtocol.ts';
import { scriptHash } from './scriptHashes.ts';

const look = () => ({ theme: 'dark', language: 'en' }) as const;
const digest = (text: string) => `sha256-${createHash('sha256').update(text).digest('base64')}`;
/**
 * The name has to keep this form, since the handler parses it before it asks the home for the
 * file.
 */
const PNG = `task-1-${'0'.repeat(32)}.png`;
const MP4 = `task-1-${'0'.repeat(32)}.mp4`;

test('a card body runs its own scripts by their hashes, and a template runs none', () => {
  const frames = new FrameMountRegistry({ look });
  // The script holds a closing body tag inside a string, a CRLF and a lone CR, to show that
  // neither the tag nor the line ends upset the markup or the hash.
  const script = 'const close = "</body>";\r\ngo()\r';
  const html = `<p>a</p><script>${script}</script><script src="x.js"></script>`;
  const card = frames.mount({ kind: 'card', html });
  assert.match(
    card.url,
    /^app-frame:\/\/card-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\/$/,
  );
  const served = frames.cardDocument(card.mountId);
  assert(served);
  assert(served.body.includes(html), 'the markup is served as it was written');
  // An HTML parser turns CRLF and a lone CR into LF before the browser hashes a script, so the
  // policy must carry the hash of that text and not of the raw one.
  const normalised = digest('const close = "</body>";\ngo()\n');
  // Matching the end of the policy also proves that the script with a src adds no hash of its own.
  assert(served.csp.endsWith(`script-src '${FRAME_BRIDGE_SHA256}' '${normalised}'`));
  assert(!served.csp.includes(digest(script)));
  const template = frames.mount({ kind: 'template', html });
  assert.equal(frames.document(template.mountId)?.csp, FRAME_CSP);
  // The id exists, but as a card, and each lookup answers only for its own kind.
  assert.equal(frames.document(card.mountId), undefined);
});

test('cards and templates have a cap each, and a refused mount takes nothing', () => {
  let last = 0;
  // Counted ids show whether a refused mount used one up: the cap is checked before an id is
  // taken, so the templates get id-2 and id-3 although a card was refused in between.
  const newId = () => {
    last += 1;
    return `id-${last}`;
  };
  const frames = new FrameMountRegistry({ look, cap: 2, cardCap: 1, newId });
  const mount = (kind: 'card' | 'template') => frames.mount({ kind, html: '' }).mountId;
  const first = mount('card');
  const refusal = (words: string) => ({
    name: 'FrameMountCapError',
    message: `the frame host already serves ${words}; unmount one first`,
  });
  assert.throws(() => mount('card'), refusal('1 card mounts'));
  assert.deepEqual([mount('template'), mount('template')], ['id-2', 'id-3']);
  assert.throws(() => mount('template'), refusal('2 mounts'));
  // The elements run from left to right: the first unmount makes room, the second finds nothing,
  // and only then does a new card fit under the cap of 1.
  assert.deepEqual([frames.unmount(first), frames.unmount(first), mount('card')], [true, false, 'id-4']);
  frames.clear();
  assert.equal(frames.size, 0);
});

test('what a page mounted goes with the page', async () => {
  const webView = new RecordingWebView();
  const [page, other] = [
    await webView.openWindow({ address: 'app-page://window/', title: 'x' }),
    await webView.openWindow({ address: 'app-page://window/', title: 'x' }),
  ];
  const frames = new FrameMountRegistry({ look });
  const mountIn = (window: typeof page) =>
    frames.heldBy(window, frames.mount({ kind: 'card', html: '' }).mountId);
  // This has to come before the mounts: heldBy adds to a set that followPage creates, and without
  // that set a mount would belong to no window and outlive its page.
  for (const window of [page, other]) frames.followPage(window);
  mountIn(page);
  mountIn(page);
  mountIn(other);
  // A document that begins inside a frame is not a new page, so all three mounts stay.
  page.tell('document', { frame: 'card' });
  assert.equal(frames.size, 3);
  await page.reload();
  assert.equal(frames.size, 1, 'a page that was loaded anew mounts anew');
  // Closing a window lets go of its mounts just as a new page does.
  other.end();
  assert.equal(frames.size, 0);
});

test('a panel loads its own files and the library, each pinned', async () => {
  const panels: PanelSources = {
    version: '2.0.0',
    pins: { 'boot.mjs': 'sha256-new', 'builtin/activity/panel.mjs': 'sha256-activity' },
    // Undefined marks a panel of the app's own, whose module lies in the library. Any other id
    // gets one file, built for 1.0.0 while the app is 2.0.0, which makes the registry ask for the
    // older pins.
    files: async ({ id }) =>
      id === 'activity'
        ? undefined
        : {
            builtFor: '1.0.0',
            files: [{ path: 'panel.mjs', data: Buffer.from('own()').toString('base64') }],
          },
    pinsOf: async () => ({ 'boot.mjs': 'sha256-old' }),
  };
  const frames = new FrameMountRegistry({ look, panels });
  const panel = { kind: 'panel', source: 'app', version: '2.0.0' } as const;
  const own = await frames.mountPanel({ ...panel, id: 'activity' });
  const served = frames.panelDocument(own.mountId)?.body ?? '';
  // The library's pins go into the import map unchanged, under the full address of each file.
  assert(served.includes('"app-frame://lib/builtin/activity/panel.mjs":"sha256-activity"'));
  assert.equal(frames.panelFile(own.mountId, 'panel.mjs'), undefined);

  const older = await frames.mountPanel({ ...panel, id: 'notes' });
  const document = frames.panelDocument(older.mountId);
  const host = `app-frame://panel-${older.mountId}`;
  assert(document);
  assert(document.body.includes(`"${host}/panel.mjs":"${digest('own()')}"`));
  // The boot script comes from the host of the older library with that library's pin; 'sha256-new'
  // here would mean that the versions were mixed.
  assert(document.body.includes('src="app-frame://lib-1.0.0/boot.mjs" integrity="sha256-old"'));
  assert(document.csp.endsWith(`${host} app-frame://lib-1.0.0`));
  assert.equal(String(frames.panelFile(older.mountId, 'panel.mjs')), 'own()');

  await assert.rejects(
    new FrameMountRegistry({ look }).mountPanel({ ...panel, id: 'x' }),
    /draws no panels in frames/,
  );
  // Without a pin for the boot script the mount fails before the panel's files are asked for.
  const withoutLibrary = new FrameMountRegistry({ look, panels: { ...panels, pins: {} } });
  await assert.rejects(withoutLibrary.mountPanel({ ...panel, id: 'x' }), /^Error: panel library is missing$/);
});

test('the frame scheme serves what is mounted, pinned or kept for a card, and nothing else', async (t) => {
  const folder = testFolder(t);
  mkdirSync(join(folder, 'lib'));
  // The three files are a pair of opposites and a control: boot.mjs matches its pin, changed.mjs
  // has other bytes than its pin says, and unpinned.mjs has the right bytes but no pin.
  writeFileSync(join(folder, 'lib/boot.mjs'), 'boot()');
  writeFileSync(join(folder, 'lib/changed.mjs'), 'other()');
  writeFileSync(join(folder, 'lib/unpinned.mjs'), 'boot()');
  writeFileSync(join(folder, 'spacegrotesk-latin.woff2'), 'font');
  // Bytes that count upwards let a slice taken from a wrong offset show up in the comparison.
  const recording = Buffer.from(Array.from({ length: 1_000 }, (_, place) => place % 256));
  const asked: unknown[] = [];
  const mounts = new FrameMountRegistry({ look });
  const card = mounts.mount({ kind: 'card', html: '<p>a</p>' });
  const serve = handleFrameProtocol({
    mounts,
    shell: homeThat((...ask) => {
      asked.push(ask);
      // For a recording the second argument is the offset. A picture is asked for by name alone,
      // so its offset falls back to 0. Each answer holds at most 400 of the 1000 bytes.
      const offset = Number(ask[1][1] ?? 0);
      const data = recording.subarray(offset, offset + 400).toString('base64');
      return { contentType: 'image/png', data, size: recording.length };
    }),
    lib: {
      dir: join(folder, 'lib'),
      pins: { 'boot.mjs': scriptHash('boot()'), 'changed.mjs': scriptHash('boot()') },
    },
    fontsDir: folder,
  });
  const load = async (address: string, range?: string) =>
    serve({ address, method: 'GET', headers: range === undefined ? {} : { range } });
  // A body may be text or bytes; a Buffer on both sides makes them comparable.
  const bytes = (answer: AddressAnswer | null) => answer && Buffer.from(answer.body);

  assert.equal(String((await load('app-frame://lib/boot.mjs'))?.body), 'boot()');
  assert.equal(String((await load('app-frame://fonts/spacegrotesk-latin.woff2'))?.body), 'font');
  const document = await load(card.url);
  // This card has no scripts, so its policy equals that of a template.
  assert.equal(document?.headers['content-security-policy'], FRAME_CSP);
  // The encoded slashes stay encoded in the path and fail the name patterns, '__proto__' is no pin
  // of its own, and a card's id under the template prefix is of the wrong kind.
  for (const address of [
    'app-frame://lib/changed.mjs',
    'app-frame://lib/unpinned.mjs',
    'app-frame://lib/__proto__',
    'app-frame://fonts/..%2flib%2fboot.mjs',
    'app-frame://card-other/',
    `${card.url}more`,
    `app-frame://template-${card.mountId}/`,
    'app-frame://images/..%2f..%2fsecret.png',
    'app-frame://nowhere/',
  ]) {
    assert.equal(await load(address), null, address);
  }
  // This must stand before the picture below, which is the first address that reaches the home.
  assert.deepEqual(asked, [], 'a name that no card file has is never asked for');

  assert.deepEqual(bytes(await load(`app-frame://images/${PNG}`)), recording.subarray(0, 400));
  // Each row holds the range asked for, the status, the content-range and the bytes. Without a
  // range the whole comes back, joined from several pieces, while an open range gets just the
  // first piece, 0 to 399. The end of a range is inclusive, so 400-409 is ten bytes. '-10' means
  // the last ten, from 990; an end of 5000 is cut to 999; a start of 1000 lies past the last byte
  // and gives 416.
  const ranges: readonly (readonly [string | undefined, number, string | undefined, Buffer])[] = [
    [undefined, 200, undefined, recording],
    ['bytes=0-', 206, 'bytes 0-399/1000', recording.subarray(0, 400)],
    ['bytes=400-409', 206, 'bytes 400-409/1000', recording.subarray(400, 410)],
    ['bytes=-10', 206, 'bytes 990-999/1000', recording.subarray(990)],
    ['bytes=990-5000', 206, 'bytes 990-999/1000', recording.subarray(990)],
    ['bytes=1000-', 416, 'bytes */1000', Buffer.alloc(0)],
  ];
  for (const [range, status, covered, expected] of ranges) {
    const answer = await load(`app-frame://media/${MP4}`, range);
    // An answer without a status counts as 200.
    assert.deepEqual([answer?.status ?? 200, answer?.headers['content-range']], [status, covered], range);
    assert.deepEqual(bytes(answer), expected, range);
  }
});
