import { z } from 'zod';

const panelIds = z.array(z.string());
const slots = z.object({ top: panelIds, bottom: panelIds });

export const panelPlacementSchema = z.object({ x: z.enum(['left', 'right']), y: z.enum(['top', 'bottom']) });
export type PanelPlacement = z.infer<typeof panelPlacementSchema>;

/** Where the panels stand. Each record by panel id holds only what differs from what the panel asks for. */
export const layoutSchema = z.object({
  collapsedPanels: z.record(z.string(), z.boolean()).default({}),
  hiddenPanels: z.record(z.string(), z.literal(true)).default({}),
  placements: z.record(z.string(), panelPlacementSchema).default({}),
  /** The panels of each slot, in order. */
  arrangement: z.object({ left: slots, right: slots }).optional(),
  /** The panel picked from the More row, kept at its slot's edge. */
  morePick: z.string().optional(),
  /** The project that the window is focused on; absent for all of them. */
  focusedProjectId: z.string().optional(),
});
export type Layout = z.infer<typeof layoutSchema>;

export const DEFAULT_LAYOUT: Layout = { collapsedPanels: {}, hiddenPanels: {}, placements: {} };
