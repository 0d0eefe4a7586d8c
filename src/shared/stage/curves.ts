export function clamp01(value: number): number {
  return Math.min(1, Math.max(0, value));
}

export function lerp(from: number, to: number, t: number): number {
  return from + (to - from) * t;
}

/** From 0 to 1, slow at both ends. */
export function smooth(t: number): number {
  const within = clamp01(t);
  return within * within * (3 - 2 * within);
}

/** From 0 to 1, fast at first. */
export function easeOut(t: number): number {
  return 1 - (1 - clamp01(t)) ** 3;
}

/** From 0 up to 1 and back again. */
export function arch(t: number): number {
  return t <= 0 || t >= 1 ? 0 : Math.sin(Math.PI * t);
}

/** 0 before `from` and after `to`, 1 between them, with an eased way up and down of the lengths given. */
export function plateau(t: number, from: number, to: number, up: number, down: number = up): number {
  return smooth((t - from) / up) * smooth((to - t) / down);
}
