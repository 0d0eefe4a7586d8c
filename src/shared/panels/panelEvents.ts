import { z } from 'zod';
import { storeValueSchema } from './panelStore.ts';

/** The newest items of one event of an integration, as the store of a panel that listens holds them. */
export const panelEventEntrySchema = z.object({ at: z.number(), items: z.array(storeValueSchema) });
export type PanelEventEntry = z.infer<typeof panelEventEntrySchema>;
