/** "checks" when the checks of the change that the card offers are not green. */
export type CardRefusalReason = 'checks' | (string & {});

/** The app refuses a card. The message is what the model reads. */
export class CardRefusedError extends Error {
  override readonly name = 'CardRefusedError';
  readonly reason: CardRefusalReason;
  /** The diagnosis. */
  readonly why: string;
  /** The checks still run, and the crewmate is woken when they have finished. */
  readonly running: boolean;

  constructor(message: string, refusal: { reason: CardRefusalReason; why: string; running?: boolean }) {
    super(message);
    this.reason = refusal.reason;
    this.why = refusal.why;
    this.running = refusal.running ?? false;
  }
}
