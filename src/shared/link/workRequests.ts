import { z } from 'zod';
import { cardPictureSchema, cardSchema, liveAttachmentSchema, riskDeclarationSchema } from '../cards/card.ts';
import { type RequestDeclarations, workChange, workRead } from '../channels/declaration.ts';
import { reportCheckBackSchema, workWaitSchema } from '../records/taskReport.ts';
import { placedEventRecordSchema } from './placedSession.ts';
import { asked, placedFileNameSchema } from './placedWork.ts';

/** What a tool was sent, handed on as it is. Its owner at home judges it, as it does for a crewmate there. */
const input = z.record(z.string(), z.unknown());

/** What the home answers a tool, in words for the model. */
const answered = z.object({ ok: z.literal(true), text: z.string() });

/**
 * The files of the working copy that a call names, as the crewmate wrote them, and what their copies in the task's `evidence` folder are
 * called. The home copies that folder before it carries the call out, and reads the copies in their place.
 */
const copied = z.record(z.string().max(4096), placedFileNameSchema).optional();

const words = z.string();
const card = cardSchema.shape;

/** A card as the crewmate's tool there has built it. The home lets it through the same checks again. */
export const emittedCardSchema = z.strictObject({
  ...{ title: card.title, body: card.body, actions: card.actions },
  id: z.string().optional(),
  width: z.enum(['wide', 'full']).optional(),
  ...{
    holdsPlace: card.holdsPlace,
    presentationRevision: card.presentationRevision,
    sinceSeen: card.sinceSeen,
  },
  riskDeclaration: riskDeclarationSchema.optional(),
  ...{ taskId: card.taskId, reviewTaskId: card.reviewTaskId, relatedTaskIds: card.relatedTaskIds },
  ...{ answering: card.answering, allows: card.allows, validationDecision: card.validationDecision },
  attachment: liveAttachmentSchema.optional(),
  /** Their copies lie in the task's `cards` folder, which the home copies first. */
  pictures: z.array(cardPictureSchema).optional(),
  expectedRevision: z.string().optional(),
});

const declaredSchema = z.strictObject({
  finished: z.boolean().optional(),
  wait: z.strictObject({ reason: words, cardId: words.optional() }).optional(),
  needsSteerwright: words.optional(),
  checkBack: reportCheckBackSchema.optional(),
  workWait: workWaitSchema.optional(),
  recoveryWays: z
    .array(
      z.strictObject({
        ...{ action: words, approach: words, evidence: words, nextFact: words },
        ...{ hold: words.optional(), basis: words.optional() },
      }),
    )
    .optional(),
  responses: z.array(z.strictObject({ requestId: words, responseId: words, status: words })).optional(),
  result: z.unknown().optional(),
  validation: input.optional(),
});

/** A tool whose call crosses as it was made. */
const called = { request: asked({ input }), response: answered, ...workChange };
const calledWithFiles = { request: asked({ input, copied }), response: answered, ...workChange };

/**
 * What only a computer that runs work asks: the calls of its crewmates' tools, each under its own name, and what it tells of them. Each
 * has an id, by which the home answers a repeated one as it did the first time. It waits for the home for as long as its
 * asker does; a refusal is a rejection, whose words the crewmate reads.
 */
export const workRequests = {
  /**
   * The task's events after the home's `through`, in order, or none: asked at each contact as well, so that the home can say what it
   * lacks. Records that it has already are skipped, and so are those behind a gap. `through` is the last number that the home has; the next records follow from there, also where it fell. `kept`
   * is the last one that it has made durable, and moves only with the end of a turn: that computer forgets those. It is
   * never answered from the ledger, and its call id says nothing.
   */
  'amx:work:events': {
    request: asked({ records: z.array(placedEventRecordSchema).max(1000) }),
    response: z.object({ through: z.int().nonnegative(), kept: z.int().nonnegative() }),
    ...workChange,
  },
  'amx:work:tasks': {
    request: asked({ input }),
    response: z.object({
      rows: z.array(input),
      total: z.int().nonnegative(),
      page: z
        .object({
          field: words,
          offset: z.int(),
          nextOffset: z.int().nullable(),
          length: z.int(),
          text: words,
        })
        .optional(),
      projects: z
        .array(
          z.object({
            key: words,
            name: words,
            folder: words.optional(),
            repos: z.array(z.object({ name: words, folder: words })).optional(),
          }),
        )
        .optional(),
    }),
    ...workRead,
  },
  'amx:work:report': {
    request: asked({
      text: words,
      summary: words.optional(),
      declared: declaredSchema.optional(),
      files: z.array(words).optional(),
      copied,
    }),
    response: answered,
    ...workChange,
  },
  'amx:work:progress': {
    request: asked({
      text: words,
      plan: z
        .array(
          z.strictObject({
            label: words,
            short: words.optional(),
            state: words,
          }),
        )
        .optional(),
    }),
    response: answered,
    ...workChange,
  },
  'amx:work:followup': {
    request: asked({ title: words, goal: words, why: words, blocksMe: z.boolean() }),
    response: answered,
    ...workChange,
  },
  /** Answers the card's id. */
  'amx:work:card': { request: asked({ card: emittedCardSchema }), response: answered, ...workChange },
  'amx:work:card-refused': {
    request: asked({ refusal: z.strictObject({ title: words, reason: words, why: words }) }),
    response: answered,
    ...workChange,
  },
  'amx:work:close-card': called,
  'amx:work:reply': called,
  /** Without an input it only reads. */
  'amx:work:check-change': { ...called, request: asked({ input: input.optional() }) },
  'amx:work:prepare-change': calledWithFiles,
  'amx:work:open-change': called,
  'amx:work:show-merge-card': calledWithFiles,
  'amx:work:read-workflow': { ...called, ...workRead },
  /** What it saves is brought there before the answer, which names it by its place there. */
  'amx:work:download-artifact': called,
  'amx:work:github-read': { ...called, ...workRead },
  'amx:work:github-write': calledWithFiles,
  'amx:work:knowledge': calledWithFiles,
  /** A job of the crewmate's shell has ended. Its call id is "job:" and the job's id, so that it wakes the crewmate once. */
  'amx:work:job-exit': {
    request: asked({
      exit: z.strictObject({
        jobId: words,
        command: words,
        /** Null where nobody saw it end. */
        exitCode: z.int().nullable(),
        durationMs: z.number().nonnegative(),
        tail: words,
        /** It didn't end by itself: the app there closed, the client let go of it, or that computer went down. */
        interrupted: z.enum(['quit', 'client', 'crash']).optional(),
      }),
    }),
    response: z.object({ ok: z.literal(true) }),
    ...workChange,
  },
} as const satisfies RequestDeclarations;
