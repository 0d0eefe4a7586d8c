import { z } from 'zod';

export const NET_METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'] as const;

/** What a document in a frame would fetch through the app: a path below a place that it was given, never an address. */
export const netRequestSchema = z.strictObject({
  method: z.enum(NET_METHODS).default('GET'),
  path: z.string(),
  /** Credentials are the app's to add. */
  headers: z
    .record(z.string().regex(/^(?![Aa][Uu][Tt][Hh][Oo][Rr][Ii][Zz][Aa][Tt][Ii][Oo][Nn]$)/), z.string())
    .optional(),
  body: z.string().optional(),
});
export type NetRequest = z.infer<typeof netRequestSchema>;

export const netAnswerSchema = z.discriminatedUnion('ok', [
  z.object({
    ok: z.literal(true),
    status: z.int(),
    headers: z.record(z.string(), z.string()),
    body: z.string(),
  }),
  z.object({ ok: z.literal(false), error: z.object({ code: z.string(), message: z.string() }) }),
]);
export type NetAnswer = z.infer<typeof netAnswerSchema>;
