/*
 * Builds a small audio graph for each note and schedules it ahead on the context's clock, in
 * seconds. The functions share one path: leave out what can't be heard, make oscillators, shape
 * their loudness, connect them to the destination, and hand everything to the stage with a start
 * and an end. Whatever isn't heard has to return before the first node is made, so that nothing is
 * left to clean up. Sources go to the stage apart from the other nodes, and both lists must be
 * complete for it to let go of them.
 */
import type {
  BassPreset,
  FmPreset,
  MalletPreset,
  TickPreset,
  WoodPreset,
} from '../../../shared/ambient/palette.ts';
import { frequencyOf } from '../../../shared/ambient/pitch.ts';
import type { NoteStage } from './noteStage.ts';

export interface Played {
  readonly midi: number;
  /** From 0 to 1; a silent note isn't played at all. */
  readonly velocity: number;
  /** How bright a modulated note begins, in place of its velocity. */
  readonly touch?: number;
  /**
   * From -1, left, to 1, right, as a StereoPannerNode takes it. The bass ignores it.
   */
  readonly pan: number;
}

/** What would sound above this is left out: only pets would hear it. */
export const TOP_HZ = 12_000;
/** An exponential ramp can't reach 0, and the browser refuses one that should. */
const NEXT_TO_NOTHING = 0.0001;
/**
 * Where ringing notes end their exponential decay, as they can't reach 0.
 */
const SILENCE = 0.0003;

/**
 * One oscillator swings the frequency of another, and the depth of that swing is the brightness.
 * Depth is in Hz and grows with the pitch, so high and low notes keep the same character: at 440
 * Hz, an idx of 1 and a touch of 0.5 it begins at 220 Hz.
 */
export function playFm(
  stage: NoteStage,
  { midi, velocity, touch = velocity, pan }: Played,
  start: number,
  length: number,
  destination: AudioNode,
  { ratio, idx, idxEnd, idxT, amp, sus, susTau, rel, tail }: FmPreset,
): void {
  const frequency = frequencyOf(midi);
  if (velocity <= 0 || frequency > TOP_HZ) return;
  const { context } = stage;
  const carrier = new OscillatorNode(context, { frequency });
  const modulator = new OscillatorNode(context, { frequency: frequency * ratio });
  const depth = new GainNode(context);
  // The beginning is raised above 0 as well, because an exponential ramp that starts at 0 doesn't
  // glide.
  depth.gain.setValueAtTime(Math.max(NEXT_TO_NOTHING, frequency * idx * touch), start);
  depth.gain.exponentialRampToValueAtTime(Math.max(NEXT_TO_NOTHING, frequency * idxEnd), start + idxT);
  const loudness = new GainNode(context, { gain: 0 });
  loudness.gain.setValueAtTime(0, start);
  loudness.gain.linearRampToValueAtTime(velocity * amp, start + 0.008);
  // After a rise of 8 ms the note drifts towards its sustained share: velocity 0.5, amp 0.3 and
  // sus 0.5 peak at 0.15 and settle towards 0.075.
  loudness.gain.setTargetAtTime(velocity * amp * sus, start + 0.008, susTau);
  loudness.gain.setTargetAtTime(0, start + length, rel);
  modulator.connect(depth).connect(carrier.frequency);
  carrier.connect(loudness);
  const panner = stage.panned(loudness, pan, destination);
  // Release only nears 0, with rel as its time constant, so tail has to span several of them: 1 s
  // at a rel of 0.2 leaves less than a hundredth.
  stage.run([modulator, carrier], [depth, loudness, panner], start, start + length + tail);
}

/**
 * Each partial decays by itself, and one gain for them all carries velocity and amp. Without a
 * ring of its own the note rings for its length.
 */
export function playMallet(
  stage: NoteStage,
  { midi, velocity, pan }: Played,
  start: number,
  length: number,
  destination: AudioNode,
  { tune = 1, amp = 1, ring: rings = length, partials, att = 0.004 }: MalletPreset,
): void {
  const base = frequencyOf(midi) * tune;
  // Tune is already in base, so the limit applies to what would really sound. The reversal puts
  // the preset's first partial last among the sources.
  const heard = partials.filter(([ratio]) => base * ratio <= TOP_HZ).toReversed();
  if (velocity <= 0 || heard.length === 0) return;
  const { context } = stage;
  const ring = Math.max(0.12, rings);
  const note = new GainNode(context, { gain: velocity * amp });
  const voices = heard.map(([ratio, level, share]) => {
    const source = new OscillatorNode(context, { frequency: base * ratio });
    const loudness = new GainNode(context, { gain: 0 });
    loudness.gain.setValueAtTime(0, start);
    loudness.gain.linearRampToValueAtTime(level, start + att);
    // The lower bound keeps the decay from ending before the usual attack of 4 ms does. A share of
    // up to 1 is over before the sources stop.
    loudness.gain.exponentialRampToValueAtTime(SILENCE, start + Math.max(0.05, ring * share));
    source.connect(loudness).connect(note);
    return { source, loudness };
  });
  const panner = stage.panned(note, pan, destination);
  stage.run(
    voices.map(({ source }) => source),
    [...voices.map(({ loudness }) => loudness), note, panner],
    start,
    start + ring + 0.05,
  );
}

/**
 * Ratio and level, from the highest partial to the fundamental. At a base of 3000 Hz the first
 * would be at 16,200 Hz and is left out, while the second, at 8280 Hz, stays.
 */
const GLASS_PARTIALS = [
  [5.4, 0.05],
  [2.76, 0.18],
  [1, 1],
] as const;

export function playGlass(
  stage: NoteStage,
  { midi, velocity, pan }: Played,
  start: number,
  length: number,
  destination: AudioNode,
): void {
  const base = frequencyOf(midi);
  const heard = GLASS_PARTIALS.filter(([ratio]) => base * ratio <= TOP_HZ);
  if (velocity <= 0 || heard.length === 0) return;
  const { context } = stage;
  const note = new GainNode(context, { gain: 0 });
  note.gain.setValueAtTime(0, start);
  note.gain.linearRampToValueAtTime(velocity, start + 0.004);
  note.gain.exponentialRampToValueAtTime(velocity * 0.25, start + 0.25);
  // At least 0.3, so that this ramp ends after the one before it, which ends at 0.25. All partials
  // share this envelope, unlike those of a mallet.
  note.gain.exponentialRampToValueAtTime(SILENCE, start + Math.max(0.3, length));
  const voices = heard.map(([ratio, gain]) => {
    const source = new OscillatorNode(context, { frequency: base * ratio });
    const level = new GainNode(context, { gain });
    source.connect(level).connect(note);
    return { source, level };
  });
  const panner = stage.panned(note, pan, destination);
  stage.run(
    voices.map(({ source }) => source),
    [...voices.map(({ level }) => level), note, panner],
    start,
    start + Math.max(0.3, length) + 0.05,
  );
}

/**
 * A sine and a triangle at the same pitch share one envelope, which goes straight to the
 * destination without a panner. The release has a time constant of 0.08, so the 0.6 s after the
 * note's length are enough for it to fade.
 */
export function playBass(
  stage: NoteStage,
  { midi, velocity }: Played,
  start: number,
  length: number,
  destination: AudioNode,
  { amp = 0.24 }: BassPreset = {},
): void {
  const frequency = frequencyOf(midi);
  if (velocity <= 0 || frequency > TOP_HZ) return;
  const { context } = stage;
  const sources = (['sine', 'triangle'] as const).map(
    (type) => new OscillatorNode(context, { type, frequency }),
  );
  const loudness = new GainNode(context, { gain: 0 });
  loudness.gain.setValueAtTime(0, start);
  loudness.gain.linearRampToValueAtTime(velocity * amp, start + 0.015);
  loudness.gain.setTargetAtTime(velocity * amp * 0.54, start + 0.015, 0.3);
  loudness.gain.setTargetAtTime(0, start + length, 0.08);
  for (const source of sources) source.connect(loudness);
  loudness.connect(destination);
  stage.run(sources, [loudness], start, start + length + 0.6);
}

/** The note's number only chooses the blow; its pitch is the drum's own. */
export function playWood(
  stage: NoteStage,
  { midi, velocity, pan }: Played,
  start: number,
  destination: AudioNode,
  preset: WoodPreset,
): void {
  const { fall = 0.82 } = preset;
  // The remainder wraps the number around the sets: with three of them, 61 picks the one at index
  // 1. If no set is found, nothing is played.
  const set = 'sets' in preset ? preset.sets[midi % preset.sets.length] : preset.set;
  const heard = (set ?? []).filter(([frequency]) => frequency <= TOP_HZ).toReversed();
  if (velocity <= 0 || heard.length === 0) return;
  const { context } = stage;
  const panner = new StereoPannerNode(context, { pan });
  panner.connect(destination);
  const voices = heard.map(([frequency, level, decay]) => {
    const source = new OscillatorNode(context, { type: 'triangle' });
    source.frequency.setValueAtTime(frequency, start);
    // The pitch sinks while the blow decays: with the usual fall, 200 Hz ends at 164 Hz.
    source.frequency.exponentialRampToValueAtTime(frequency * fall, start + decay);
    const loudness = new GainNode(context, { gain: 0 });
    // Begins at its full level with no rise, which gives the blow its hard edge.
    loudness.gain.setValueAtTime(velocity * level, start);
    loudness.gain.exponentialRampToValueAtTime(0.001, start + decay + 0.04);
    source.connect(loudness).connect(panner);
    return { source, loudness };
  });
  // Each ramp ends 0.04 after its decay, and 0.03 more are left before the stop. All sources stop
  // together, so the slowest one heard decides.
  const longest = Math.max(...heard.map(([, , decay]) => decay + 0.07));
  stage.run(
    voices.map(({ source }) => source),
    [...voices.map(({ loudness }) => loudness), panner],
    start,
    start + longest,
  );
}

/**
 * The note's number has no part in this: the pitches come from the preset alone, and the usual one
 * serves when none is given.
 */
export function playTick(
  stage: NoteStage,
  { velocity, pan }: Played,
  start: number,
  destination: AudioNode,
  { decay = 0.03, amp = 0.03, hp = 6000, f = [5200, 7400] }: TickPreset = {},
): void {
  const heard = f.filter((frequency) => frequency <= TOP_HZ);
  if (velocity <= 0 || heard.length === 0) return;
  const { context } = stage;
  const sources = heard.map((frequency) => new OscillatorNode(context, { type: 'square', frequency }));
  const filter = new BiquadFilterNode(context, { type: 'highpass', frequency: hp });
  const loudness = new GainNode(context, { gain: 0 });
  loudness.gain.setValueAtTime(velocity * amp, start);
  loudness.gain.exponentialRampToValueAtTime(0.0005, start + decay);
  // All squares run through the one highpass, which takes away their low end and leaves a thin
  // click.
  for (const source of sources) source.connect(filter);
  filter.connect(loudness);
  const panner = stage.panned(loudness, pan, destination);
  stage.run(sources, [filter, loudness, panner], start, start + decay + 0.005);
}
