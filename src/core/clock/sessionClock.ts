/** A pass of the home's one clock; its promise is followed, never awaited. */
export type ClockPass = (now: number) => void | Promise<void>;

/** What a session, or any other service, needs of the home's one clock. */
export interface SessionClock {
  /** The clock's reading in milliseconds since the epoch. */
  now(): number;
  /** Registers a pass at a whole number of minutes and returns what removes it. */
  register(name: string, everyMs: number, pass: ClockPass): () => void;
}
