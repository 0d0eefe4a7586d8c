/** What is known of a panel where Settings lists it. */
export interface PanelRowFacts {
  /** The captain hid it. */
  readonly hidden: boolean;
  /** What has to hold before the panel is there at all holds. */
  readonly present: boolean;
  /** It has nothing to show now, or wants to be off its rail. */
  readonly empty: boolean;
  /** It stands in the More row of its rail. */
  readonly gathered: boolean;
  readonly collapsed: boolean;
}

export type PanelRowState = 'hidden' | 'waiting' | 'empty' | 'gathered' | 'collapsed' | 'shown';

/** The first that holds. */
export function panelRowState({ hidden, present, empty, gathered, collapsed }: PanelRowFacts): PanelRowState {
  if (hidden) return 'hidden';
  if (!present) return 'waiting';
  if (empty) return 'empty';
  if (gathered) return 'gathered';
  return collapsed ? 'collapsed' : 'shown';
}
