import { parkMiller } from '../stage/parkMiller.ts';
import type { BarContext, ComposedNote, Phrase } from './barContext.ts';
import { pitchClass, pitchesBetween } from './pitch.ts';
import { type Chord, type CrewLevel, layersOf, PAD, type Style } from './style.ts';
import { writePart } from './writeParts.ts';

const TRIAD = [0, 2, 4];
const PAD_VELOCITY = 0.7;
/** How far a note of the pad may stray from its anchor. */
const PAD_REACH = 9;
/** How much it minds that, beside moving at all. */
const ANCHOR_PULL = 0.7;

export interface ComposedBar {
  readonly context: BarContext;
  /** By voice, the pad among them. Silent layers have none. */
  readonly notes: Readonly<Record<string, readonly ComposedNote[]>>;
}

/** Makes up a style's music, bar by bar. The same whole number makes up the same music. */
export class Composer {
  readonly #style: Style;
  readonly #random: () => number;
  readonly #memo = new Map<string, Phrase>();
  #index = 0;
  #level: CrewLevel | undefined;
  #coming: readonly Chord[] = [];
  #chord: Chord | undefined;
  #barInChord = 0;
  #voicing: readonly number[] = [];
  #isHomeward = false;
  #resolves: Chord | undefined;

  constructor(style: Style, seed: number) {
    this.#style = style;
    this.#random = parkMiller(1 + (Math.abs(seed * 48271) % 2147483645));
    this.#random();
  }

  /** A change was merged: the harmony leads home, as soon as it may. */
  bringHome(): void {
    this.#isHomeward = true;
  }

  bar(level: CrewLevel): ComposedBar {
    const { beats, grid, scale, tonic, pent, voices } = this.#style;
    const newChord = this.#nextChord();
    const chord = newChord ?? this.#chord ?? this.#home();
    const alterations = scale.map((_, degree) => chord.moved?.[degree] ?? 0);
    const classOf = (degree: number) => {
      const place = degree % scale.length;
      return pitchClass(tonic + (scale[place] ?? 0) + (alterations[place] ?? 0));
    };
    const tones = (chord.stack ?? TRIAD).map((above) => classOf(chord.root + above));
    const was = this.#level ?? level;
    const context: BarContext = {
      index: this.#index,
      level,
      was,
      layers: this.#layers(level, was),
      chord,
      tones,
      rootPc: classOf(chord.root),
      alterations,
      moved: alterations.flatMap((semitones, degree) => (semitones === 0 ? [] : [classOf(degree)])),
      newChord: newChord !== undefined,
      resolved: newChord !== undefined && newChord === this.#resolves,
      barInChord: this.#barInChord,
      chordBars: chord.bars,
      beats,
      grid,
      steps: beats * grid,
      pent: pent.map((degree) => pitchClass(tonic + (scale[degree] ?? 0))),
      voicing: this.#voicing,
      memo: this.#memo,
    };
    const notes: Record<string, readonly ComposedNote[]> = { [PAD]: this.#pad(context) };
    for (const [name, voice] of Object.entries(voices)) {
      if ((context.layers[name] ?? 0) > 0) notes[name] = writePart(voice, name, context, this.#random);
    }
    this.#index += 1;
    this.#barInChord += 1;
    this.#level = level;
    return { context, notes };
  }

  /** The chord that begins in this bar, if one does. */
  #nextChord(): Chord | undefined {
    if (this.#isHomeward && this.#chord) {
      this.#isHomeward = false;
      this.#resolves = this.#home();
      this.#coming = [this.#style.cadence, this.#resolves];
    } else if (this.#chord && this.#barInChord < this.#chord.bars) {
      return undefined;
    }
    if (this.#coming.length === 0) {
      const { chords } = this.#style;
      // A piece begins with its first progression, and keeps coming back to it.
      const place =
        this.#index === 0 || this.#random() < 0.4 ? 0 : Math.floor(this.#random() * chords.length);
      this.#coming = chords[place] ?? [];
    }
    const [next = this.#home(), ...coming] = this.#coming;
    this.#coming = coming;
    this.#chord = next;
    this.#barInChord = 0;
    return next;
  }

  #home(): Chord {
    return { root: 0, bars: 2 };
  }

  /** A layer comes in, and takes its leave, with a bar at half its loudness. */
  #layers(level: CrewLevel, was: CrewLevel): Readonly<Record<string, number>> {
    const { levels } = this.#style;
    const at = (one: CrewLevel, layer: string) => Math.max(0, levels[one].layers[layer] ?? 0);
    return Object.fromEntries(
      layersOf(this.#style).map((layer) => [layer, (at(level, layer) + at(was, layer)) / 2]),
    );
  }

  /** One note for each anchor, each as near as may be to where it stood. */
  #pad({ tones, steps, voicing }: BarContext): readonly ComposedNote[] {
    const { anchors } = this.#style.pad;
    const taken: number[] = [];
    for (const [place, anchor] of anchors.entries()) {
      const before = voicing[place] ?? anchor;
      const cost = (midi: number) =>
        Math.abs(midi - before) +
        ANCHOR_PULL * Math.abs(midi - anchor) +
        // Every tone is heard before one is heard twice.
        (taken.some((other) => pitchClass(other) === pitchClass(midi)) ? 3 : 0);
      const free = pitchesBetween(tones, anchor - PAD_REACH, anchor + PAD_REACH).filter(
        (midi) => !taken.includes(midi),
      );
      taken.push(free.toSorted((one, other) => cost(one) - cost(other))[0] ?? Math.round(anchor));
    }
    this.#voicing = taken;
    return taken.map((midi, place) => ({
      midi,
      at: 0,
      steps,
      velocity: PAD_VELOCITY,
      pan: taken.length < 2 ? 0 : (place / (taken.length - 1) - 0.5) * (place % 2 === 0 ? 1 : -1),
    }));
  }
}
