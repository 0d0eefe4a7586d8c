import { z } from 'zod';
import { taskBrowserHandleSchema } from '../browser/taskBrowser.ts';
import { saidSchema } from '../i18n/saidSchema.ts';

/** The app's own way to say no, which every open decision has unless its author gave one. */
export const DECLINE_ACTION_ID = 'decline';
/** A note's one press. */
export const NOTE_DONE_ACTION_ID = 'done';

/** A merge that waits for the captain's click even on a task that may merge by itself. */
export const CAPTAIN_DECIDES = 'captain-decides';

/** What only the app's own cards may do on a click. */
export const HOST_OPS = ['restore-account', 'retry-steerwright'] as const;
export type HostOp = (typeof HOST_OPS)[number];

export const OPEN_TARGETS = ['settings', 'subscriptions', 'projects', 'devices', 'browser'] as const;
export type OpenTarget = (typeof OPEN_TARGETS)[number];

const yes = z.literal(true).optional();

const openEffectFields = {
  kind: z.literal('open'),
  target: z.enum(OPEN_TARGETS),
  /** The Settings section, where the target alone does not say it. */
  section: z.string().optional(),
  /** The row within the section. */
  item: z.string().optional(),
  /** The place is one that the home's own Settings holds. */
  fromHome: yes,
  /** A code host whose sign-in starts on arrival, such as "github.com" or "gitlab:code.example.com". */
  signIn: z.string().optional(),
  /** With "projects": choose a folder on arrival. */
  folder: yes,
  /** With "devices": make a joining link, open the form for an address, or offer to remove that computer. */
  make: z.literal('link').optional(),
  addressForm: yes,
  remove: z.string().optional(),
  /** A private site to add on arrival. */
  privateSite: z.string().optional(),
  /** With "browser": give it the sign-in that was kept for its site. */
  savedSignIn: yes,
} as const;

export const mergeEffectSchema = z.object({
  kind: z.literal('merge'),
  /** Whether the task ends with the merge. */
  after: z.enum(['close', 'continue']),
  /** The review that asked for the merge. */
  review: z.string().optional(),
  /** Merge although parts of the task are still open; they stay planned. */
  proceedWithOpen: z.boolean().optional(),
  asks_first: z.literal(CAPTAIN_DECIDES).optional(),
});
export type MergeEffect = z.infer<typeof mergeEffectSchema>;

export const settleEffectSchema = z.object({
  kind: z.literal('settle'),
  mode: z.enum(['merge', 'land', 'discard', 'done']),
  proceedWithOpen: z.boolean().optional(),
});
export type SettleEffect = z.infer<typeof settleEffectSchema>;

/** What a click on an agent's card can do besides telling its author. */
export const agentEffectSchema = z.discriminatedUnion('kind', [
  mergeEffectSchema,
  settleEffectSchema,
  z.object({ kind: z.literal('request_merge'), review: z.string() }),
  /** Sends a held outside write. */
  z.object({ kind: z.literal('request_write'), ask: z.string() }),
  z.object(openEffectFields),
]);

/** What a click does besides telling the card's author. */
export const cardEffectSchema = z.discriminatedUnion('kind', [
  ...agentEffectSchema.options,
  z.object({ kind: z.literal('host'), op: z.enum(HOST_OPS), arg: z.string().optional() }),
]);
export type CardEffect = z.infer<typeof cardEffectSchema>;

/** What a click asks of the window. */
export const shellEffectSchema = z.object({
  ...openEffectFields,
  browser: z.object({ ...taskBrowserHandleSchema.shape, taskId: z.string(), cardId: z.string() }).optional(),
});
export type ShellEffect = z.infer<typeof shellEffectSchema>;

/** Until when a choice puts the matter off: the captain's word, the close of a task, or a time. */
export const putOffUntilSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('word') }),
  z.object({ kind: z.literal('close'), task: z.string() }),
  z.object({ kind: z.literal('date'), at: z.number() }),
]);
export type PutOffUntil = z.infer<typeof putOffUntilSchema>;

/** One button of a card. */
export const cardActionSchema = z.object({
  id: z.string(),
  label: z.string(),
  /** The label where it is the app's own words; `label` is then its English. */
  labelSaid: saidSchema.optional(),
  variant: z.enum(['primary', 'secondary', 'ghost', 'danger']).optional(),
  /** The author's recommended choice. */
  default: yes,
  danger: yes,
  /** The author's own way to say no, which leaves the app's out. */
  declines: yes,
  until: putOffUntilSchema.optional(),
  effect: cardEffectSchema.optional(),
});
export type CardAction = z.infer<typeof cardActionSchema>;

/** An action as far as these readings go, so that a saved or a published one serves too. */
type WithEffect = Pick<CardAction, 'effect'>;

/** What a click merges, whichever way the action declares it. */
export function mergeEffectOf({ effect }: WithEffect): MergeEffect | undefined {
  switch (effect?.kind) {
    case 'merge':
      return effect;
    case 'settle':
      if (effect.mode !== 'merge') return undefined;
      return {
        kind: 'merge',
        after: 'close',
        ...(effect.proceedWithOpen === undefined ? {} : { proceedWithOpen: effect.proceedWithOpen }),
      };
    case 'request_merge':
      return { kind: 'merge', after: 'continue', review: effect.review };
    default:
      return undefined;
  }
}

/** Whether a card has a button that merges. */
export function cardMerges(card: { readonly actions: readonly WithEffect[] } | undefined): boolean {
  return card?.actions.some((action) => mergeEffectOf(action) !== undefined) ?? false;
}

export function settleEffectOf({ effect }: WithEffect): SettleEffect | undefined {
  return effect?.kind === 'settle' ? effect : undefined;
}
