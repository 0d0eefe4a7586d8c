import type { ComposedBar } from '../../../shared/ambient/composer.ts';
import { layersOf, PAD, type Style } from '../../../shared/ambient/style.ts';
import { createNoteStage } from './noteStage.ts';
import { playNote } from './playNote.ts';
import { createRoom } from './room.ts';
import { startWeather } from './weather.ts';

/** How loud a layer of level 1 is, in decibels, whatever it is played with. */
export const LAYER_LOUDNESS_DB = -18;
/** A layer whose loudness nobody measured plays as if it had this one. */
const UNMEASURED_DB = -21;
const USUAL_ROOM = 0.35;
const PAD_ROOM = 0.5;
/** The share of a bar in which one chord of the pad gives way to the next, and the longest that may take. */
const SWELL_SHARE = 0.45;
const LONGEST_SWELL_S = 2.4;
const CURVE_POINTS = 32;
const RISING = Float32Array.from({ length: CURVE_POINTS }, (_, place) =>
  Math.sin((place / (CURVE_POINTS - 1)) * (Math.PI / 2)),
);
const FALLING = RISING.toReversed();

/** A style's instruments with their room and weather, in one audio context. Whoever has it decides when bars sound. */
export class AmbientMix {
  readonly #style: Style;
  readonly #context: BaseAudioContext;
  readonly #notes: ReturnType<typeof createNoteStage>;
  /** Nodes that stay as long as the music. */
  readonly #nodes: AudioNode[] = [];
  readonly #layers = new Map<string, GainNode>();
  /** Chords of the pad take turns on two gates, which let them swell. */
  readonly #gates: readonly [GainNode, GainNode];
  #bars = 0;

  constructor(context: BaseAudioContext, style: Style, destination: AudioNode) {
    this.#context = context;
    this.#style = style;
    this.#notes = createNoteStage(context);
    const room = this.#keep(createRoom(context));
    room.connect(destination);
    for (const layer of layersOf(style)) {
      const bus = this.#keep(new GainNode(context, { gain: 0 }));
      const share = layer === PAD ? PAD_ROOM : (style.voices[layer]?.room ?? USUAL_ROOM);
      const send = this.#keep(new GainNode(context, { gain: share }));
      bus.connect(destination);
      bus.connect(send).connect(room);
      this.#layers.set(layer, bus);
    }
    this.#gates = [this.#gate(), this.#gate()];
    startWeather(this.#notes, style, context.currentTime, destination);
  }

  /** Has a bar sound from a moment of the context's clock on, and answers when the next one begins. */
  play({ context: bar, notes }: ComposedBar, start: number): number {
    const { bpm, beats, voices, pad } = this.#style;
    const length = (60 / bpm) * beats;
    const step = length / bar.steps;
    for (const [layer, bus] of this.#layers) {
      const gain = this.#gainOf(layer, bar.layers[layer] ?? 0);
      bus.gain.setTargetAtTime(gain, start, this.#bars === 0 ? 0.01 : length / 4);
    }
    const swell = Math.min(LONGEST_SWELL_S, length * SWELL_SHARE);
    const gate = this.#gates[this.#bars % 2 === 0 ? 0 : 1];
    if ((bar.layers[PAD] ?? 0) > 0) {
      gate.gain.setValueCurveAtTime(RISING, start, swell);
      gate.gain.setValueCurveAtTime(FALLING, start + length, swell);
      for (const note of notes[PAD] ?? []) {
        const sound = { instrument: 'fm', preset: pad.preset } as const;
        playNote(this.#notes, sound, note, start, length + swell, gate);
      }
    }
    for (const [name, voice] of Object.entries(voices)) {
      const bus = this.#layers.get(name);
      if (!bus) continue;
      for (const note of notes[name] ?? []) {
        playNote(this.#notes, voice.sound, note, start + note.at * step, note.steps * step, bus);
      }
    }
    this.#bars += 1;
    return start + length;
  }

  /** Silences everything at once, and leaves nothing connected. */
  end(): void {
    this.#notes.end();
    for (const node of this.#nodes) node.disconnect();
  }

  #gainOf(layer: string, level: number): number {
    return level * 10 ** ((LAYER_LOUDNESS_DB - (this.#style.loudness[layer] ?? UNMEASURED_DB)) / 20);
  }

  #gate(): GainNode {
    const gate = this.#keep(new GainNode(this.#context, { gain: 0 }));
    const pad = this.#layers.get(PAD);
    if (pad) gate.connect(pad);
    return gate;
  }

  #keep<Node extends AudioNode>(node: Node): Node {
    this.#nodes.push(node);
    return node;
  }
}
