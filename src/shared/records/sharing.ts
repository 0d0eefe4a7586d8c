import { z } from 'zod';

/** What a release brings for sharing; a build without it shares nothing. */
export interface BuildSharing {
  /** Where diagnostics go, and the id under which they are taken there. */
  readonly host: string;
  readonly websiteId: string;
  /** Under which decision records may be shared. Until they are published nobody is asked. */
  readonly terms?: DataTerms;
}

const dataTermsSchema = z.object({ version: z.string(), text: z.string() });
export type DataTerms = z.infer<typeof dataTermsSchema>;

/** An event of the app's, with the fields that its name declares. */
const diagnosticSchema = z.object({
  at: z.number(),
  name: z.string(),
  data: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])),
});
export type Diagnostic = z.infer<typeof diagnosticSchema>;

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
    pending: z.array(diagnosticSchema),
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

export const sharingViewSchema = sharingStateSchema.extend({
  /** Null in a build that sends none. */
  diagnosticsDestination: z.string().nullable(),
  /** Null in a build whose terms aren't published: it asks nobody, and shares no decision record. */
  terms: dataTermsSchema.nullable(),
});
export type SharingView = z.infer<typeof sharingViewSchema>;

/** What would leave the computer, and what left it last. */
export const sharingPreviewSchema = z.object({
  diagnostics: z.object({ pending: z.array(diagnosticSchema), sent: z.array(diagnosticSchema) }),
  contribution: z.object({ pending: z.array(z.looseObject({})) }),
});
export type SharingPreview = z.infer<typeof sharingPreviewSchema>;

export const SHARING_SWITCHES = ['diagnostics', 'contribution'] as const;
export type SharingSwitch = (typeof SHARING_SWITCHES)[number];
export const SHARING_ANSWERS = ['not-now', 'contribute'] as const;
export type SharingAnswer = (typeof SHARING_ANSWERS)[number];
