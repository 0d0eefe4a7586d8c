import type { HeldEntryOf, HeldKind } from '../state/stack/heldEntry.ts';

/** What draws an entry that the window itself put on the stack. */
export interface HeldEntryViewProps<Kind extends HeldKind = HeldKind> {
  readonly entry: HeldEntryOf<Kind>;
  readonly isShown: boolean;
  /** To be called once the entry is as it will look; until then the one before it stands. */
  readonly onReady: () => void;
  /** Escape was pressed in a frame of the entry's. */
  readonly onEscape: () => void;
}
