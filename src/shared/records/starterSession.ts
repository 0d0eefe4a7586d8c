/** What the starter of a run from source tells the app about it. */
export interface StarterSession {
  /** Where the starter looks for what it is asked. */
  readonly folder: string;
  /** The folder of the checkout. */
  readonly root: string;
  readonly commit: string;
  /** Whether the checkout had edits that were not committed. */
  readonly edited: boolean;
  /** What became of the last update, where it did not work. */
  readonly last?: {
    readonly outcome: 'went-back';
    readonly from: string;
    readonly to: string;
    readonly step: 'move' | 'install' | 'build' | 'start';
  };
}
