import { z } from 'zod';

/** What a window beside a command run says while that run does not answer. */
export const commandNoticeSchema = z.object({
  /** The run's start entry is expected to start the next one, or nothing will. */
  state: z.enum(['waiting', 'stopped']),
  /** How the run ended, such as "updated", "signal", "crashed" or "not-answering". */
  ending: z.string(),
  /** This window started the run and can end it by force. */
  byWindow: z.literal(true).optional(),
});
export type CommandNotice = z.infer<typeof commandNoticeSchema>;

const counts = {
  /** How many times the window had to read everything again. */
  caughtUp: z.int().optional(),
  /** How many times its link came back. */
  linkBack: z.int().optional(),
};

/** This computer's place: whether the steerwright lives here, or the window shows another computer's. */
export const thisMacSchema = z.discriminatedUnion('role', [
  z.object({
    role: z.literal('home'),
    /** The home that this app last stopped showing, and which side ended it. */
    left: z
      .object({
        name: z.string(),
        reason: z.enum(['left', 'removed']),
        /** That home couldn't be told, and lists this computer still. */
        stillListed: z.literal(true).optional(),
      })
      .nullable(),
    byCommand: z.literal(true).optional(),
    command: commandNoticeSchema.optional(),
    ...counts,
  }),
  z.object({
    role: z.literal('view'),
    /** How the home lists this computer. */
    deviceId: z.string().optional(),
    name: z.string(),
    address: z.string(),
    joinedAt: z.number(),
    contact: z.enum(['reaching', 'in-reach', 'closed']),
    /** Which side is too old for changes from here. */
    readOnly: z.enum(['older-there', 'older-here']).nullable(),
    heardAt: z.number().nullable(),
    replaying: z.boolean().optional(),
    needsUpdateThere: z.boolean().optional(),
    browserNeedsUpdateThere: z.boolean().optional(),
    homeUpdates: z.boolean().optional(),
    workSetup: z.looseObject({ state: z.string() }).optional(),
    ...counts,
  }),
]);
export type ThisMac = z.infer<typeof thisMacSchema>;

export const JOIN_REFUSALS = ['not-a-link', 'kind', 'used', 'unreachable', 'other'] as const;
export const joinResultSchema = z.discriminatedUnion('ok', [
  z.object({ ok: z.literal(true) }),
  z.object({ ok: z.literal(false), refused: z.enum(JOIN_REFUSALS) }),
]);
export type JoinResult = z.infer<typeof joinResultSchema>;
