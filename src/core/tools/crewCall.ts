import { randomUUID } from 'node:crypto';

/**
 * One call of a crewmate's tool to the app. A crewmate on another computer asks it again when the connection broke before the
 * answer came, and what it did must not be done twice.
 */
export interface CrewCall {
  /** No other call's, and the same each time that this one is asked. */
  readonly id: string;
  /** Aborted when the crewmate no longer waits for the answer. */
  readonly signal: AbortSignal;
  /**
   * Takes the answer within the write that holds what the call did: both are kept, or neither. Reads don't call it, and neither
   * does what spans several writes or leaves for the outside world: of that a lost answer stays unknown.
   */
  readonly alongside: (answer: string) => void;
}

/**
 * A call from this computer, which nobody asks again: its answer is kept nowhere. The id is our own, since those of a
 * client's protocol begin anew with each connection.
 */
export function crewCall(signal: AbortSignal): CrewCall {
  return { id: randomUUID(), signal, alongside: () => {} };
}
