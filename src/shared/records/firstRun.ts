import { z } from 'zod';

/** What an install has lived through, each stamped once. */
export const firstRunRecordSchema = z.object({
  /** Consumed: the welcome card was made. Skipped: the captain wrote before it could be. Both are final. */
  welcomeState: z.enum(['pending', 'consumed', 'skipped']),
  /** Kept after the card is gone. */
  welcomeCardId: z.string().nullable(),
  welcomedAt: z.number().nullable(),
  firstTurnAt: z.number().nullable(),
  /** When the stage taught the crew words "working" and "idle". */
  workingWordAt: z.number().nullable(),
  idleWordAt: z.number().nullable(),
  thirdCrewmateDoneAt: z.number().nullable(),
});
export type FirstRunRecord = z.infer<typeof firstRunRecordSchema>;

export const NEW_FIRST_RUN: FirstRunRecord = {
  welcomeState: 'pending',
  welcomeCardId: null,
  welcomedAt: null,
  firstTurnAt: null,
  workingWordAt: null,
  idleWordAt: null,
  thirdCrewmateDoneAt: null,
};

/** A connection of the person's own that must be checked again before the steerwright can think with it. */
export const freshCheckSchema = z.object({
  accountId: z.string(),
  label: z.string(),
  models: z.array(z.string()),
});
export type FreshCheck = z.infer<typeof freshCheckSchema>;

export const firstRunViewSchema = firstRunRecordSchema.extend({
  /** The steerwright has no model yet that it can answer with. */
  gateOpen: z.boolean(),
  /** Named by the gate instead of asking for a subscription. */
  freshCheck: freshCheckSchema.optional(),
  /** Nothing was ever done in this install. */
  untouched: z.boolean(),
});
export type FirstRunView = z.infer<typeof firstRunViewSchema>;

/** What a window holds before its first read. */
export const EMPTY_FIRST_RUN: FirstRunView = { ...NEW_FIRST_RUN, gateOpen: false, untouched: false };

export const CREW_WORDS = ['working', 'idle'] as const;
export type CrewWord = (typeof CREW_WORDS)[number];
