/*
 * Plays shipped and own styles through Composer and checks the bars that come out, then checks
 * which own styles are accepted. Each composer gets a fixed seed, so a failing bar comes back on
 * the next run. It carries its chord and voicing from bar to bar, so the order of the bar() calls
 * is part of a case. OWN and BELLS are small valid pieces that the cases spread, then extend or
 * spoil.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fieldNames } from '../common/fieldNames.ts';
import { Composer } from './composer.ts';
import { type OwnStyle, ownNeedsBalance, ownStyleFaults, styleFromOwn, styleOf } from './ownStyle.ts';
import { pitchClass } from './pitch.ts';
import { CREW_LEVELS, layersOf, loudestLevel, PAD, type Style, type Voice } from './style.ts';
import { STYLES } from './styles.ts';

const OWN: OwnStyle = { name: 'Attic', from: 'cold-sleep' };
const BELLS: Voice = {
  sound: { instrument: 'mallet', preset: 'bell' },
  part: { kind: 'figure', low: 60, notes: [{ at: 0, tone: 0 }] },
};

function layersAt(idle: number, working: number, busy: number): Pick<Style, 'levels'> {
  return { levels: [{ layers: { one: idle } }, { layers: { one: working } }, { layers: { one: busy } }] };
}

test('each bar of a pad has one whole note for each of its anchors, however busy the crew is', () => {
  for (const anchors of [[57], [52, 60], [50, 57, 64], [48, 55, 62, 69]]) {
    const composer = new Composer(styleFromOwn({ ...OWN, pad: { preset: 'warm-pad', anchors } }), 3);
    for (const level of [0, 1, 2, 2, 1, 0] as const) {
      const notes = composer.bar(level).notes[PAD]?.map(({ midi }) => midi) ?? [];
      // A set drops repeats, so this fails when two anchors share a pitch as well as when a note
      // is missing.
      assert.equal(new Set(notes).size, anchors.length);
      assert.ok(notes.every(Number.isInteger), notes.join());
    }
  }
});

test('every style keeps to its bars, and each of its layers is heard at some level and was measured', () => {
  for (const id of fieldNames(STYLES)) {
    const style = STYLES[id];
    const composer = new Composer(style, 11);
    for (let bar = 0; bar < 90; bar++) {
      // Thirty bars at each level: bars 0 to 29 take the first entry of CREW_LEVELS, 30 to 59 the
      // second, 60 to 89 the third.
      const { context, notes } = composer.bar(CREW_LEVELS[Math.floor(bar / 30)] ?? 0);
      for (const { midi, at, velocity, pan } of Object.values(notes).flat()) {
        const fits = at >= 0 && at < context.steps && velocity > 0 && velocity <= 1 && Math.abs(pan) <= 1;
        assert.ok(fits && midi >= 24 && midi <= 108, `${id}: ${midi} at ${at}`);
      }
    }
    for (const layer of layersOf(style)) {
      assert.notEqual(loudestLevel(style, layer), null, `${id} ${layer}`);
      // A layer without a reading counts as 0 and fails, since a reading must lie below 0 dB.
      assert.ok((style.loudness[layer] ?? 0) < 0, `${id} ${layer}: run scripts/balanceMusic.ts`);
    }
  }
});

test('a merge leads the harmony home', () => {
  const composer = new Composer(STYLES['fair-winds'], 5);
  // bringHome() takes effect only once a chord has begun, so some bars are played first.
  for (let bar = 0; bar < 3; bar++) composer.bar(2);
  composer.bringHome();
  // The cadence cuts in at the very next bar and lasts one bar. The home chord lasts two, so the
  // third bar still sounds it, but a bar is resolved only where that chord begins.
  const [away, home, after] = [composer.bar(2), composer.bar(2), composer.bar(2)].map(
    ({ context }) => context,
  );
  assert.deepEqual([away?.chord.root, away?.resolved], [4, false]);
  assert.deepEqual([home?.rootPc, home?.resolved], [pitchClass(STYLES['fair-winds'].tonic), true]);
  assert.equal(after?.resolved, false);
});

test('a layer is measured where it is loudest, the busier crew first', () => {
  const cases = [
    [layersAt(0, 0.5, 0.5), 2],
    [layersAt(0.7, 0.5, 0.5), 0],
    [layersAt(0, 0.6, 0.5), 1],
    [layersAt(0, -1, 0), null],
  ] as const;
  // In the first case levels 1 and 2 tie at 0.5 and the busier wins; in the last nothing is above
  // 0, so there is no level to name.
  for (const [style, level] of cases) assert.equal(loudestLevel(style, 'one'), level);
});

test('a style of the person keeps what it starts from, until it says otherwise', () => {
  const wind = STYLES['cold-sleep'].wind;
  assert.equal(styleFromOwn(OWN).wind, wind);
  // Zero is a choice of its own: only an absent wind falls back to the starting style's.
  assert.equal(styleFromOwn({ ...OWN, wind: 0 }).wind, 0);
  const more = { ...OWN, voices: { bells: BELLS } };
  assert.deepEqual([ownNeedsBalance(OWN), ownNeedsBalance(more)], [false, true]);
  const made = styleFromOwn({ ...more, levels: { left: [0, 0, 0] } });
  assert.deepEqual([loudestLevel(made, 'left'), 'bells' in made.loudness], [null, false]);
});

test('a style that could hang the window or say nothing is refused, and never played', () => {
  const { part } = BELLS;
  // The steps run from 0 to 7 and fit the bar, so the case with all 40 notes fails on its rate,
  // not on a step past the end.
  const notes = Array.from({ length: 40 }, (_, index) => ({ at: index % 8, tone: 1 }));
  const cases: readonly (readonly [unknown, RegExp])[] = [
    [{ ...OWN, bpm: 0 }, /^bpm: /],
    [{ ...OWN, bpm: Number.NaN }, /^bpm: /],
    [{ ...OWN, from: 'polka' }, /^from: /],
    [
      { ...OWN, voices: { bells: { ...BELLS, part: { ...part, notes: Array(5000).fill(notes[0]) } } } },
      /notes: /,
    ],
    [
      { ...OWN, voices: { bells: { ...BELLS, part: { ...part, notes: [{ at: 8, tone: 0 }] } } } },
      /has 8 steps/,
    ],
    [
      { ...OWN, bpm: 140, voices: { one: { ...BELLS, part: { ...part, notes } } } },
      /notes a second; 20 is the most/,
    ],
    [
      { ...OWN, voices: { bells: { ...BELLS, sound: { instrument: 'mallet', preset: 'gong' } } } },
      /preset: /,
    ],
    [
      { ...OWN, levels: { drums: [1, 1, 1] } },
      /^levels\.drums: There is no such voice\. There are: pad, left/,
    ],
    [undefined, /Invalid/],
  ];
  for (const [style, words] of cases) {
    const [fault] = ownStyleFaults(style);
    assert.match(fault ?? '', words);
    // The id comes last so that styleOf finds the record under it. An accepted own style would be
    // named by its JSON, so the plain name shows that the usual style took over.
    const saved = { name: 'Attic', ...Object(style), id: 'mine' };
    if (style) assert.equal(styleOf('mine', [saved]).name, 'cold-sleep');
  }
  assert.deepEqual(ownStyleFaults({ ...OWN, id: 'mine', voices: { bells: BELLS } }), []);
  assert.equal(styleOf('mine', [{ ...OWN, id: 'mine', bpm: 70 }]).style.bpm, 70);
  assert.equal(styleOf('of-another-build').name, 'cold-sleep');
});
