const LESS_MOTION = matchMedia('(prefers-reduced-motion: reduce)');

/** Whether the person's system asks for less motion, now. */
export function prefersReducedMotion(): boolean {
  return LESS_MOTION.matches;
}
