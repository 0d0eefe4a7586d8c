import { z } from 'zod';
import { dropReviewSchema } from '../channels/tasks.ts';
import { knowledgeDirectionChangeSchema } from '../records/knowledgeView.ts';
import { TASK_MOVES } from '../taskWords/taskMoves.ts';
import { PANEL_FAULT_MAX_CHARS } from './frameConfig.ts';
import { panelNameSchema } from './panelId.ts';
import { storeValueSchema } from './panelStore.ts';

/** The most that a panel's card takes along, and that its page keeps of its own place, as the UTF-8 of their JSON. */
export const PANEL_CARD_DATA_MAX_BYTES = 4_096;
export const PANEL_CARD_KEPT_MAX_BYTES = 4_096;
export const PANEL_SUMMARY_TEXT_MAX = 120;
const PANEL_WHY_MAX_CHARS = 200;
const DRAFT_MAX_CHARS = 4_000;

const id = z.string().min(1).max(200);

/** A card that a panel puts up. One whose id the panel has up already revises that card. */
export const raisedCardSchema = z.strictObject({
  id: z
    .string()
    .regex(/^[\w.:-]{1,80}$/)
    .optional(),
  /** The view of the panel's own that draws it. */
  view: panelNameSchema,
  title: z.string().trim().min(1).max(200),
  width: z.literal('wide').optional(),
  data: storeValueSchema.optional(),
});

/** A box in the panel's own pixels, and how wide its page is in them. */
export const panelBoxSchema = z.strictObject({
  top: z.number(),
  right: z.number(),
  bottom: z.number(),
  left: z.number(),
  width: z.number().positive(),
});

/** All that a panel's page can ask of its window, each with its one value. What its mount doesn't grant is refused. */
export const PANEL_ACTIONS = {
  /** Said by the page itself, once it draws, and when it fails: what went wrong. */
  'page.report': z.strictObject({ fault: z.string().max(PANEL_FAULT_MAX_CHARS).nullable() }),

  'cards.emit': raisedCardSchema,
  'cards.close': z.strictObject({ id }),
  /** What a card's own page remembers of itself, such as how far it was scrolled. */
  'card.keep': storeValueSchema,

  'point.openTask': z.strictObject({ task: id }),
  'point.openRecord': z.strictObject({ task: id }),
  'point.focusProject': z.strictObject({ project: id.nullable() }),
  'point.showCard': z.strictObject({ card: id }),
  'point.aim': z.strictObject({ task: id.nullable() }),
  /** Shows a task's summary beside the box, and lets it go without one. */
  'point.peek': z.strictObject({ task: id, beside: panelBoxSchema.nullable() }),

  'tasks.run': z.strictObject({ taskId: id, move: z.enum(TASK_MOVES), review: dropReviewSchema.optional() }),
  'tasks.pin': z.strictObject({ taskId: id, pinned: z.boolean() }),

  /** One line for the header while the panel is folded, which cuts what is longer. */
  'rail.summarize': z.strictObject({ text: z.string().nullable() }),
  /** Whether the panel stands on its rail, and why not, for one whose own code decides. */
  'rail.show': z.strictObject({ shown: z.boolean(), why: z.string().max(PANEL_WHY_MAX_CHARS).optional() }),

  /** For the app's Knowledge panel alone. */
  'knowledge.changeDirection': knowledgeDirectionChangeSchema,

  'message.draft': z.strictObject({ words: z.string().min(1).max(DRAFT_MAX_CHARS) }),
  'settings.open': z.strictObject({ section: z.string().max(100).optional(), item: id.optional() }),
  'settings.change': z.strictObject({ name: z.string().max(100), value: z.unknown() }),

  'server.call': z.strictObject({ action: panelNameSchema, input: storeValueSchema.optional() }),
  'integrations.call': z.strictObject({ integration: id, action: id, input: storeValueSchema.optional() }),
  'integrations.show': z.strictObject({ integration: id }),
} as const satisfies Readonly<Record<string, z.ZodType>>;

export type PanelActionId = keyof typeof PANEL_ACTIONS;
export type PanelActionValue<Id extends PanelActionId> = z.output<(typeof PANEL_ACTIONS)[Id]>;
/** What a panel's page writes for it. */
export type PanelActionInput<Id extends PanelActionId> = z.input<(typeof PANEL_ACTIONS)[Id]>;

/** A call of the panel's own server module may carry as much as a value of its store. */
export const PANEL_SERVER_ACTION = 'server.call' satisfies PanelActionId;
export const PANEL_INTEGRATIONS_ACTION = 'integrations.call' satisfies PanelActionId;
