const BLINK_S = 0.16;
const TWICE_SHARE = 0.22;

/** Closes the eyes for a moment now and then. */
export class Blinker {
  /** Seconds until the next blink. */
  next: number;
  /** Seconds into the blink under way, or -1. */
  t = -1;
  /** Whether another one follows at once. */
  again = false;
  readonly #random: () => number;

  constructor(random: () => number) {
    this.#random = random;
    this.next = 1.5 + random() * 3;
  }

  /** Moves on by `dt` seconds, and answers how far the lids are closed. While suppressed, no blink begins. */
  update(dt: number, suppressed: boolean): number {
    if (this.t < 0) {
      if (suppressed) return 0;
      this.next -= dt;
      if (this.next <= 0) {
        this.t = 0;
        this.again = this.#random() < TWICE_SHARE;
      }
      return 0;
    }
    this.t += dt;
    if (this.t < BLINK_S) return Math.sin((Math.PI * this.t) / BLINK_S);
    if (this.again) {
      this.again = false;
      this.t = 0;
    } else {
      this.t = -1;
      this.next = 2.4 + this.#random() * 4.2;
    }
    return 0;
  }
}
