import { z } from 'zod';
import { idSchema, okSchema } from './common.ts';
import { hostChange, type RequestDeclarations } from './declaration.ts';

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
  'amx:frames:unmount': { request: z.tuple([idSchema]), response: okSchema, ...hostChange },
} as const satisfies RequestDeclarations;
