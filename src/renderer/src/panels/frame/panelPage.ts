import type { Box } from '../../common/bringIntoSight.ts';
import type { FramePlace } from '../../frameRealm/messages.ts';
import type { SidePanel } from '../host/pluginManifest.ts';

/** A page of a panel's that asks something of the window: the one on its rail, or that of one of its cards. */
export interface PanelPage {
  readonly panel: SidePanel;
  /** The card that it draws. */
  readonly card?: string;
  /** Whether the captain has just pressed something in it. Its script can't make that so. */
  readonly isPressed: () => Promise<boolean>;
  /** Hears that it draws, or what went wrong in it. */
  readonly onReport: (fault: string | null) => void;
  /** Where a place of it is in the window. */
  readonly boxOf: (place: FramePlace) => Box | undefined;
}
