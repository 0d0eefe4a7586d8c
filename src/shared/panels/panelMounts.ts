import { z } from 'zod';

/** Why a panel's page isn't to be seen on a rail, or that it is. */
const panelMountStateSchema = z.enum([
  /** Its page draws. */
  'drawn',
  /** Its page has not answered yet. */
  'loading',
  /** Its page threw, or answers no more. */
  'failed',
  /** Folded to its header. */
  'folded',
  /** The captain hid it. */
  'hidden',
  /** The window is too low for it: it waits behind the More row. */
  'no-room',
  /** Its own code says that it has nothing to show. */
  'nothing-to-show',
  /** The core or the rail doesn't take it. */
  'refused',
]);

/** What a window says of one panel. */
export const panelMountSchema = z.object({
  id: z.string().max(200),
  /** Whose it is: the app's own, the captain's or one that was added. */
  kind: z.enum(['builtin', 'personal', 'installed']),
  /** Of what its frame draws; null for a panel that has none. */
  version: z.string().max(200).nullable(),
  rail: z.enum(['left', 'right']).nullable(),
  /** Drawn out of sight for whoever builds it. */
  draft: z.boolean().optional(),
  state: panelMountStateSchema,
  /** In the panel's own words, those of its error or of whoever refuses it. */
  why: z.string().max(2_000).optional(),
  /** As large as its page is drawn, in pixels. */
  size: z.object({ width: z.number(), height: z.number() }).optional(),
});
export type PanelMount = z.infer<typeof panelMountSchema>;

/** All panels of one window; each list takes the place of the one before. */
export const panelMountsSchema = z.array(panelMountSchema).max(500);
