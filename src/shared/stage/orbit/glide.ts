/** After so many of its own times nothing is left of a way that anybody could see. */
const OVER = 24;

/**
 * A quantity that glides to wherever it is sent, from where it is and with the speed that it has. It is known for any
 * moment, whatever moments were looked at before: the same commands give the same picture at any frame rate.
 */
export class Glide {
  #target: number;
  #off = 0;
  #speed = 0;
  #since = 0;
  readonly #pace: number;
  readonly #shorten: (way: number) => number;

  /** Half of the way takes about 1.7 seconds divided by the pace. */
  constructor(target: number, pace: number, shorten: (way: number) => number = (way) => way) {
    this.#target = target;
    this.#pace = pace;
    this.#shorten = shorten;
  }

  get target(): number {
    return this.#target;
  }

  at(now: number): number {
    return this.#target + this.#left(now);
  }

  toward(target: number, now: number): void {
    if (target === this.#target) return;
    this.from(this.#left(now) + this.#target - target, this.#speedAt(now), now);
    this.#target = target;
  }

  /** Stands there at once. */
  settle(target: number = this.#target): void {
    this.#target = target;
    this.#off = 0;
    this.#speed = 0;
  }

  /** Starts so far off its target, and glides there. */
  from(off: number, speed: number, now: number): void {
    this.#off = this.#shorten(off);
    this.#speed = speed;
    this.#since = now;
  }

  #left(now: number): number {
    const [seconds, fade] = this.#fade(now);
    return fade && (this.#off + (this.#speed + this.#pace * this.#off) * seconds) * fade;
  }

  #speedAt(now: number): number {
    const [seconds, fade] = this.#fade(now);
    return fade && (this.#speed - this.#pace * (this.#speed + this.#pace * this.#off) * seconds) * fade;
  }

  #fade(now: number): readonly [seconds: number, fade: number] {
    const seconds = Math.max(0, now - this.#since) / 1000;
    const times = this.#pace * seconds;
    return [seconds, (this.#off || this.#speed) && times < OVER ? Math.exp(-times) : 0];
  }
}

/** The short way round a circle. */
export function shortWay(angle: number): number {
  return angle - 2 * Math.PI * Math.round(angle / (2 * Math.PI));
}
