// Waits for the crew.

/** Which computer a new task starts on. */
export interface PlacementDecision {
  readonly status: 'chosen';
  /** Null is this computer. */
  readonly chosen: { readonly computerId: string | null };
  readonly candidates: readonly {
    readonly computerId: string | null;
    /** Why it can't take the task; none for one that can. */
    readonly rejections: readonly string[];
  }[];
}

/** As long as no other computer runs work, every task starts on this one. */
export const PLACED_HERE: PlacementDecision = {
  status: 'chosen',
  chosen: { computerId: null },
  candidates: [{ computerId: null, rejections: [] }],
};
