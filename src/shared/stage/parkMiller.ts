/** The minimal standard generator: the same numbers between 0 and 1 from the same seed, on every computer. */
export function parkMiller(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 16807) % 2147483647;
    return state / 2147483647;
  };
}
