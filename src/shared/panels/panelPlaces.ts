import { z } from 'zod';
import { layoutSchema, panelPlacementSchema } from '../records/layout.ts';

/** Where the panels stand, with every panel that there is: what it is called and where it asks to be. */
export const panelPlacesSchema = z.object({
  layout: layoutSchema,
  panels: z.array(
    z.object({ id: z.string(), title: z.string(), placement: panelPlacementSchema, order: z.number() }),
  ),
  /** Those of them that stand on no rail before there is something for them to show. */
  waiting: z.array(z.string()),
});
export type PanelPlaces = z.infer<typeof panelPlacesSchema>;
