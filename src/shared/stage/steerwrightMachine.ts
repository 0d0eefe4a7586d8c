import type { ReplyEmote } from '../words/emotes.ts';
import { CLIP_MS } from './clipPose.ts';
import { CLIP_BLEND_MS, type Clip, type Fidget, isFidget } from './clips.ts';
import { smooth } from './curves.ts';
import { EMOTE_MS } from './emotePose.ts';
import type { MachineInputs, MachineSnapshot, SteerwrightState } from './machineSnapshot.ts';
import type { OrbitCue } from './orbitFrame.ts';

/** The first piece comes after a while of rest, so that nobody who writes is distracted. */
const FIDGET_WAIT_MS = { least: 22_000, more: 38_000 } as const;
/** Work of this length is worth a cheer once it is done. */
const LONG_WORK_MS = 90_000;
/** While it works something over it ducks under a thought now and then, and mostly has it then. */
const THOUGHT_WAIT_MS = { least: 5000, more: 8000 } as const;
const HAS_IT_SHARE = 0.6;

/** How often each piece comes, beside the others. Those that move the whole sky are rare. */
const FIDGET_WEIGHTS: Readonly<Record<Fidget, number>> = {
  wander: 30,
  turnout: 14,
  juggle: 16,
  yawn: 12,
  orion: 4,
  dipper: 4,
  shower: 6,
  fireball: 3,
  storm: 3,
  warp: 3,
  cruise: 3,
  blackhole: 2,
  supernova: 1,
};

/** Those that reach beyond the figure. */
const SKY_FIDGETS: ReadonlySet<Clip> = new Set<Fidget>([
  'orion',
  'dipper',
  'storm',
  'warp',
  'cruise',
  'blackhole',
  'supernova',
]);

interface Answering {
  readonly emote: ReplyEmote;
  readonly at: number;
}

interface Playing {
  readonly clip: Clip;
  readonly at: number;
}

export interface MachineOptions {
  readonly random: () => number;
  /** Which pieces it may play now, when nobody asks for anything. */
  readonly fidgets: () => readonly Fidget[];
}

/**
 * The steerwright's mind on the stage: of what the window hears it makes a state, the clip that plays, and the answer that
 * it gives with a motion. It reads no clock; every call brings the stage's time, in ms.
 */
export class SteerwrightMachine {
  readonly #options: MachineOptions;
  #inputs: MachineInputs = { listening: false, busy: false };
  #state: SteerwrightState = 'idle';
  #stateAt: number;
  #playing: Playing;
  #before: Playing | undefined;
  /** When it next does something of its own accord. */
  #nextAt: number;
  #emotes: ReplyEmote[] = [];
  #emote: Answering | undefined;
  #sendoff: { readonly dx: number; readonly dy: number; readonly at: number } | undefined;

  constructor(now: number, options: MachineOptions) {
    this.#options = options;
    this.#stateAt = now;
    this.#playing = { clip: 'hail', at: now };
    this.#nextAt = this.#wait(now, FIDGET_WAIT_MS);
  }

  setInputs(inputs: MachineInputs, now: number): void {
    this.#inputs = inputs;
    const state = stateOf(inputs);
    if (state === this.#state) return;
    const clip = clipBetween(this.#state, state, now - this.#stateAt);
    this.#state = state;
    this.#stateAt = now;
    this.#play(clip, now);
    this.#nextAt = this.#wait(now, state === 'working' ? THOUGHT_WAIT_MS : FIDGET_WAIT_MS);
  }

  /** Answers with a motion, after those that it was asked for before. */
  playEmote(emote: ReplyEmote): void {
    this.#emotes.push(emote);
  }

  takeCue(cue: OrbitCue, now: number): void {
    if (cue.kind === 'sendoff') this.#sendoff = { dx: cue.dx, dy: cue.dy, at: now };
    this.#play(cue.kind === 'sendoff' ? 'mark' : 'stow', now);
  }

  /** Somebody looks at it for long. */
  noticeAttention(now: number): void {
    if (this.#playing.clip === 'drift') this.#play('blush', now);
  }

  /** Plays a clip now, whatever it does. */
  play(clip: Clip, now: number): void {
    this.#play(clip, now);
  }

  update(now: number): MachineSnapshot {
    this.#emote = this.#nextEmote(now);
    if (now - this.#playing.at >= CLIP_MS[this.#playing.clip]) this.#goOn(now);
    else if (now >= this.#nextAt && this.#playing.clip === restOf(this.#state)) this.#doSomething(now);

    const { clip, at } = this.#playing;
    const blend = smooth((now - at) / CLIP_BLEND_MS[clip]);
    if (blend >= 1) this.#before = undefined;
    return {
      state: this.#state,
      stateMs: now - this.#stateAt,
      clip,
      clipMs: now - at,
      blend: this.#before ? blend : 1,
      ...(this.#before && { before: { clip: this.#before.clip, clipMs: now - this.#before.at } }),
      folding: this.#inputs.folding ?? false,
      ...(this.#emote && { emote: { emote: this.#emote.emote, ms: now - this.#emote.at } }),
      ...(this.#sendoff && {
        sendoff: { dx: this.#sendoff.dx, dy: this.#sendoff.dy, ms: now - this.#sendoff.at },
      }),
    };
  }

  #play(clip: Clip, now: number): void {
    this.#before = this.#playing;
    this.#playing = { clip, at: now };
  }

  /** What follows a clip that is over. */
  #goOn(now: number): void {
    const { clip } = this.#playing;
    const hasIt = clip === 'dip' && this.#options.random() < HAS_IT_SHARE;
    this.#play(SKY_FIDGETS.has(clip) ? 'return' : hasIt ? 'snap' : restOf(this.#state), now);
    this.#nextAt = this.#wait(now, this.#state === 'working' ? THOUGHT_WAIT_MS : FIDGET_WAIT_MS);
  }

  #doSomething(now: number): void {
    const clip = this.#state === 'working' ? 'dip' : this.#state === 'idle' && this.#pickFidget();
    if (clip) this.#play(clip, now);
    else this.#nextAt = this.#wait(now, FIDGET_WAIT_MS);
  }

  #pickFidget(): Fidget | undefined {
    const { random } = this.#options;
    const fidgets = this.#options.fidgets();
    let left = random() * fidgets.reduce((sum, fidget) => sum + FIDGET_WEIGHTS[fidget], 0);
    return fidgets.find((fidget) => {
      left -= FIDGET_WEIGHTS[fidget];
      return left < 0;
    });
  }

  #nextEmote(now: number): Answering | undefined {
    const shown = this.#emote;
    if (shown && now - shown.at < EMOTE_MS[shown.emote]) return shown;
    const emote = this.#emotes.shift();
    if (emote === undefined) return undefined;
    // An answer is for the captain, who would miss it in the middle of a piece.
    if (isFidget(this.#playing.clip)) this.#play(restOf(this.#state), now);
    return { emote, at: now };
  }

  #wait(now: number, { least, more }: typeof FIDGET_WAIT_MS | typeof THOUGHT_WAIT_MS): number {
    return now + least + this.#options.random() * more;
  }
}

function stateOf({ listening, busy }: MachineInputs): SteerwrightState {
  if (listening) return 'listening';
  return busy ? 'working' : 'idle';
}

/** The clip that a state rests in. */
function restOf(state: SteerwrightState): Clip {
  return state === 'working' ? 'tangle' : 'drift';
}

/** What it does on its way from a state that it was in for so long. */
function clipBetween(from: SteerwrightState, to: SteerwrightState, ms: number): Clip {
  if (to === 'listening') return 'attend';
  if (to === 'working') return from === 'listening' ? 'intake' : 'engage';
  if (from === 'listening') return 'release';
  return ms >= LONG_WORK_MS ? 'burst' : 'settle';
}
