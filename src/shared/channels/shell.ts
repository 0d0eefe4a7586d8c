import { z } from 'zod';
import { PANEL_COMMAND_ID_MAX } from '../keyboard/commands.ts';
import { offeredKeySchema } from '../keyboard/typing.ts';
import {
  CHOSEN_FILES_MAX,
  chosenFileSchema,
  droppedPathSchema,
  FILE_PATH_MAX_CHARS,
} from '../records/attachment.ts';
import { CREW_WORDS, firstRunViewSchema } from '../records/firstRun.ts';
import { keyChordSchema } from '../records/keymap.ts';
import { CLIP_MAX_CHARS, speechModelStateSchema, voiceKeySchema } from '../records/voice.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  homeChange,
  homeRead,
  hostChange,
  hostRead,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

export const healthcheckSchema = z.object({
  ok: z.literal(true),
  version: z.string(),
  platform: z.string(),
  protocolVersion: z.string(),
  /** Open: a name this build does not know is kept. */
  capabilities: z.array(z.string()),
  /** The named changes of the contract that the home speaks. */
  changes: z.array(z.string()).default([]),
});

const presenceSchema = z.object({ startAtLogin: z.boolean(), showInDock: z.boolean() });
/** The most commands that the panels of a window bring. */
const PANEL_COMMANDS_OFFERED_MAX = 2_000;
const panelIdPart = z.string().max(PANEL_COMMAND_ID_MAX / 2);
const panelCommandOfferSchema = z.strictObject({
  id: z.templateLiteral(['panel:', panelIdPart, ':', panelIdPart]),
  suggestedKey: z.string().optional(),
});
const url = z.object({ url: z.string() });
/** The folder that a dialog opens in. */
const startAt = z.tuple([z.string().max(FILE_PATH_MAX_CHARS).nullish()]);

export const shellRequests = {
  'amx:app:healthcheck': { request: noArguments, response: healthcheckSchema, ...viewsRead },
  'amx:app:first-run': { request: noArguments, response: firstRunViewSchema, ...viewsRead },
  /** The stage taught a word of the crew. */
  'amx:app:note-crew-word': {
    request: z.tuple([z.enum(CREW_WORDS)]),
    response: firstRunViewSchema,
    ...viewsChange,
  },
  /** Answers once every push that the core sent before it has reached the window. */
  'amx:app:fence': { request: noArguments, response: okSchema, ...hostRead },
  'amx:app:open-external': { request: z.tuple([z.string()]), response: okSchema, ...hostRead },
  'amx:app:open-runbook-folder': {
    request: z.tuple([idSchema.nullish()]),
    response: okSchema,
    ...hostRead,
  },
  'amx:app:choose-file': { request: startAt, response: z.string().nullable(), ...hostRead },
  'amx:app:choose-folder': { request: startAt, response: z.string().nullable(), ...hostRead },
  'amx:files:choose': {
    request: noArguments,
    response: z.array(chosenFileSchema).max(CHOSEN_FILES_MAX).nullable(),
    ...hostRead,
  },
  /** What lies where a dropped file came from; null for a file that came from no place on disk. */
  'amx:files:place': {
    request: z.tuple([z.string().max(FILE_PATH_MAX_CHARS).nullable()]),
    response: droppedPathSchema,
    ...hostRead,
  },
  /** Starts this computer's own steerwright in the window; false when that is not offered now. */
  'amx:app:start-here': { request: noArguments, response: z.boolean(), ...hostChange },
  /** Starts the command run beside the window again; false when that is not offered now. */
  'amx:app:restart-command': { request: noArguments, response: z.boolean(), ...hostChange },
  'amx:app:quit': { request: noArguments, response: okSchema, ...hostChange },
  'amx:presence:get': { request: noArguments, response: presenceSchema, ...homeRead },
  'amx:presence:set': {
    request: z.tuple([z.strictObject(presenceSchema.shape)]),
    response: presenceSchema,
    ...homeChange,
  },
  /** While the keyboard settings record a key, every press goes to them alone. */
  'amx:keyboard:record': { request: z.tuple([z.boolean()]), response: okSchema, ...hostRead },
  /** A press that a document did not type with: its own, or one of the frame of that name. */
  'amx:keyboard:offer': {
    request: z.tuple([offeredKeySchema, z.string().nullable()]),
    response: okSchema,
    ...hostRead,
  },
  /** The commands that the panels of this window bring now, each with the key that it would like. */
  'amx:keyboard:panels': {
    request: z.tuple([z.array(panelCommandOfferSchema).max(PANEL_COMMANDS_OFFERED_MAX)]),
    response: okSchema,
    ...hostRead,
  },
  /** Whether the system lets the app hear the microphone, read without asking the person. */
  'amx:voice:mic-access': {
    request: noArguments,
    response: z.object({ access: z.enum(['granted', 'denied', 'restricted', 'not-determined', 'unknown']) }),
    ...hostRead,
  },
  /** Whether this computer can hear speech, which its own program answers. */
  'amx:voice:state': { request: noArguments, response: speechModelStateSchema, ...hostRead },
  'amx:voice:fetch-model': { request: noArguments, response: okSchema, ...hostRead },
  /** Loads the model ahead of the first clip. */
  'amx:voice:prepare': { request: noArguments, response: okSchema, ...hostRead },
  /** Samples of 16 bits, the low byte first, as base64. */
  'amx:voice:transcribe': {
    request: z.tuple([z.string().max(CLIP_MAX_CHARS)]),
    response: z.object({ text: z.string() }),
    ...hostRead,
  },
  'amx:voice:ensure-model': { request: noArguments, response: okSchema, ...homeChange },
} as const satisfies RequestDeclarations;

export const shellPushes = {
  /** A page to open on the computer that shows the captain's screen. */
  'amx:app:open-page': { payload: url, surface: 'core' },
  /** A sign-in page, with the port on this computer that waits for its answer. */
  'amx:app:sign-in-page': {
    payload: url.extend({ id: z.string(), port: z.int() }),
    surface: 'core',
  },
  'amx:app:sign-in-ended': { payload: z.object({ id: z.string() }), surface: 'core' },
  'amx:window:captain-on-phone': { payload: z.object({}), surface: 'core' },
  /** The id of a command whose key was pressed; never the key, never anything typed. */
  'amx:keyboard:command': { payload: z.object({ command: z.string() }), surface: 'host' },
  /** A modifier by its place on the keyboard; of any other key only that one was pressed. */
  'amx:voice:key': { payload: voiceKeySchema, surface: 'host' },
  /** A press while the keyboard settings record a key. */
  'amx:keyboard:recorded': { payload: offeredKeySchema, surface: 'host' },
  /** The keys that would finish the two-key shortcut just begun; none once it ended. */
  'amx:keyboard:next-keys': {
    payload: z.object({ keys: z.array(z.object({ key: keyChordSchema, command: z.string() })) }),
    surface: 'host',
  },
} as const satisfies PushDeclarations;
