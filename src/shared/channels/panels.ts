import { z } from 'zod';
import { sqlAnswerSchema, sqlRequestSchema } from '../records/sql.ts';
import { idSchema, okSchema } from './common.ts';
import { hostChange, type RequestDeclarations, viewsRead } from './declaration.ts';

/** A document to be served to a frame: markup of a card or a template, or a panel by its files. */
export const frameMountRequestSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('card'), html: z.string() }),
  z.strictObject({ kind: z.literal('template'), html: z.string() }),
  z.strictObject({
    kind: z.literal('panel'),
    source: z.string(),
    id: idSchema,
    version: z.string(),
    draft: z.boolean().optional(),
  }),
]);
export type FrameMountRequest = z.infer<typeof frameMountRequestSchema>;

export const frameMountSchema = z.object({
  mountId: z.string(),
  url: z.string().regex(/^app-frame:\/\//),
});
export type FrameMount = z.infer<typeof frameMountSchema>;

export const panelRequests = {
  'amx:frames:mount': {
    request: z.tuple([frameMountRequestSchema]),
    response: frameMountSchema,
    ...hostChange,
  },
  /** A panel's or a card's own query; the views are those that it was granted. */
  'amx:plugins:sql': { request: z.tuple([sqlRequestSchema]), response: sqlAnswerSchema, ...viewsRead },
  'amx:frames:unmount': { request: z.tuple([idSchema]), response: okSchema, ...hostChange },
} as const satisfies RequestDeclarations;
