/**
 * The labels of a change's live validation. They are saved with the change's story and published where the change is,
 * so they are English for every reader.
 */
export const LIVE_VALIDATION_WORDS = {
  noSurface: 'No running surface',
  awaiting: 'Not driven live yet',
  unreviewed: 'Driven live, not reviewed yet',
  demonstrated: 'Demonstrated for this version',
  passed: 'Passed live',
  failed: 'Failed live',
  notDriven: 'Could not be driven',
  earlier: 'Driven at an earlier version only',
} as const;

const NOTHING_DRIVEN: ReadonlySet<string> = new Set([
  LIVE_VALIDATION_WORDS.noSurface,
  LIVE_VALIDATION_WORDS.awaiting,
]);

export interface LiveValidationSummary {
  readonly label: string;
  readonly reason: string;
  /** How many scenarios were driven live, of how many. */
  readonly live?: number | undefined;
  readonly total?: number | undefined;
  /** One for each scenario. */
  readonly rows: readonly unknown[];
}

/** What is read here of the record that a task keeps of its live validation. */
export interface ValidationState {
  readonly scenarioRevision?: number | undefined;
  readonly stateRevision: number;
  /** In order; a run's revision is its place, counted from 1. */
  readonly runs: readonly { readonly head: string }[];
  readonly permissions: readonly {
    readonly request: { readonly kind: string; readonly id: string };
    readonly state: string;
  }[];
}

/** What a validation is run or reviewed against: one version of the change, and the record as it stood. */
export interface ValidationAssignment {
  readonly head: string;
  readonly revision: number;
  readonly scenarioRevision: number;
  readonly stateRevision: number;
  /** The effects on the captain's accounts that were approved. */
  readonly effects: readonly string[];
}

/** Whether the proof at a version is accepted, and who is missing while it isn't. */
export interface ValidationAcceptance {
  readonly ready: boolean;
  readonly by?: string | undefined;
}

/** The one line that the task's record, the saved story and the public description share. */
export function liveValidationLine({ label, reason, live, total, rows }: LiveValidationSummary): string {
  if (NOTHING_DRIVEN.has(label)) return `${label}. ${reason}`;
  return `${label}. ${live ?? 0} of ${total ?? rows.length} scenarios driven live in the product.`;
}

/**
 * The proof that waits for an independent reader: the latest run, where only the reviewer is missing at the version.
 * Whether a review is open to read it is the caller's fact.
 */
export function proofAwaitingReader(
  state: ValidationState | null | undefined,
  acceptedAt: (state: ValidationState, head: string) => ValidationAcceptance,
  version?: string,
): { readonly run: number; readonly head: string } | undefined {
  const latest = state?.runs.at(-1);
  if (!state || !latest) return undefined;
  const head = version ?? latest.head;
  const { ready, by } = acceptedAt(state, head);
  return !ready && by === 'reviewer' ? { run: state.runs.length, head } : undefined;
}
