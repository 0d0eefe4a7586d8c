import { clamp01 } from './curves.ts';
import { Spring } from './spring.ts';

/** Where the eyes look: each from -1 to 1, right and down. */
export interface Look {
  readonly x: number;
  readonly y: number;
}

/** How eyes follow a pointer. */
export interface PointerGaze {
  /** From how far away the pointer draws them half as far as they can turn, in the figure's radii. */
  readonly halfway: number;
  /** How long they stay with a pointer that rests. */
  readonly patienceMs: number;
}

export const DEFAULT_POINTER_GAZE: PointerGaze = { halfway: 3, patienceMs: 3200 };

/** Where a pointer draws the eyes that stands so many radii from the figure's middle. */
export function lookAfter(dx: number, dy: number, { halfway }: PointerGaze = DEFAULT_POINTER_GAZE): Look {
  const distance = Math.hypot(dx, dy);
  return distance === 0 ? { x: 0, y: 0 } : { x: dx / (distance + halfway), y: dy / (distance + halfway) };
}

/** Eyes rest on something and jump on, as eyes do; what draws them takes them along. */
export class Gaze {
  readonly #random: () => number;
  readonly #x = new Spring(0, 4.5, 0.82);
  readonly #y = new Spring(0, 4.5, 0.82);
  readonly #pull = new Spring(0, 1.6, 1);
  #own: Look = { x: 0, y: 0 };
  #nextS = 1;

  constructor(random: () => number) {
    this.#random = random;
  }

  /** Moves on by `dt` seconds. What draws the eyes does so by its share, from 0 to 1. */
  update(dt: number, drawn: Look, share: number): Look {
    this.#nextS -= dt;
    if (this.#nextS <= 0) this.#wanderOn();
    const pull = clamp01(this.#pull.step(share, dt));
    const toward = (own: number, other: number) => own + (other - own) * pull;
    return {
      x: this.#x.step(toward(this.#own.x, drawn.x), dt),
      y: this.#y.step(toward(this.#own.y, drawn.y), dt),
    };
  }

  #wanderOn(): void {
    const isHome = this.#random() < 0.45;
    this.#own = isHome
      ? { x: 0, y: 0 }
      : { x: (this.#random() - 0.5) * 0.9, y: (this.#random() - 0.55) * 0.5 };
    this.#nextS = 0.9 + this.#random() * 2.6;
  }
}
