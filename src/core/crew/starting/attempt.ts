/** Does one piece of a pass over many: where it fails, the others are done all the same. */
export function attempt(what: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[crew] ${what} failed:`, error);
  }
}
