/*
 * Turns one voice's part into the notes of one bar, timed in steps from the bar's start. writePart
 * sends the part to the writer for its kind, drops what starts too late, then varies loudness and
 * stereo place. Of the four writers, the melody's alone keeps something between bars: it reads its
 * phrase from bar.memo under the voice's name and stores it again with the last pitch. Bars
 * therefore need to be written in order, and two melodies with one name would share a phrase.
 * Chance comes from the random that is passed in.
 */
import type { BarContext, ComposedNote, Phrase } from './barContext.ts';
import type { Part, PartOf } from './part.ts';
import { pitchClass, pitchesBetween } from './pitch.ts';
import type { Voice } from './style.ts';

type Draft = Omit<ComposedNote, 'pan'>;
type Random = () => number;

/** Nobody plays two notes of a strum at the very same moment. */
const STRUM_STEPS = 0.045;
/**
 * The largest share of its loudness that a note can lose: 0.7 ends between 0.588 and 0.7.
 */
const HUMAN_VELOCITY = 0.16;
/** How often a phrase comes back before another one takes its place. */
const PHRASE_TURNS = 3;
/**
 * How far a figure looks for chord tones on either side of its root. A tone number beyond that
 * finds no pitch, and its note is left out.
 */
const REACH = 40;

/** The notes of a voice in one bar. What doesn't fit into the bar is left out. */
export function writePart(
  { part, pan = 0 }: Pick<Voice, 'part' | 'pan'>,
  name: string,
  bar: BarContext,
  random: Random,
): readonly ComposedNote[] {
  // Late notes go first, so they draw no random numbers. Each note that stays draws two, and its
  // pan lands within 0.1 of the voice's own.
  return draftPart(part, name, bar, random)
    .filter(({ at }) => at < bar.steps)
    .map((note) => ({
      ...note,
      velocity: Math.min(1, note.velocity * (1 - HUMAN_VELOCITY * random())),
      pan: Math.max(-1, Math.min(1, pan + (random() - 0.5) * 0.2)),
    }));
}

function draftPart(part: Part, name: string, bar: BarContext, random: Random): readonly Draft[] {
  switch (part.kind) {
    case 'figure':
      return writeFigure(part, bar, random);
    case 'melody':
      return writeMelody(part, name, bar, random);
    case 'pings':
      return writePings(part, bar, random);
    case 'beat':
      return writeBeat(part, random);
  }
}

function writeFigure(
  { low, notes, chance = 1 }: PartOf<'figure'>,
  { tones, rootPc, steps: length }: BarContext,
  random: Random,
): readonly Draft[] {
  // The first root at or above low: with low 40 and rootPc 0 the distance wraps to 8, which gives
  // 48.
  const root = low + pitchClass(rootPc - low);
  const above = pitchesBetween(tones, root, root + REACH);
  // Turned round so that tone -1 is the nearest chord tone under the root, and -2 the one below
  // that.
  const below = pitchesBetween(tones, root - REACH, root - 1).toReversed();
  const struck = new Map<number, number>();
  return notes.flatMap(({ at, tone, velocity = 0.7, steps = length - at }, index): readonly Draft[] => {
    const midi = tone < 0 ? below[-tone - 1] : above[tone];
    // The first note is exempt from chance, so a figure keeps its start.
    if (midi === undefined || (index > 0 && random() >= chance)) return [];
    // Counts the notes that sounded at this step, so a skipped one leaves no gap in the strum. The
    // third at step 4 starts at 4.09.
    const before = struck.get(at) ?? 0;
    struck.set(at, before + 1);
    return [{ midi, at: at + before * STRUM_STEPS, steps, velocity }];
  });
}

/** A phrase is thought up once, and comes back over other chords. On the beat it leans on the chord's own tones. */
function writeMelody(
  part: PartOf<'melody'>,
  name: string,
  bar: BarContext,
  random: Random,
): readonly Draft[] {
  const { index, tones, grid, steps, memo, resolved, rootPc, was, level } = bar;
  const known = memo.get(name);
  // A phrase of 4 bars begun at bar 8 is replaced at bar 20, or sooner when the level rises. The
  // new one goes on from the old one's last pitch.
  const isOver = !known || index - known.began >= part.phrase * PHRASE_TURNS || level > was;
  const phrase = isOver ? thinkUp(part, index, known?.last, random) : known;
  const ladder = pitchesBetween(tuneful(bar), part.low, part.high);
  const anchors = pitchesBetween(resolved ? [rootPc] : tones, part.low, part.high);
  let { last } = phrase;
  const moves = phrase.bars[(index - phrase.began) % part.phrase] ?? [];
  const drafts = moves.flatMap(({ at, move }, place): readonly Draft[] => {
    // The last pitch may be missing from this bar's ladder after a change of chord, so the move
    // starts from the nearest one there. An empty ladder gives no notes.
    const from = ladder.indexOf(nearest(ladder, last) ?? last);
    const reached = ladder[reflect(from + move, ladder.length)];
    if (reached === undefined) return [];
    const leans = at % grid === 0 || (resolved && place === moves.length - 1);
    last = (leans && nearest(anchors, reached)) || reached;
    const next = moves[place + 1]?.at ?? steps;
    return [{ midi: last, at, steps: Math.max(0.5, next - at), velocity: at % grid === 0 ? 0.78 : 0.6 }];
  });
  // The moves stay and the pitch goes on, so the same phrase can return at another height.
  memo.set(name, { ...phrase, last });
  return drafts;
}

function thinkUp(
  { phrase, steps, chance, low, high }: PartOf<'melody'>,
  began: number,
  last: number | undefined,
  random: Random,
): Phrase {
  // Rising and without duplicates: the note lengths are taken from the gap to the next place, and
  // place 0 has to be the earliest.
  const places = [...new Set(steps)].sort((one, other) => one - other);
  const bars = Array.from({ length: phrase }, (_, bar) => {
    // A phrase breathes at its end.
    const share = phrase > 1 && bar === phrase - 1 ? chance * 0.45 : chance;
    // The earliest place is likelier than the rest. With chance 0.5, the last of several bars has
    // a share of 0.225, and 0.2925 at its first place.
    const chosen = places.filter((_, place) => random() < (place === 0 ? Math.min(1, share * 1.3) : share));
    return chosen.map((at) => ({ at, move: moveOf(random()) }));
  });
  return { bars, began, last: last ?? Math.round(low + (high - low) * (0.4 + 0.3 * random())) };
}

/** Mostly to a neighbour, now and then a leap. */
function moveOf(chance: number): number {
  // Repeats are weights: seven of the twelve entries move by one. A chance of 0.5 picks entry 6, a
  // move of 2.
  const moves = [-1, 1, -1, 1, 0, -2, 2, -1, 1, 3, -3, 1];
  return moves[Math.floor(chance * moves.length)] ?? 0;
}

function writePings(
  { low, high, chance }: PartOf<'pings'>,
  bar: BarContext,
  random: Random,
): readonly Draft[] {
  const { beats, grid, tones, resolved, rootPc } = bar;
  const places = pitchesBetween(tuneful(bar), low, high);
  const calm = pitchesBetween(tones, low, high);
  const drafts = Array.from({ length: beats }, (_, beat): readonly Draft[] => {
    if (random() >= chance) return [];
    const from = random() < 0.6 && calm.length > 0 ? calm : places;
    const midi = from[Math.floor(random() * from.length)];
    // Stays within its own beat: with a grid of 4, beat 2 gives step 8, 9, 10 or 11.
    const at = beat * grid + Math.floor(random() * grid);
    return midi === undefined ? [] : [{ midi, at, steps: grid * 2, velocity: 0.45 + 0.4 * random() }];
  }).flat();
  // What comes home is greeted by its chord, from below.
  const greeting = resolved ? pitchesBetween([rootPc, ...tones], low, high).slice(0, 4) : [];
  return [
    ...drafts,
    ...greeting.map((midi, place) => ({ midi, at: place * 0.5, steps: grid * 3, velocity: 0.6 })),
  ];
}

function writeBeat({ hits, chance = 1 }: PartOf<'beat'>, random: Random): readonly Draft[] {
  return hits.flatMap(({ at, which = 0, velocity = 0.7 }, index) =>
    index > 0 && random() >= chance ? [] : [{ midi: 60 + which, at, steps: 1, velocity }],
  );
}

/** The pentatonic, without what rubs against a tone that the chord moved. */
function tuneful({ pent, moved }: BarContext): readonly number[] {
  // 1 and 11 are a semitone up and down around the octave: a moved 5 takes out 4 and 6.
  return pent.filter((one) => !moved.some((other) => [1, 11].includes(pitchClass(one - other))));
}

function nearest(pitches: readonly number[], to: number): number | undefined {
  // On a tie the earlier pitch wins: from 60 and 64, 62 gets 60.
  return pitches.reduce<number | undefined>(
    (best, pitch) => (best !== undefined && Math.abs(best - to) <= Math.abs(pitch - to) ? best : pitch),
    undefined,
  );
}

/** Turns back at either end. */
function reflect(place: number, count: number): number {
  // With 5 places, -2 and 6 both become 2. The clamp catches leaps longer than the ladder.
  const last = count - 1;
  const turned = place < 0 ? -place : place > last ? 2 * last - place : place;
  return Math.max(0, Math.min(last, turned));
}
