import { z } from 'zod';
import { deviceKindSchema, deviceViewSchema, nearbyMacsSchema } from '../records/device.ts';
import { repoViewSchema } from '../records/repo.ts';
import { joinResultSchema, thisMacSchema } from '../records/thisMac.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  hostChange,
  hostRead,
  type PushDeclarations,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

/** A link for one device. Whoever holds its text can join with it. */
export const inviteSchema = z.object({
  id: z.string(),
  kind: deviceKindSchema,
  expiresAt: z.number(),
  link: z.string(),
});

export const deviceRequests = {
  'amx:devices:list': { request: noArguments, response: z.array(deviceViewSchema), ...viewsRead },
  /** Makes a link with which one device joins; it answers once the home listens for that device. */
  'amx:devices:invite': {
    request: z.tuple([z.strictObject({ kind: deviceKindSchema, at: z.string().max(300).optional() })]),
    response: inviteSchema,
    ...viewsChange,
  },
  /** Ends a link that nobody has used. */
  'amx:devices:stop-invite': { request: z.tuple([idSchema]), response: okSchema, ...viewsChange },
  /**
   * Cuts a device off, and answers what it was. A computer with work that can't be brought home now stays, unless it is removed
   * whatever becomes of that: it may be stolen.
   */
  'amx:devices:remove': {
    request: z.tuple([idSchema, z.literal('now').optional()]),
    response: deviceViewSchema,
    ...viewsChange,
  },
  /** Looks around for a minute more, or stops. */
  'amx:devices:nearby': { request: z.tuple([z.boolean()]), response: nearbyMacsSchema, ...viewsRead },
  /** Chooses the computer that a repository's tasks run on, by its id or name; null is the home. */
  'amx:devices:runs-on': {
    request: z.tuple([idSchema, z.string().min(1).max(300).nullable()]),
    /** With what that computer is called. */
    response: repoViewSchema.extend({ computer: z.string().nullable() }),
    ...viewsChange,
  },
  'amx:devices:this-mac': { request: noArguments, response: thisMacSchema, ...hostRead },
  /** Shows another computer's steerwright in this window, by the link it printed. */
  'amx:devices:join': {
    request: z.tuple([z.string().max(4096)]),
    response: joinResultSchema,
    ...hostChange,
  },
  /** Stops showing it, and brings this computer's own steerwright back. */
  'amx:devices:leave': { request: noArguments, response: okSchema, ...hostChange },
} as const satisfies RequestDeclarations;

export const devicePushes = {
  'amx:devices:list': { payload: z.array(deviceViewSchema), surface: 'core' },
  'amx:devices:nearby': { payload: nearbyMacsSchema, surface: 'core' },
  'amx:devices:this-mac': { payload: thisMacSchema, surface: 'host' },
} as const satisfies PushDeclarations;
