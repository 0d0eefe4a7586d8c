import { z } from 'zod';
import { afterMergeStepSchema, afterMergeStepsSchema } from './taskAfterMerge.ts';

const paragraphs = z.array(z.string());

const storyViewSchema = z.looseObject({
  /** Its file in the working copy. */
  file: z.string(),
  caption: z.string().optional(),
  /** How it was before the change, or how it is after it. */
  side: z.string().optional(),
  /** The kept copy, in the task's media folder, and the digest of its bytes. */
  asset: z.string().optional(),
  uploadSha256: z.string().optional(),
  mimeType: z.string().optional(),
  /** Of a recording, in milliseconds. */
  duration: z.number().optional(),
  width: z.number().optional(),
  height: z.number().optional(),
  /** The picture that stands for a recording until it plays, with its kept copy. */
  poster: z.looseObject({ file: z.string(), asset: z.string(), sha256: z.string() }).optional(),
  /** The kept data of the map that its card draws in place of the picture. */
  map: z.string().optional(),
});
export type StoryView = z.infer<typeof storyViewSchema>;

/** Where a story is published: at a code host, or on a pushed branch. */
export const savedDestinationSchema = z.looseObject({
  kind: z.enum(['hosted', 'branch']).optional(),
  origin: z.string().optional(),
  host: z.string().optional(),
  fullName: z.string().optional(),
  format: z.string().optional(),
  visibility: z.enum(['public', 'internal', 'private']).optional(),
  media: z.literal('card-only').optional(),
  /** What the host said of the project that keeps the media, and of the sign-in's part in it. */
  uploads: z
    .object({ projectId: z.number(), roles: z.object({ project: z.number(), group: z.number() }) })
    .optional(),
});

const storyWords = {
  /** Also the title of the pull request and of the merge card. */
  title: z.string(),
  why: paragraphs,
  /** Also what the commit says under its title. */
  whatChanged: paragraphs,
  before: paragraphs,
  after: paragraphs,
  verification: paragraphs.default([]),
  views: z.array(storyViewSchema).default([]),
  /** Why there is nothing to show. */
  noPicture: z.string().optional(),
  projectText: z.string().optional(),
} as const;

/** One saved form of a change's story. It is never edited: other words are another revision. */
export const changePresentationSchema = z.looseObject({
  ...storyWords,
  afterMerge: afterMergeStepsSchema.optional(),
  revision: z.number(),
  /** The committed version that it tells of. */
  head: z.string(),
  destination: savedDestinationSchema.optional(),
});
export type ChangePresentation = z.infer<typeof changePresentationSchema>;

/** Read back as loosely as it may have been saved: what a merge needs of it must not hang on the rest. */
const savedRevisionSchema = z.looseObject({
  revision: z.number(),
  head: z.string().optional(),
  title: z.string().optional(),
  afterMerge: z.array(afterMergeStepSchema).readonly().optional().catch(undefined),
});

/** A picture that was sent to the code host, by its digest. */
const uploadReceiptSchema = z.looseObject({
  digest: z.string(),
  state: z.enum(['confirmed', 'uncertain']),
  url: z.string().optional(),
  /** It was sent again after its outcome was lost, so the host may hold it twice. */
  possibleOrphan: z.boolean().optional(),
});
export type UploadReceipt = z.infer<typeof uploadReceiptSchema>;

const publicationSchema = z.looseObject({
  revision: z.number(),
  head: z.string(),
  state: z.enum(['confirmed', 'uncertain']),
  /** Exactly what was written, the marks around it included. */
  region: z.string().optional(),
  regionHash: z.string().optional(),
  contentHash: z.string().optional(),
  /** The change's number on the host. */
  number: z.number().optional(),
  /** The revision whose words it repeats at a newer version. */
  refreshOf: z.number().optional(),
});
export type StoryPublication = z.infer<typeof publicationSchema>;

/** Everything kept of the story of one change. */
export const changePresentationRecordSchema = z.looseObject({
  /** The oldest first. */
  revisions: z.array(savedRevisionSchema).default([]),
  receipts: z.array(uploadReceiptSchema).optional(),
  /** The last attempt, while it is outstanding or as it was confirmed. */
  publication: publicationSchema.optional(),
  /** The last that the host confirmed. */
  published: publicationSchema.optional(),
  /** What the merge card showed last. */
  completion: z
    .looseObject({
      revision: z.number(),
      head: z.string().optional(),
      contentHash: z.string().optional(),
      refreshOf: z.number().optional(),
    })
    .optional(),
  opening: z
    .looseObject({
      /** The pull request that the story was meant for. */
      selectedRequest: z.number().optional(),
      /** One without a story was sent, and nobody knows yet what came of it. */
      plain: z.boolean().optional(),
    })
    .optional(),
});
export type ChangePresentationRecord = z.infer<typeof changePresentationRecordSchema>;

/** A whole revision of the story; nothing when it isn't there, or can't be read whole. */
export function storyRevision(
  ledger: ChangePresentationRecord | undefined,
  revision: number | undefined = ledger?.revisions.at(-1)?.revision,
): ChangePresentation | undefined {
  const saved = ledger?.revisions.find((one) => one.revision === revision);
  return saved && changePresentationSchema.safeParse(saved).data;
}

/** Whether the story is published with a change on a code host. */
export function hostedPresentation(presentation: Pick<ChangePresentation, 'destination'>): boolean {
  return presentation.destination !== undefined && presentation.destination.kind !== 'branch';
}
