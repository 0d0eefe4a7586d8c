import { CinchClock } from '../../../shared/stage/cinch.ts';
import { FIDGET_DURATION_MS, type Fidget } from '../../../shared/stage/clips.ts';
import { type Attention, type FigureFrame, FigureSim } from '../../../shared/stage/figureSim.ts';
import type { MachineInputs } from '../../../shared/stage/machineSnapshot.ts';
import type { OrbitCue } from '../../../shared/stage/orbitFrame.ts';
import { homeSky } from '../../../shared/stage/sky/stageSky.ts';
import { SteerwrightMachine } from '../../../shared/stage/steerwrightMachine.ts';
import type { ReplyEmote } from '../../../shared/words/emotes.ts';
import type { Decorations } from './drawAround.ts';
import type { StageFrame } from './runDrawing.ts';

const FIDGETS = Object.keys(FIDGET_DURATION_MS).filter((name): name is Fidget => name in FIDGET_DURATION_MS);
/** After so long a look it minds. */
const LOOKED_AT_MS = 2600;

/** What the page knows of the steerwright at one frame. */
export interface CharacterNews extends MachineInputs {
  /** How often its conversation has begun to be shortened. */
  readonly foldings: number;
  readonly emotes: readonly ReplyEmote[];
  readonly cues: readonly OrbitCue[];
  /** Whether something new waits for the captain since the last frame. */
  readonly hasNews: boolean;
  /** Whether somebody can see it: it plays nothing of its own accord for nobody. */
  readonly isSeen: boolean;
  readonly isPointedAt: boolean;
  readonly attention?: Attention | undefined;
}

/** The steerwright of the home stage: its mind, its body, and what it does to the sky. */
export class HomeCharacter {
  readonly sky = homeSky;
  readonly #machine: SteerwrightMachine;
  readonly #body = new FigureSim(() => Math.random());
  readonly #cinch: CinchClock;
  #noticeAt = Number.NEGATIVE_INFINITY;
  #pointedAtSince: number | undefined;
  #isSeen = true;

  /** What had begun before it was there plays nothing. */
  constructor(now: number, foldings: number) {
    this.#cinch = new CinchClock(foldings);
    this.#machine = new SteerwrightMachine(now, {
      random: () => Math.random(),
      fidgets: () => (this.#isSeen ? FIDGETS : []),
    });
  }

  advance(news: CharacterNews, { now, step, realStep, settled }: StageFrame): FigureFrame {
    this.#isSeen = news.isSeen && !settled;
    this.#machine.setInputs(news, now);
    for (const emote of news.emotes) this.#machine.playEmote(emote);
    for (const cue of news.cues) this.#machine.takeCue(cue, now);
    if (news.hasNews) this.#noticeAt = now;
    this.#minds(news.isPointedAt, now);
    this.#cinch.update(now, news.folding ?? false, news.foldings);
    const snapshot = this.#machine.update(now);
    this.sky.follow(snapshot, now);
    return settled
      ? this.#body.settle(snapshot)
      : this.#body.advance(snapshot, step, realStep, news.attention);
  }

  /** What lies over the figure; nothing on a still. */
  decorations({ now, settled }: StageFrame): Decorations {
    return settled ? {} : { cinch: this.#cinch.frame(now), noticeMs: now - this.#noticeAt };
  }

  #minds(isPointedAt: boolean, now: number): void {
    if (!isPointedAt) this.#pointedAtSince = undefined;
    else if (this.#pointedAtSince === undefined) this.#pointedAtSince = now;
    else if (now - this.#pointedAtSince > LOOKED_AT_MS) {
      this.#machine.noticeAttention(now);
      // Once for each look.
      this.#pointedAtSince = Number.POSITIVE_INFINITY;
    }
  }
}
