import { z } from 'zod';
import { taskBrowserHandleSchema } from '../browser/taskBrowser.ts';
import { cardSchema, cardsSnapshotSchema } from '../cards/card.ts';
import { cardDraftChangeSchema, cardDraftResultSchema, cardDraftSchema } from '../cards/draft.ts';
import {
  cardFilePieceSchema,
  cardMediaPieceSchema,
  cardMediaSchema,
  pictureSaveSourceSchema,
  savedCardFileBatchSchema,
  savedCardFileSchema,
  savedCardFilesSchema,
  savedFileSchema,
} from '../cards/files.ts';
import {
  cardActResultSchema,
  cardPressSourceSchema,
  cardReplySchema,
  carriedPressSchema,
} from '../cards/press.ts';
import { cardThreadSchema, pastCardSchema } from '../cards/thread.ts';
import { FILE_NAME_MAX_CHARS } from '../records/attachment.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  hostChange,
  hostRead,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

const oneCard = z.tuple([idSchema]);
const servedFile = z.tuple([idSchema]);
const offset = z.int().min(0);
const saveName = z.string().min(1).max(FILE_NAME_MAX_CHARS);

export const cardRequests = {
  'amx:cards:list': { request: noArguments, response: cardsSnapshotSchema, ...viewsRead },
  'amx:cards:thread': { request: oneCard, response: cardThreadSchema, ...viewsRead },
  /** Card, action, source, value and submission. The last two are taken as they come. */
  'amx:cards:act': {
    request: z.tuple([
      idSchema,
      idSchema,
      cardPressSourceSchema,
      z.unknown().optional(),
      z.unknown().optional(),
    ]),
    response: cardActResultSchema,
    ...viewsChange,
  },
  'amx:cards:close': {
    request: z.tuple([idSchema, z.strictObject({ unreadable: z.boolean().optional() }).optional()]),
    response: okSchema,
    ...viewsChange,
  },
  /** Puts a card aside, or brings it back. */
  'amx:cards:minimize': {
    request: z.tuple([idSchema, z.boolean()]),
    response: okSchema,
    ...viewsChange,
  },
  /** The one press of a note: the card, whether its body was drawn, and what its field holds. */
  'amx:cards:note-done': {
    request: z.tuple([idSchema, z.boolean().nullish(), carriedPressSchema.optional()]),
    response: okSchema,
    ...viewsChange,
  },
  'amx:cards:reply': {
    request: z.tuple([idSchema, cardReplySchema, z.unknown().optional()]),
    response: cardThreadSchema,
    ...viewsChange,
  },
  /** What the captain put on a card and hasn't sent yet, as far as it changed in one window. */
  'amx:cards:draft': {
    request: z.tuple([idSchema, cardDraftChangeSchema]),
    response: cardDraftResultSchema,
    ...viewsChange,
  },
  /** The drafts of every open card. */
  'amx:cards:drafts': { request: noArguments, response: z.array(cardDraftSchema), ...viewsRead },
  /** The captain looked at an offer of a card. */
  'amx:cards:seen': { request: z.tuple([idSchema, idSchema]), response: okSchema, ...viewsChange },
  /** The captain looked at exactly this update of this opening of a card. */
  'amx:cards:seen-update': {
    request: z.tuple([idSchema, idSchema, idSchema]),
    response: okSchema,
    ...viewsChange,
  },
  /** Brings an open card forward, or answers the closed one. */
  'amx:cards:show': { request: oneCard, response: z.union([pastCardSchema, cardSchema]), ...viewsChange },
  /** Opens the page of the project that a card names, in the browser of its task. */
  'amx:cards:open-page': {
    request: oneCard,
    response: z.union([
      z.object({ browser: taskBrowserHandleSchema.extend({ taskId: z.string() }) }),
      z.object({ refusal: z.string() }),
    ]),
    ...viewsChange,
  },
  'amx:cards:show-past': { request: oneCard, response: pastCardSchema, ...viewsChange },

  'amx:cards:picture': { request: servedFile, response: cardMediaSchema.nullable(), ...viewsRead },
  'amx:cards:typeface': { request: servedFile, response: cardMediaSchema.nullable(), ...viewsRead },
  'amx:cards:data': { request: servedFile, response: cardMediaSchema.nullable(), ...viewsRead },
  'amx:cards:log': { request: servedFile, response: cardMediaSchema.nullable(), ...viewsRead },
  /** A recording's piece from a byte offset; its beginning without one. */
  'amx:cards:media': {
    request: z.tuple([idSchema, offset.optional()]),
    response: cardMediaPieceSchema.nullable(),
    ...viewsRead,
  },
  'amx:cards:file': {
    request: z.tuple([idSchema, idSchema, offset]),
    response: cardFilePieceSchema,
    ...viewsRead,
  },

  'amx:cards:save-file': {
    request: z.tuple([idSchema, idSchema]),
    response: savedCardFileSchema,
    ...hostChange,
  },
  'amx:cards:save-files': {
    request: z.tuple([idSchema, z.array(idSchema).min(1), saveName]),
    response: savedCardFileBatchSchema,
    ...hostChange,
  },
  'amx:cards:save-picture': {
    request: z.tuple([saveName, pictureSaveSourceSchema]),
    response: savedFileSchema,
    ...hostChange,
  },
  'amx:cards:saved-files': { request: oneCard, response: savedCardFilesSchema, ...hostRead },
  'amx:cards:open-saved-file': {
    request: z.tuple([idSchema, idSchema]),
    response: z.object({ outcome: z.enum(['opened', 'shown', 'missing']) }),
    ...hostRead,
  },
  /** The card whose notification the person clicked, answered once. */
  'amx:cards:take-notified': {
    request: noArguments,
    response: z.object({ cardId: z.string().nullable() }),
    ...hostRead,
  },
  /** Opens the cards in a small window of their own, which takes over the words of the main message unless it is open already. */
  'amx:overlay:open': {
    request: z.tuple([z.object({ cardId: z.string().nullable(), text: z.string() })]),
    response: z.object({ lent: z.boolean() }),
    ...hostRead,
  },
  /** The words in that window's message, as they are now. */
  'amx:overlay:keep': { request: z.tuple([z.string()]), response: okSchema, ...hostRead },
  /** What that window opens with: the card to show first, and the words that it was lent. */
  'amx:overlay:start': {
    request: noArguments,
    response: z.object({ cardId: z.string().nullable(), lent: z.object({ text: z.string() }).nullable() }),
    ...hostRead,
  },
} as const satisfies RequestDeclarations;

export const cardPushes = {
  'amx:cards': { payload: cardsSnapshotSchema, surface: 'core' },
  'amx:cards:thread': { payload: cardThreadSchema, surface: 'core' },
  /** Words that the cards' own window was lent, and had not sent when it closed. */
  'amx:overlay:returned': { payload: z.object({ text: z.string() }), surface: 'host' },
  /** A card's draft after each change that was taken. */
  'amx:cards:draft': { payload: cardDraftSchema, surface: 'core' },
  /** The person clicked the notification of a card. */
  'amx:cards:notified': { payload: z.object({}), surface: 'host' },
} as const satisfies PushDeclarations;
