/** A spring takes a frame in steps no longer than this share of its own pace, so that a dropped frame can't shake it apart. */
const STEADY_SHARE = 0.5;

/** Draws a quantity toward its target, with a little life of its own. */
export class Spring {
  x: number;
  v = 0;
  readonly freq: number;
  readonly zeta: number;

  /** The pace is in hertz; the damping lets it swing over below 1. */
  constructor(x = 0, freq = 3, zeta = 0.8) {
    this.x = x;
    this.freq = freq;
    this.zeta = zeta;
  }

  /** Moves on by `dt` seconds, and answers where that leads. */
  step(target: number, dt: number): number {
    const w = 2 * Math.PI * this.freq;
    const count = Math.max(1, Math.ceil((dt * w) / STEADY_SHARE));
    const h = dt / count;
    for (let index = 0; index < count; index++) {
      this.v += (-2 * this.zeta * w * this.v - w * w * (this.x - target)) * h;
      this.x += this.v * h;
    }
    return this.x;
  }

  /** Stands at its target at once. */
  settle(target: number): number {
    this.v = 0;
    this.x = target;
    return target;
  }
}
