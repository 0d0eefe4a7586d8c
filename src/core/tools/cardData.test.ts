/*
 * Tests the data of map parts in both places where it can lie. The first test puts data inside the
 * part, plain or packed, and reads the refusal that comes back as words. The second lets the part
 * name a file in a temporary working copy, and checks which files are refused and what is kept of
 * the one that passes. Both build on the real map part from the resources, so a change to that
 * file can fail them.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { deflateSync } from 'node:zlib';
import { fillMapPart } from '../../shared/cardMarkup/mapPart.ts';
import { parseHtml } from '../../shared/common/html.ts';
import { mapPartProblem } from './cardData.ts';
import { lintSteerwrightCard } from './cardLint.ts';
import { verifyCardImages } from './cardPictures.ts';

const PART = readFileSync(
  join(import.meta.dirname, '../../../resources/runbooks/architecture/advanced-architecture/map.html'),
  'utf8',
);
/**
 * Boxes named from b0 upwards, so boxes(2) has b0 and b1 but no b9.
 */
const boxes = (count: number) => Array.from({ length: count }, (_, place) => ({ name: `b${place}` }));
/**
 * The data of a map with the single place "src"; rest adds keys beside "maps".
 */
const at = (place: object, rest = {}) => JSON.stringify({ maps: { src: place }, ...rest });
const machine = { name: 'Order', states: [{ name: 'open', opens: 'src#Order' }], moves: [] };
/**
 * Passes in both tests. Its link starts at "web", which is no box but stands under outside, and
 * its state opens "src#Order", the very machine that holds it.
 */
const GOOD = at(
  { boxes: boxes(2), outside: [{ name: 'web' }], links: [{ from: 'web', to: 'b1' }], machines: [machine] },
  { compare: [{ label: 'This change', names: ['main', 'now'], was: { src: null, old: {} } }] },
);
/**
 * The form that a block marked data-packed must have: zlib first, then base64.
 */
const packed = (text: string) => deflateSync(text).toString('base64');

// Each body goes with the refusal it must meet, or with undefined where it must pass. A body
// without a map passes too, while the part as it ships is refused, since its own data names no
// place yet.
test("a map's data is refused in words that say what is wrong and where", () => {
  const links = (end: string) => ({ boxes: boxes(1), links: [{ from: 'b0', to: end }] });
  const cases: readonly (readonly [body: string, refusal: RegExp | undefined])[] = [
    [fillMapPart(PART, GOOD, false), undefined],
    [fillMapPart(PART, packed(GOOD), true), undefined],
    ['<p>No map.</p>', undefined],
    [PART, /"maps" name no place/],
    [fillMapPart(PART, '{"maps":', false), /no JSON/],
    [fillMapPart(PART, '{"map":{}}', false), /"maps"|"map"/],
    [
      fillMapPart(PART, at({ boxes: [{ name: 'a', colour: 'red' }] }), false),
      /\["src"\]\["boxes"\]\[0\].*colour/,
    ],
    [fillMapPart(PART, at(links('b9')), false), /place "src" has a link with "b9", which is no box there/],
    [fillMapPart(PART, at({ boxes: [...boxes(1), ...boxes(1)] }), false), /two boxes named "b0"/],
    [
      fillMapPart(PART, at({ machines: [{ ...machine, in: 'b0' }] }), false),
      /"Order" in "b0", which is no box/,
    ],
    [
      fillMapPart(PART, at({ machines: [{ ...machine, states: [{ name: 'a', opens: 'src#No' }] }] }), false),
      /opens "src#No", which is no machine/,
    ],
    [
      fillMapPart(
        PART,
        at({}, { compare: [{ label: 'x', names: ['a', 'b'], was: { src: links('c') } }] }),
        false,
      ),
      /place "src" of "x" has a link with "c"/,
    ],
    [fillMapPart(PART, at({ boxes: boxes(501) }), false), /501 boxes .* at most 500/],
    [fillMapPart(PART, at({ label: 'a'.repeat(2_000_000) }), false), /larger than 2,000,000/],
    [fillMapPart(PART, packed(' '.repeat(50_000_000)), true), /larger than 2,000,000/],
    [fillMapPart(PART, 'eJw!', true), /data-packed/],
    [fillMapPart(PART, GOOD, false).replace('class="map-bar"', ''), /to the letter/],
    ['<script data-amx-part="map"></script>', /to the letter/],
  ];
  for (const [body, refusal] of cases) {
    // A problem that is missing is matched as an empty text, so a case that should be refused
    // can't pass unnoticed.
    const problem = mapPartProblem(parseHtml(body));
    if (refusal) assert.match(problem ?? '', refusal);
    else assert.equal(problem, undefined);
  }
});

test('a data file is kept as a copy, and a path that leads out of the working copy keeps nothing', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'card-data-'));
  t.after(() => rmSync(home, { recursive: true }));
  const [cwd, picturesDir] = [join(home, 'copy'), join(home, 'kept')];
  mkdirSync(cwd);
  // The huge file is a single character over the 2,000,000 that the refusal names.
  const files = { 'map.json': GOOD, 'broken.json': '{"maps":{}}', 'huge.json': ' '.repeat(2_000_001) };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(cwd, name), text);
  writeFileSync(join(home, 'secret.json'), GOOD);
  // The link's own path lies within the working copy and only its target is outside, so comparing
  // paths as written would let it through.
  symlinkSync(join(home, 'secret.json'), join(cwd, 'link.json'));
  const place = { taskId: 't1', workingCopy: () => cwd, picturesDir };
  const named = (src: string) => PART.replace('data-map>', `data-map src="${src}">`);
  for (const [src, refusal] of [
    ['link.json', /stay inside/],
    ['../secret.json', /stay inside/],
    ['../gone.json', /not found|stay inside/],
    [join(home, 'secret.json'), /must be relative/],
    ['file:///etc/passwd', /must be relative/],
    ['', /names no file/],
    ['.', /stay inside|not found/],
    ['broken.json', /broken.json can't be shown: its "maps" name no place/],
    ['huge.json', /larger than 2,000,000/],
  ] as const) {
    await assert.rejects(verifyCardImages(named(src), place), refusal, src);
  }
  // The filter takes 'kept' out of the expected names: after refusals alone, the folder for copies
  // must not even exist.
  assert.deepEqual(
    readdirSync(home).sort(),
    ['copy', 'kept', 'secret.json'].filter((name) => name !== 'kept'),
  );

  const { body } = await verifyCardImages(named('map.json'), place);
  const [kept = ''] = readdirSync(picturesDir);
  assert.match(kept, /^t1-[0-9a-f]{32}\.json$/);
  assert.ok(body.includes(`data-map src="app-frame://data/${kept}">`));
  assert.equal(readFileSync(join(picturesDir, kept), 'utf8'), GOOD);
  // With the working copy gone, the body can pass only by the copy that its src now names, and it
  // must come back unchanged.
  rmSync(cwd, { recursive: true });
  assert.equal((await verifyCardImages(body, place)).body, body, 'a revision names the copy again');
  const card = { title: 'T', body: named('map.json'), actions: [] };
  // The steerwright's lint must refuse a map that names a file. Any words will do, but none at all
  // is read as an empty text and fails.
  assert.match(lintSteerwrightCard(card) ?? '', /./);
});
