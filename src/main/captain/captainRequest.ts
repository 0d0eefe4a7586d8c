import { z } from 'zod';
import { CARD_REPLY_MAX_CHARS, CONVERSE_TEXT_MAX_CHARS } from '../../shared/cards/limits.ts';
import { pastedFilesSchema, turnImagesSchema } from '../../shared/records/attachment.ts';
import { SAY_SECONDS, TASK_FIELDS, TASK_LANES } from './captainTerms.ts';

const task = z.string().min(1).max(256);
const project = z.string().min(1).max(256);
const rows = {
  limit: z.int().min(1).optional(),
  fields: z.array(z.enum(TASK_FIELDS)).min(1).optional(),
  /** Prints texts whole. */
  full: z.boolean().optional(),
};
const words = z.string().min(1).max(CONVERSE_TEXT_MAX_CHARS);
const cursor = z.int().min(0);

/** One thing that the captain's command asks of the app. */
export const captainAskSchema = z.discriminatedUnion('command', [
  z.object({
    command: z.literal('task-list'),
    lane: z.enum(TASK_LANES).optional(),
    project: project.optional(),
    ...rows,
  }),
  z.object({ command: z.literal('task-search'), words, ...rows }),
  z.object({ command: z.literal('task-show'), task, full: z.boolean().optional() }),
  z.object({ command: z.literal('task-crewmate'), task, full: z.boolean().optional() }),
  z.object({ command: z.literal('task-steer'), task, words }),
  z.object({ command: z.literal('task-interrupt'), task }),
  z.object({
    command: z.literal('task-press'),
    task,
    button: z.enum(['start', 'stop', 'continue', 'drop', 'queue', 'unqueue']),
  }),
  z.object({
    command: z.literal('say'),
    words: words.max(CONVERSE_TEXT_MAX_CHARS),
    /** The card in whose thread the words stand. */
    card: z.string().min(1).max(256).optional(),
    task: task.optional(),
    project: project.optional(),
    images: turnImagesSchema.optional(),
    files: pastedFilesSchema.optional(),
    waitSeconds: z.number().min(0).max(SAY_SECONDS).optional(),
  }),
  z.object({ command: z.literal('allowance') }),
  /** What changed since a number; without one, what changes next. */
  z.object({ command: z.literal('watch'), after: cursor.optional() }),
  z.object({
    command: z.literal('note'),
    text: z.string().min(1).max(CARD_REPLY_MAX_CHARS),
    requestId: z.string().min(1).max(200).optional(),
    source: z.string().min(1).max(200).optional(),
  }),
  z.object({ command: z.literal('receipts'), after: cursor.optional() }),
]);
export type CaptainAsk = z.infer<typeof captainAskSchema>;

/** What a command of the captain's posts to the local door. */
export const captainRequestSchema = z.object({
  /** The process that asks: a crewmate's own has no say here. */
  pid: z.int().positive(),
  /** Prints JSON in place of TOON. */
  json: z.boolean().optional(),
  ask: z.discriminatedUnion('command', [z.object({ command: z.literal('link') }), captainAskSchema]),
});
export type CaptainRequest = z.input<typeof captainRequestSchema>;
