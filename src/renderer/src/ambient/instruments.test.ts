import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { type Played, playFm, playGlass, playMallet, playTick, playWood } from './instruments.ts';
import { createNoteStage } from './noteStage.ts';
import { playNote } from './playNote.ts';

/** A browser's audio graph as far as notes use it: it refuses what the browser refuses, and keeps what it was told. */
class Param {
  readonly told: (readonly [what: string, value: number, at: number])[] = [];
  setValueAtTime = (value: number, at: number) => void this.told.push(['set', value, at]);
  linearRampToValueAtTime = (value: number, at: number) => void this.told.push(['linear', value, at]);
  setTargetAtTime = (value: number, at: number) => void this.told.push(['target', value, at]);
  /**
   * Throws at 0 as the browser does, so an envelope that should fade to nothing fails here too.
   */
  exponentialRampToValueAtTime(value: number, at: number) {
    if (value === 0)
      throw new RangeError(
        'The float target value provided (0) should not be in the range (-1.4e-45, 1.4e-45).',
      );
    this.told.push(['exponential', value, at]);
  }
}

/**
 * Hides the global Node within this module. It extends EventTarget so that a test can send the
 * ended event that a real source would.
 */
class Node extends EventTarget {
  static made: Node[] = [];
  readonly frequency = new Param();
  readonly gain = new Param();
  readonly options: Readonly<Record<string, unknown>>;
  /**
   * Start and stop both write here, so a source that was started and then stopped has its
   * beginning at 0 and its end at 1.
   */
  readonly heardFrom: number[] = [];
  /**
   * Counts outgoing connections; a node with none has been let go of.
   */
  connections = 0;
  constructor(_context: unknown, options: Readonly<Record<string, unknown>> = {}) {
    super();
    this.options = options;
    Node.made.push(this);
  }
  connect<To>(to: To): To {
    this.connections += 1;
    // Handing back the target lets calls be chained, as in the browser.
    return to;
  }
  disconnect() {
    this.connections = 0;
  }
  start = (at: number) => void this.heardFrom.push(at);
  stop = (at: number) => void this.heardFrom.push(at);
}

/**
 * A class of its own, so that sources can be told from the other nodes.
 */
class Source extends Node {}
Object.assign(globalThis, {
  OscillatorNode: Source,
  GainNode: class extends Node {},
  StereoPannerNode: class extends Node {},
  BiquadFilterNode: class extends Node {},
});

/**
 * Empty objects are enough: the fake nodes ignore their context and never look into what they
 * connect to.
 */
const context = {} as BaseAudioContext;
const out = {} as AudioNode;
const note: Played = { midi: 69, velocity: 0.5, pan: 0 };
const sources = () => Node.made.filter((node) => node instanceof Source);
const ends = () => sources().map(({ heardFrom }) => heardFrom[1]);
/**
 * Sums of fractions are rarely exact, hence the tolerance. A missing value becomes NaN, which is
 * near nothing, and fails.
 */
const near = (one: number | undefined, other: number) =>
  assert.ok(Math.abs((one ?? Number.NaN) - other) < 1e-9, `${one}`);

beforeEach(() => {
  Node.made = [];
});

test('a silent note, and one that is too high to be heard, leave nothing behind', () => {
  const stage = createNoteStage(context);
  // With 69 at 440 Hz, number 140 is about 26.6 kHz, well above TOP_HZ.
  for (const silent of [
    { ...note, velocity: 0 },
    { ...note, midi: 140 },
  ]) {
    playGlass(stage, silent, 1, 2, out);
    playNote(stage, { instrument: 'fm', preset: 'harp' }, silent, 1, 2, out);
    playNote(
      stage,
      { instrument: 'mallet', preset: 'bell' },
      { ...silent, midi: silent.midi + 12 },
      1,
      2,
      out,
    );
  }
  assert.equal(Node.made.length, 0);
});

test('a modulation that fades to nothing is no fault', () => {
  // With idxEnd at 0 the modulation would ramp to 0, which the fake refuses; the instrument has to
  // raise it. The two sources are modulator and carrier.
  const fading = { ratio: 2, idx: 1, idxEnd: 0, idxT: 0.2, amp: 0.3, sus: 0.5, susTau: 1, rel: 0.2, tail: 1 };
  playFm(createNoteStage(context), note, 0, 1, out, fading);
  assert.equal(sources().length, 2);
});

test('a note is let go of when its longest source has ended, and all of them when the music ends', () => {
  const stage = createNoteStage(context);
  const open = () => Node.made.filter(({ connections }) => connections > 0).length;
  playMallet(stage, note, 0, 1, out, {
    partials: [
      [1, 1, 1],
      [2, 0.5, 0.5],
    ],
  });
  // Partials are built in reverse, so 880 Hz is made before 440 Hz. The end of the first alone
  // must not cut off the other.
  const [second, first] = sources();
  assert.deepEqual([second?.options.frequency, first?.options.frequency], [880, 440]);
  second?.dispatchEvent(new Event('ended'));
  assert.ok(open() > 0);
  first?.dispatchEvent(new Event('ended'));
  assert.equal(open(), 0);
  playGlass(stage, note, 0, 1, out);
  stage.end();
  assert.equal(open(), 0);
});

test('short notes ring long enough to be heard', () => {
  playMallet(createNoteStage(context), note, 2, 0.01, out, { ring: 0.02, partials: [[1, 1, 0.1]] });
  // The ring of 0.02 is raised to 0.12 and the source stops 0.05 later, at 2.17, though the note
  // lasts only 0.01.
  near(ends()[0], 2 + 0.12 + 0.05);
  const decay = Node.made.flatMap(({ gain }) => gain.told).find(([what]) => what === 'exponential');
  // A share of 0.1 would give a decay of 0.012, which is raised to 0.05.
  near(decay?.[2], 2.05);
});

test('a drum plays the blow that the note names, and a tick is there without a preset', () => {
  const stage = createNoteStage(context);
  const sets = [100, 200, 300].map((frequency) => [[frequency, 0.5, 0.1]] as const);
  // With three sets, 60 picks the first, 61 the second, 62 the third, and 63 the first again.
  for (const midi of [60, 61, 62, 63]) playWood(stage, { ...note, midi }, 0, out, { sets });
  const pitches = sources().map(({ frequency }) => frequency.told[0]?.[1]);
  assert.deepEqual(pitches, [100, 200, 300, 100]);

  Node.made = [];
  playTick(stage, note, 1, out);
  // Gains and the panner have neither type nor frequency, so they come out as empty lists and are
  // dropped.
  const told = Node.made
    .map(({ options }) => [options.type, options.frequency].filter(Boolean))
    .filter(({ length }) => length);
  assert.deepEqual(told, [
    ['square', 5200],
    ['square', 7400],
    ['highpass', 6000],
  ]);
  // The decay of 0.03 and 0.005 more, after a start at 1.
  near(ends()[0], 1.035);
});
