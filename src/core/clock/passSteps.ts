/** Times the passes of the clock and follows the work that they set off. */
export interface PassSteps {
  /** A new tick begins. */
  passStarted(): void;
  /** Runs one step, gives back what it returned and throws what it threw. */
  run<Result>(name: string, step: () => Result): Result;
}
