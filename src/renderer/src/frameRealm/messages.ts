import { z } from 'zod';
import type { NoteTarget } from '../../../shared/cardMarkup/notePlacement.ts';
import type { CardAnswer } from '../../../shared/cards/answers.ts';
import { offeredKeySchema } from '../../../shared/keyboard/typing.ts';
import type { ReadTransfer } from '../../../shared/reads/readTransfer.ts';
import { netRequestSchema } from '../../../shared/records/netRequest.ts';
import type { Span } from '../common/shownText.ts';
import {
  FOUND_TEXT_MAX_CHARS,
  FRAME_MAX_PICTURES,
  FRAME_PICTURE_ALT_MAX,
  FRAME_PICTURE_SOURCE_MAX,
  LINKED_ENTRIES_MAX,
  LINKED_KEYS_MAX,
  POINTED_EXCERPT_MAX_CHARS,
  TASK_KEY_MAX_CHARS,
} from './limits.ts';

/** What a frame's document and its window tell each other; both sides drop whatever names another version. */
export const FRAME_BRIDGE_VERSION = 2;

/** Every reason with which a request of a frame is refused. The words beside it are for the frame's own code. */
export const FRAME_ERROR_CODES = [
  'bad_request',
  'bad_args',
  'read_unknown',
  'read_not_declared',
  'read_failed',
  'capability_not_granted',
  'too_many_subscriptions',
  'too_many_in_flight',
  'action_not_declared',
  'value_too_large',
  'fetch_failed',
  'timeout',
  'store_failed',
  'data_failed',
] as const;
export type FrameErrorCode = (typeof FRAME_ERROR_CODES)[number];

/** Each document of a frame names itself, so that what an earlier one still says is known for what it is. */
const fromDocument = z.object({ zw: z.literal(FRAME_BRIDGE_VERSION), document: z.string().optional() });
const answerTo = fromDocument.extend({ seq: z.int() });
const taskKey = z.string().max(TASK_KEY_MAX_CHARS);
const entryId = z.string().min(1).max(TASK_KEY_MAX_CHARS);

/** A box in a document, in its own pixels, and how wide the document is in them. */
const framePlaceSchema = z.object({
  top: z.number(),
  right: z.number(),
  bottom: z.number(),
  left: z.number(),
  width: z.number().positive(),
});
export type FramePlace = z.infer<typeof framePlaceSchema>;

const characters = z.int().min(0);
/** A part of a document that was pointed at, by where it starts in the markup; `span` when it was words of it. */
const pointedTargetSchema = z.object({
  start: characters,
  excerpt: z.string().max(POINTED_EXCERPT_MAX_CHARS),
  span: z.object({ from: characters, to: characters, endPart: characters.optional() }).optional(),
});
export type PointedTarget = z.infer<typeof pointedTargetSchema>;

/** A picture that a document shows. */
const framePictureSchema = z.object({
  src: z.string().max(FRAME_PICTURE_SOURCE_MAX),
  alt: z.string().max(FRAME_PICTURE_ALT_MAX),
  /** It is a drawing in the markup, made a picture. */
  drawing: z.boolean().optional(),
  /** It is no control, although its body has a script: it stands for a drawing that lives. */
  asked: z.boolean().optional(),
  /** Where the part starts that it stands in. */
  start: characters.optional(),
});
export type FramePicture = z.infer<typeof framePictureSchema>;

export const frameMessageSchema = z.discriminatedUnion('type', [
  /** The document is there and hears what the window says. */
  fromDocument.extend({ type: z.literal('ready') }),
  /** Its own request, which `frameRequestSchema` reads. */
  fromDocument.extend({ type: z.literal('request'), id: z.union([z.string(), z.number()]) }).loose(),
  /** A key that it didn't type with. */
  fromDocument.extend({ type: z.literal('key'), press: offeredKeySchema }),
  fromDocument.extend({
    type: z.literal('resize'),
    height: z.number(),
    width: z.number(),
    /** Its typefaces and pictures are there. */
    initialized: z.boolean(),
    held: z.boolean().optional(),
    /** A script of its own draws in it. */
    live: z.boolean(),
  }),
  /** The pointer is pressed in it, or let go. */
  fromDocument.extend({ type: z.literal('pointer'), pressed: z.boolean() }),
  /** An address that the person pressed. */
  fromDocument.extend({ type: z.literal('link'), href: z.string() }),
  /** Words that the person wants to begin a message with. */
  fromDocument.extend({ type: z.literal('draft'), words: z.string() }),
  /** The answers given in it have changed. */
  fromDocument.extend({ type: z.literal('answers'), reading: z.unknown() }),
  /** What may be keys of tasks in its words, in their order. */
  fromDocument.extend({ type: z.literal('task-keys'), keys: z.array(taskKey).max(LINKED_KEYS_MAX) }),
  /** The person pressed a linked key, or the pointer came to rest on it or left it. */
  fromDocument.extend({
    type: z.literal('task'),
    gesture: z.enum(['open', 'rest', 'leave']),
    key: taskKey,
    place: framePlaceSchema.optional(),
  }),
  /** What may be ids of knowledge in its words, in their order. */
  fromDocument.extend({ type: z.literal('entry-ids'), ids: z.array(entryId).max(LINKED_ENTRIES_MAX) }),
  /** The person pressed a linked one. */
  fromDocument.extend({ type: z.literal('entry'), id: entryId }),
  /** Someone who points at parts of it pressed one, or selected words. */
  fromDocument.extend({
    type: z.literal('pointed'),
    target: pointedTargetSchema,
    place: framePlaceSchema,
    words: z.boolean(),
  }),
  /** The person pressed one of its pictures. */
  fromDocument.extend({
    type: z.literal('picture'),
    index: characters,
    pictures: z.array(framePictureSchema).max(FRAME_MAX_PICTURES),
  }),
  /** The person pressed a recording's button to play it. */
  fromDocument.extend({ type: z.literal('demo'), src: z.string() }),
  /** The person wants one of its parts to fill the window, or no longer. */
  fromDocument.extend({ type: z.literal('expand'), expanded: z.boolean() }),
  answerTo.extend({ type: z.literal('pong') }),
  /** The words that it shows. */
  answerTo.extend({ type: z.literal('find-text'), text: z.string().max(FOUND_TEXT_MAX_CHARS) }),
  answerTo.extend({ type: z.literal('find-shown'), place: framePlaceSchema.optional() }),
  answerTo.extend({ type: z.literal('collected'), reading: z.unknown() }),
  answerTo.extend({ type: z.literal('questioned'), landed: z.enum(['question', 'end', 'none']) }),
  answerTo.extend({ type: z.literal('revealed'), found: z.boolean() }),
]);
export type FrameMessage = z.infer<typeof frameMessageSchema>;
export type FrameMessageOf<Type extends FrameMessage['type']> = Extract<
  FrameMessage,
  { readonly type: Type }
>;

/** Where a step through the questions of a body led: to one, past the last, or nowhere, since it asks none. */
export type QuestionLanding = FrameMessageOf<'questioned'>['landed'];

export const frameRequestSchema = z.discriminatedUnion('verb', [
  z.strictObject({
    verb: z.literal('subscribe'),
    sub: z.number(),
    read: z.string(),
    args: z.record(z.string(), z.unknown()).default({}),
  }),
  z.strictObject({ verb: z.literal('unsubscribe'), sub: z.number() }),
  z.strictObject({ verb: z.literal('action'), action: z.string(), value: z.unknown().optional() }),
  z.strictObject({ verb: z.literal('data'), src: z.string() }),
  /** What is asked of the store is read once it is known whose it is. */
  z.strictObject({ verb: z.literal('store'), ask: z.unknown() }),
  z.strictObject({ verb: z.literal('fetch'), alias: z.string(), request: netRequestSchema }),
]);
export type FrameRequest = z.infer<typeof frameRequestSchema>;

export interface QuestionStep {
  readonly step: 1 | -1;
  /** Go only to questions without an answer. */
  readonly unpicked: boolean;
  /** Go on round past either end. */
  readonly wrap: boolean;
  /** Begin again before the first question. */
  readonly restart: boolean;
  /** The step came from a key, and the focus follows it. */
  readonly keyboard: boolean;
}

/** An entry of knowledge that a document names, in the window's words. */
export interface LinkedEntry {
  readonly id: string;
  /** What it says. */
  readonly label: string;
  /** Somebody checked it with evidence: it holds, or it doesn't. */
  readonly standing?: 'ok' | 'warn';
  /** The word that marks one which no longer counts. */
  readonly retired?: string;
}

/** What the window tells a document. */
export type WindowMessage =
  | { readonly type: 'response'; readonly id: string | number; readonly ok: true; readonly result?: unknown }
  | {
      readonly type: 'response';
      readonly id: string | number;
      readonly ok: false;
      readonly error: { readonly code: FrameErrorCode; readonly message: string };
    }
  /** A read that the document holds has a value, or fails for now. */
  | ({ readonly type: 'value'; readonly sub: number } & ReadTransfer)
  | {
      readonly type: 'read-failed';
      readonly sub: number;
      readonly error: { readonly code: FrameErrorCode; readonly message: string };
    }
  /** A key of the document's own store holds something else than before. */
  | { readonly type: 'store'; readonly key: string }
  | { readonly type: 'theme'; readonly theme: 'dark' | 'light'; readonly colors?: string }
  | { readonly type: 'state'; readonly state: unknown }
  | { readonly type: 'width'; readonly width: string }
  /** A document that was drawn ahead is shown now, or waits again. */
  | { readonly type: 'held'; readonly held: boolean }
  | { readonly type: 'move'; readonly key: string }
  | { readonly type: 'ping'; readonly seq: number }
  /** What its questions are answered with. The first one comes with its birth, and from then on it tells its own. */
  | { readonly type: 'fill'; readonly answers: readonly CardAnswer[] }
  /** Which of the keys that it names are tasks. */
  | { readonly type: 'task-keys'; readonly keys: readonly string[] }
  /** Which of the ids that it names are entries of knowledge. */
  | { readonly type: 'entries'; readonly entries: readonly LinkedEntry[] }
  /** What the window does for it: it opens pictures that are pressed, and lets parts fill it by switches of that name. */
  | {
      readonly type: 'caps';
      readonly pictures: boolean;
      readonly expand?: { readonly more: string; readonly less: string };
    }
  | { readonly type: 'expanded'; readonly expanded: boolean }
  /** Whether the person points at parts of it, and where notes are. What the notes say never comes here. */
  | {
      readonly type: 'annotation';
      readonly document: string;
      readonly mode: boolean;
      readonly queued: readonly NoteTarget[];
      readonly current?: NoteTarget;
      readonly focus: boolean;
      readonly clear: boolean;
    }
  | { readonly type: 'find-read'; readonly seq: number }
  /** What was found in the words of that read. */
  | { readonly type: 'find-mark'; readonly read: number; readonly spans: readonly Span[] }
  /** Shows one match of that read apart from the others, or none. */
  | {
      readonly type: 'find-show';
      readonly seq: number;
      readonly read: number;
      readonly match: number | null;
      readonly inSight: boolean;
    }
  | { readonly type: 'find-end' }
  | { readonly type: 'collect'; readonly seq: number; readonly focusUnpicked: boolean }
  | ({ readonly type: 'question'; readonly seq: number } & QuestionStep)
  | {
      readonly type: 'reveal';
      readonly seq: number;
      readonly document: string;
      readonly offerId: string;
      readonly start: number;
      readonly keyboard: boolean;
      /** Words of the part. */
      readonly span?: NoteTarget['span'];
    };
export type WindowMessageOf<Type extends WindowMessage['type']> = Extract<
  WindowMessage,
  { readonly type: Type }
>;
