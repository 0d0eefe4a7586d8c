// Waits for the rails.

import { z } from 'zod';
import { storeValueSchema } from './panelStore.ts';

/** What the window shows now, as a panel that reads the board marks it in its rows. */
export const panelWindowSchema = z.object({
  /** The tasks whose records are open. */
  openTaskIds: z.array(z.string()),
  shownTaskId: z.string().nullable(),
  /** The task that something in the window points at. */
  litTaskId: z.string().nullable(),
  /** Null for all projects. */
  focusedProjectId: z.string().nullable(),
});
export type PanelWindow = z.infer<typeof panelWindowSchema>;

/** The card that one of a panel's views draws. */
export const shownPanelCardSchema = z.object({
  data: storeValueSchema.optional(),
  /** What the view kept of its own place. */
  kept: storeValueSchema.optional(),
  /** Counts how often the panel has revised the card. */
  revision: z.int().optional(),
});
export type ShownPanelCard = z.infer<typeof shownPanelCardSchema>;

/**
 * What the window pushes to a panel's page: it draws once the first has come, and is drawn again with each next one. The
 * page of a card has `card`, a panel on its rail has the others.
 */
export const panelViewStateSchema = z.object({
  view: panelWindowSchema,
  /** The keys that the panel's commands have now, to be shown on its controls. */
  keys: z.record(z.string(), z.string()),
  card: shownPanelCardSchema.optional(),
  /** How often each of its header buttons and commands was pressed, and how it was the last time. */
  asks: z.record(z.string(), z.int()).optional(),
  askedBy: z.record(z.string(), z.string()).optional(),
  /** Counts how often the keyboard was brought into it. */
  focus: z.int().optional(),
  collapsed: z.boolean().optional(),
});
export type PanelViewState = z.infer<typeof panelViewStateSchema>;
