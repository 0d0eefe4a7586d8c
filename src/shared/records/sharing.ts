import { z } from 'zod';

/** What the person shares about how the app runs, and what waits to go out. */
export const sharingStateSchema = z.object({
  diagnostics: z.object({
    enabled: z.boolean(),
    /** Random, and gone while diagnostics are off. */
    installId: z.string().nullable(),
    /** When the person was first told. */
    viewedAt: z.number().nullable(),
    sentAt: z.number().nullable(),
    /** Oldest first. */
    pending: z.array(
      z.object({
        at: z.number(),
        name: z.string(),
        data: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])),
      }),
    ),
  }),
  contribution: z.object({ enabled: z.boolean(), pending: z.array(z.looseObject({})) }),
  /** The one question whether to contribute is still to be answered. */
  askPending: z.boolean(),
});
export type SharingState = z.infer<typeof sharingStateSchema>;

export const DEFAULT_SHARING: SharingState = {
  diagnostics: { enabled: true, installId: null, viewedAt: null, sentAt: null, pending: [] },
  contribution: { enabled: false, pending: [] },
  askPending: true,
};
