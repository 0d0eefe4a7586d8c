// Waits for automations.

/** Something that happened outside. Its words are strangers' words. */
export interface OutsideEvent {
  readonly id: string;
  readonly title: string;
  readonly at: number;
  /** What the captain's prompt can name of it. */
  readonly details?: Readonly<Record<string, string>>;
}

/** A kind of event that a source tells. */
export interface OutsideEventKind {
  /** Such as "run_failed". */
  readonly event: string;
  /** What people call one of them. */
  readonly label: string;
  /** How often it is looked at. */
  readonly everyMinutes: number;
}

/** What came since a place. `lost` says that the source no longer knows it, and tells from now on. */
export interface OutsideEvents {
  readonly events: readonly OutsideEvent[];
  readonly place: string;
  readonly lost?: true;
}

/** Tells what happens in one outside service, for rules, for holds and for what the captain put off. */
export interface EventSource {
  /** Such as "github". */
  readonly integration: string;
  readonly name: string;
  readonly kinds: readonly OutsideEventKind[];
  /** Reads on from a place; without one it answers where to begin, and no events. Throws why it can't look. */
  look(
    event: string,
    from: { readonly place?: string; readonly filter?: Readonly<Record<string, unknown>> },
  ): Promise<OutsideEvents>;
}
