import { Composer } from '../../../shared/ambient/composer.ts';
import type { CrewLevel, Style } from '../../../shared/ambient/style.ts';
import type { StagePlayer } from '../character/liveStage.ts';
import { AmbientMix } from './ambientMix.ts';
import { balanceStyle } from './balanceStyle.ts';

/** What is to be heard. */
export interface WantedMusic {
  readonly isOn: boolean;
  /** Names what the style is made of: another name is other music. */
  readonly name: string;
  readonly style: Style;
  /** Whether the style has layers that nobody measured. */
  readonly needsBalance: boolean;
  /** In percent. */
  readonly volume: number;
  /** Whether the person talks. */
  readonly isHushed: boolean;
  readonly level: CrewLevel;
}

interface Piece {
  readonly name: string;
  readonly mix: AmbientMix;
  readonly composer: Composer;
  readonly out: GainNode;
  /** When its next bar begins, on the context's clock. */
  next: number;
}

const TICK_MS = 1000;
/** So far ahead bars are made. A hidden page's timers are slow. */
const AHEAD_S = { seen: 2.5, hidden: 8 } as const;
const FADE_S = 0.3;
/** By then a fade can't be heard any more. */
const FADED_MS = 1500;
const HUSHED = 0.25;

/** Plays the music of this page. Without a press of the person's the browser may hold it back; it then begins once it may. */
export class AmbientPlayer implements StagePlayer {
  #wanted: WantedMusic | undefined;
  #context: AudioContext | undefined;
  #master: GainNode | undefined;
  #piece: Piece | undefined;
  #timer: ReturnType<typeof setInterval> | undefined;
  #rest: ReturnType<typeof setTimeout> | undefined;
  /** Styles of the person's own, with the loudness that their layers were measured at. */
  readonly #balanced = new Map<string, Style>();
  #measuring: string | undefined;

  get isPlaying(): boolean {
    return this.#piece !== undefined && this.#context?.state === 'running';
  }

  want(wanted: WantedMusic): void {
    this.#wanted = wanted;
    if (wanted.isOn) this.#begin();
    else this.#stop();
    this.#master?.gain.setTargetAtTime(gainOf(wanted), this.#context?.currentTime ?? 0, FADE_S);
  }

  /** A change was merged: the harmony comes home. */
  bringHome(): void {
    this.#piece?.composer.bringHome();
  }

  /** Makes the bars that are due. */
  readonly tick = (): void => {
    const [context, wanted] = [this.#context, this.#wanted];
    if (!context || !wanted?.isOn) return;
    if (context.state !== 'running') {
      // What is scheduled on a clock that stands still never ends.
      void context.resume().catch(() => {});
      return;
    }
    const { style } = wanted;
    if (this.#piece?.name !== wanted.name) {
      // What played before goes on until the new style is ready.
      const ready = wanted.needsBalance ? this.#balancedStyle(wanted.name, style) : style;
      if (ready) {
        this.#fadeOut();
        this.#piece = this.#newPiece(context, wanted.name, ready);
      }
    }
    const piece = this.#piece;
    if (!piece) return;
    const { currentTime } = context;
    const until = currentTime + (document.hidden ? AHEAD_S.hidden : AHEAD_S.seen);
    // After a long sleep the music goes on from now.
    piece.next = Math.max(piece.next, currentTime + 0.1);
    while (piece.next < until) piece.next = piece.mix.play(piece.composer.bar(wanted.level), piece.next);
  };

  #begin(): void {
    clearTimeout(this.#rest);
    if (!this.#context) {
      this.#context = new AudioContext({ latencyHint: 'playback' });
      this.#master = new GainNode(this.#context, { gain: 0 });
      this.#master.connect(this.#context.destination);
      this.#context.addEventListener('statechange', this.tick);
      document.addEventListener('visibilitychange', this.tick);
    }
    this.#timer ??= setInterval(this.tick, TICK_MS);
    this.tick();
  }

  #stop(): void {
    if (this.#timer === undefined) return;
    clearInterval(this.#timer);
    this.#timer = undefined;
    this.#fadeOut();
    this.#rest = setTimeout(() => void this.#context?.suspend(), FADED_MS);
  }

  #newPiece(context: AudioContext, name: string, style: Style): Piece {
    const out = new GainNode(context);
    if (this.#master) out.connect(this.#master);
    return {
      name,
      out,
      mix: new AmbientMix(context, style, out),
      composer: new Composer(style, Math.floor(Math.random() * 1_000_000)),
      next: context.currentTime + 0.1,
    };
  }

  #fadeOut(): void {
    const piece = this.#piece;
    if (!piece) return;
    this.#piece = undefined;
    piece.out.gain.setTargetAtTime(0, this.#context?.currentTime ?? 0, FADE_S);
    setTimeout(() => {
      piece.mix.end();
      piece.out.disconnect();
    }, FADED_MS);
  }

  /** The style once it has been measured; until then nothing. One that can't be measured plays as it is. */
  #balancedStyle(name: string, style: Style): Style | undefined {
    const known = this.#balanced.get(name);
    if (known || this.#measuring === name) return known;
    this.#measuring = name;
    void balanceStyle(style)
      .catch(() => style)
      .then((balanced) => {
        this.#balanced.set(name, balanced);
        if (this.#measuring === name) this.#measuring = undefined;
        this.tick();
      });
    return undefined;
  }
}

/** The ear hears loudness in steps that grow. */
function gainOf({ volume, isHushed }: WantedMusic): number {
  return (volume / 100) ** 1.7 * (isHushed ? HUSHED : 1);
}
