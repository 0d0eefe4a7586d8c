import { z } from 'zod';

/** Why the home ended a connection. */
export const CONNECTION_CLOSE = {
  /** The device broke the protocol. */
  protocol: 4400,
  /** It is paired no more. */
  unpaired: 4401,
  /** It was too slow to take its pushes, and comes back with its cursor. */
  behind: 4408,
  /** The home is closing. */
  closing: 1001,
} as const;

/** A home that refuses a device's key so often in a row has removed it. */
export const REMOVED_AFTER = 2;

/** The number of the first home of a record. Whoever takes it over answers with the next one. */
export const FIRST_HOME_NUMBER = 1;

/** The last push that a device holds. */
export const linkCursorSchema = z.object({ epoch: z.string().max(128), seq: z.int().nonnegative() });
export type LinkCursor = Readonly<z.infer<typeof linkCursorSchema>>;

const answered = { id: z.int().nonnegative() };
const result = { t: z.literal('result'), ...answered };
const resultSchema = z.discriminatedUnion('ok', [
  z.object({ ...result, ok: z.literal(true), value: z.unknown() }),
  z.object({ ...result, ok: z.literal(false), error: z.string() }),
]);

/**
 * What a device sends. Each frame is one JSON text. A reader ignores fields that it doesn't know, so that adding one
 * breaks nobody.
 */
export const clientFrameSchema = z.discriminatedUnion('t', [
  z.object({
    t: z.literal('hello'),
    protocolVersion: z.string().max(32),
    changes: z.array(z.string().max(128)).max(1000).optional(),
    /** Which part a computer that was paired for both plays on this connection. */
    as: z.enum(['view', 'work']).optional(),
    system: z.object({ system: z.string().max(32), chip: z.string().max(32).optional() }).optional(),
    cursor: linkCursorSchema.optional(),
    /** The oldest home on which this newer view may still change things. */
    viewFloor: z.int().nonnegative().optional(),
    appVersion: z.string().max(64).optional(),
    /** What exactly it was built from. */
    build: z.string().max(128).optional(),
  }),
  z.object({
    t: z.literal('invoke'),
    ...answered,
    channel: z.string().max(128),
    args: z.array(z.unknown()).max(32),
  }),
  /** The one answer to an order of the home's. */
  resultSchema,
  /** It unpairs itself; "unpaired" answers it. */
  z.object({ t: z.literal('leave') }),
]);
export type ClientFrame = z.infer<typeof clientFrameSchema>;

export const homeFrameSchema = z.discriminatedUnion('t', [
  z.object({
    t: z.literal('welcome'),
    protocolVersion: z.string(),
    /** Names this run's numbering. */
    epoch: z.string(),
    /** The newest push. */
    seq: z.int().nonnegative(),
    /** Whether what the device missed follows now, or it reads everything again. */
    catchUp: z.enum(['reload', 'replay']),
    access: z.enum(['full', 'read']),
    changes: z.array(z.string()),
    /** Where the home can be reached from now on. */
    addresses: z.array(z.string()),
    name: z.string(),
    homeNumber: z.int().positive().optional(),
    takesWork: z.boolean().optional(),
    onHomeMac: z.boolean().optional(),
  }),
  z.object({
    t: z.literal('push'),
    seq: z.int().nonnegative(),
    channel: z.string(),
    payload: z.unknown(),
  }),
  /** A push for now alone: without a number, and never sent again. */
  z.object({ t: z.literal('live'), channel: z.string(), payload: z.unknown() }),
  /** An order to a computer that runs work. */
  z.object({ t: z.literal('invoke'), ...answered, channel: z.string(), args: z.array(z.unknown()) }),
  resultSchema,
  /** The device was removed, or has left. */
  z.object({ t: z.literal('unpaired') }),
]);
export type HomeFrame = z.infer<typeof homeFrameSchema>;
