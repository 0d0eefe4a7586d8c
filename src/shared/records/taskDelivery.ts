import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import { batchStatusSchema } from './batch.ts';
import {
  checkReadingSchema,
  checkTargetSchema,
  ciObservationSchema,
  ciRepairSchema,
  mainChecksSchema,
  runWatchSchema,
} from './changeChecks.ts';
import { changePresentationRecordSchema } from './changeStory.ts';
import { holdOverrideSchema } from './holdOverride.ts';
import { liveValidationSchema } from './liveValidation.ts';
import { changeReadingSchema, mergeAuthorizationSchema } from './mergeApproval.ts';
import { mergeReviewSchema } from './mergeReview.ts';

const text = z.string().optional();
const time = z.number().optional();
const flag = z.boolean().optional();
/** A sub-record whose inner fields belong to the area that writes it; they are kept whole. */
const record = z.looseObject({}).optional();

/** A change's checks as last read. */
export const CHECK_STATES = ['green', 'red', 'pending', 'merged'] as const;

export const ciWatchSchema = z.looseObject({
  head: z.string(),
  since: z.number(),
  nextAt: time,
  tries: z.number().optional(),
});

export const captainWaitSchema = z.looseObject({ at: z.number(), cardId: text, reason: text });

/** A yes that the captain gave: the words shown, what it covers and the card it was given on. */
export const captainAllowanceSchema = z.looseObject({
  words: z.string(),
  covers: z.string(),
  card: text,
  at: z.number(),
  revision: z.number().optional(),
});

/** What came of an outside write: "unknown" where it left and its answer never came. */
const writeOutcomeSchema = z.discriminatedUnion('kind', [
  /** What isn't sent over HTTP has no status. */
  z.looseObject({
    kind: z.literal('answered'),
    status: z.number().optional(),
    requestId: z.string().nullable().optional(),
  }),
  /** `confirming`: what the service asks the captain first. */
  z.looseObject({ kind: z.literal('refused'), why: z.string(), confirming: text }),
  z.looseObject({ kind: z.literal('unknown'), why: z.string() }),
]);
export type WriteOutcome = z.infer<typeof writeOutcomeSchema>;

/** Outcomes were bare words once. */
function readWriteOutcome(saved: unknown): unknown {
  return typeof saved === 'string' ? { kind: 'unknown', why: saved } : saved;
}

/** An outside call that waits for the captain's approval; each kind has fields of its own. */
export const writeAskSchema = z.looseObject({
  id: z.string(),
  kind: text,
  /** What the captain chose for it, kept with the click: a call that the app's end cut off before it left still leaves. */
  choice: text,
  /** When it was taken to be sent: it is never sent again, whatever became of it. */
  takenAt: time,
  outcome: z.preprocess(readWriteOutcome, writeOutcomeSchema.optional()),
});
export type WriteAsk = z.infer<typeof writeAskSchema>;

export const completionOfferSchema = z.looseObject({
  cardId: z.string(),
  offerId: text,
  headSha: text,
  presentationRevision: z.number().optional(),
});

/** A task that was filed when the change was merged. */
const filedStepSchema = z.looseObject({ id: text, key: z.string(), title: z.string() });
export type FiledAfterMergeStep = z.infer<typeof filedStepSchema>;

export const cardRefusalSchema = z.looseObject({
  at: z.number(),
  title: z.string(),
  reason: z.string(),
  why: z.string(),
});

export const captainActionSchema = z.looseObject({
  state: z.enum(['ready', 'deferred', 'confirmed', 'checked']),
  generation: z.number().optional(),
  shownGeneration: z.number().optional(),
  completedAt: time,
  requirements: z
    .array(
      z.looseObject({
        label: text,
        completion: z.enum(['manual', 'device-version']).optional(),
        corrections: z.array(z.looseObject({ label: text, reason: text })).optional(),
      }),
    )
    .optional(),
});

/** The groups in which the record is saved, each written by its own operation so that a write touches it alone. */
const grouped = {
  evidence: {
    mode: text,
    validationHead: text,
    prUrl: text,
    prNumber: z.number().optional(),
    changeLabel: text,
    landedMode: text,
    mergedAt: time,
    reviewVerdict: text,
    reviewRisk: text,
    /** The review that gave the verdict. */
    reviewFrom: text,
    reviewSha: text,
    reviewCarrySha: text,
    commentCursor: text,
  },
  checks: {
    headSha: text,
    ci: z.enum(CHECK_STATES).optional(),
    ciAt: time,
    /** When the first check started and the last one ended, by the code host's own times. */
    ciStartedAt: time,
    ciFinishedAt: time,
    checks: checkReadingSchema.optional(),
    checkTarget: checkTargetSchema.optional(),
    ciWatch: ciWatchSchema.optional(),
    ciObservation: ciObservationSchema.optional(),
    ciRepair: ciRepairSchema.optional(),
    mainChecks: mainChecksSchema.optional(),
    runWatches: z.array(runWatchSchema).optional(),
    checkBack: z.looseObject({ at: z.number(), until: time, waitingFor: text }).optional(),
    liveValidation: liveValidationSchema.optional(),
  },
  permissions: {
    cardRefusal: cardRefusalSchema.optional(),
    mergeOrder: record,
    requiredActionOffer: record,
    mergeReviews: z.array(mergeReviewSchema).optional(),
    mergeAuthorization: mergeAuthorizationSchema.optional(),
    /** What the change did at the approved version and at each repaired one. */
    versionReadings: z.array(changeReadingSchema).optional(),
    override: holdOverrideSchema.optional(),
    captainAllowances: z.array(captainAllowanceSchema).optional(),
    writeAsks: z.array(writeAskSchema).optional(),
    readerHolds: z.array(z.looseObject({ what: z.string(), at: z.number() })).optional(),
    sentComments: z.array(z.union([z.string(), z.number()])).optional(),
  },
  stories: {
    /** The story of the task's current change, and those of its other branches. */
    presentation: changePresentationRecordSchema.optional(),
    presentations: z.record(z.string(), changePresentationRecordSchema).optional(),
  },
  course: {
    captainWait: captainWaitSchema.optional(),
    captainAction: captainActionSchema.optional(),
    completionOffers: z.array(completionOfferSchema).optional(),
    mergeClick: z.looseObject({ cardId: z.string(), offerId: text }).optional(),
    afterMergeSteps: z.array(filedStepSchema).optional(),
    /** The ids of the tasks that existed before the merge and were set going by it. */
    afterMergeSetGoing: z.array(z.string()).optional(),
    servedWakes: z.union([z.array(z.string()), z.looseObject({})]).optional(),
    /** Where the change stands in its project's batches. */
    queueStatus: batchStatusSchema.optional(),
    /** The policies as they stood when the task closed. */
    closedPolicies: record,
    /** Whether a passed review covers the change; worked out for views, never saved. */
    reviewCovers: flag,
  },
} as const;

export type DeliveryGroup = keyof typeof grouped;
export const DELIVERY_FIELDS_BY_GROUP = {
  evidence: fieldNames(grouped.evidence),
  checks: fieldNames(grouped.checks),
  permissions: fieldNames(grouped.permissions),
  stories: fieldNames(grouped.stories),
  course: fieldNames(grouped.course),
} as const satisfies Record<DeliveryGroup, readonly string[]>;

/**
 * Everything known of the change that a task delivers. Open: a field that this build does not know is kept as
 * it was saved.
 */
export const taskDeliverySchema = z.looseObject({
  ...grouped.evidence,
  ...grouped.checks,
  ...grouped.permissions,
  ...grouped.stories,
  ...grouped.course,
});
export type TaskDelivery = z.infer<typeof taskDeliverySchema>;
export type DeliveryFactsOf<Group extends DeliveryGroup> = Partial<
  Pick<TaskDelivery, (typeof DELIVERY_FIELDS_BY_GROUP)[Group][number]>
>;
export type CompletionOffer = z.infer<typeof completionOfferSchema>;
export type CiWatch = z.infer<typeof ciWatchSchema>;
export type CaptainAllowance = z.infer<typeof captainAllowanceSchema>;
export type CaptainAction = z.infer<typeof captainActionSchema>;

/** The largest parts of a long record; every view that shows them reads them another way. */
const LEFT_OUT_OF_VIEWS = [
  'presentation',
  'presentations',
  'liveValidation',
  'ciRepair',
  'closedPolicies',
] as const;

/** What a board row and a task's record send of the delivery. */
export function deliveryViewOf(delivery: TaskDelivery | null | undefined): TaskDelivery | null {
  if (!delivery) return null;
  const view = { ...delivery };
  for (const field of LEFT_OUT_OF_VIEWS) delete view[field];
  return Object.keys(view).length === 0 ? null : view;
}

/** The label of a task's own pull request that may still be open; nothing for one that is known to be merged. */
export function openPullLabel(delivery: TaskDelivery | null | undefined): string | undefined {
  const { prNumber, changeLabel, ci } = delivery ?? {};
  return prNumber === undefined || ci === 'merged' ? undefined : (changeLabel ?? `#${prNumber}`);
}
