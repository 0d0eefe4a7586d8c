/*
 * Turns the raw fields of a told story into a checked record with copies of its pictures,
 * recordings and maps. The fields are parsed first, then each view is read and inspected in
 * memory, and the copies are written once the last view has passed. The record names its copies by
 * asset, poster and map, and those names are what a later deletion goes by. The digests taken here
 * are compared again at publication, so both sides must hash the same way.
 */
import { createHash, randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { mapDataProblem } from '../../../shared/cardMarkup/mapData.ts';
import { CARD_MEDIA_TYPES, CARD_PICTURE_TYPES } from '../../../shared/cardMarkup/servedFiles.ts';
import type { ChangePresentation, StoryView } from '../../../shared/records/changeStory.ts';
import { afterMergeStepSchema, afterMergeStepsSchema } from '../../../shared/records/taskAfterMerge.ts';
import { BodyTooLargeError, readBoundedBody } from '../../common/boundedBody.ts';
import { keepContentFile } from '../../common/keepContentFile.ts';
import { type ReleaseFile, thenClosed } from '../../forge/files/releaseFile.ts';
import { checkedRecording } from '../../media/checkedRecording.ts';
import type { MediaProbe } from '../../media/mediaProbe.ts';
import { type Picture, readPicture } from '../../media/picture.ts';

/** No code host takes a larger picture or recording. */
const MEDIA_MAX_BYTES = 100 * 1024 * 1024;

const paragraphs = z.array(z.string()).default([]);
/**
 * Trimming leaves an empty string for blank input, which the truth tests below treat like a
 * missing value: a noPicture of spaces gives no reason.
 */
const optionalText = z.string().trim().optional();

const viewDraftSchema = z.object({
  file: z.string().trim().min(1),
  caption: z.string().trim().min(1, 'says in words what is to be seen'),
  side: z.enum(['before', 'after']).optional(),
  poster: optionalText,
  /** The data of a map, which a merge card draws in place of the picture. */
  map: optionalText,
});
type ViewDraft = z.infer<typeof viewDraftSchema>;

/** A task that exists may be named by its key alone. */
const stepDraftSchema = z.union([z.string().transform((task) => ({ task })), afterMergeStepSchema]);

/**
 * Title is the one required field; lists left out become empty. Steps given as bare keys turn into
 * objects first, so that afterMergeStepsSchema checks one uniform list.
 */
const storyDraftSchema = z.object({
  title: z.string().trim().min(1),
  why: paragraphs,
  whatChanged: paragraphs,
  before: paragraphs,
  after: paragraphs,
  verification: paragraphs,
  views: z.array(viewDraftSchema).default([]),
  noPicture: optionalText,
  afterMerge: z.array(stepDraftSchema).pipe(afterMergeStepsSchema).optional(),
  projectText: optionalText,
});

/** A story whose pictures were copied, at the version that it tells of. */
export type StagedStory = Pick<
  ChangePresentation,
  | 'title'
  | 'why'
  | 'whatChanged'
  | 'before'
  | 'after'
  | 'verification'
  | 'views'
  | 'noPicture'
  | 'afterMerge'
  | 'projectText'
  | 'head'
>;

export interface StoryPlace {
  readonly taskId: string;
  /** Opens a file of the working copy. */
  readonly takeFile: (file: string) => Promise<ReleaseFile>;
  /** Where the copies are kept, from which they are uploaded and shown. */
  readonly mediaDir: string;
  /**
   * Kept in the story as it is; publishing refuses once the committed head differs from it.
   */
  readonly head: string;
  readonly probe?: MediaProbe | undefined;
}

/**
 * Checks a story as its crewmate tells it, and keeps a fresh copy of everything that it shows. Only plain files of the
 * working copy are taken, and only where they really are pictures or recordings: they may go out into public.
 */
export async function stageChangePresentation(
  given: Readonly<Record<string, unknown>>,
  place: StoryPlace,
): Promise<StagedStory> {
  const parsed = storyDraftSchema.safeParse(given);
  if (!parsed.success) throw new Error(`The story can't be saved: ${problemsOf(parsed.error)}.`);
  const { views, noPicture, ...words } = parsed.data;
  if (views.length === 0 && !noPicture) {
    throw new Error(
      'The story shows nothing and gives no no-picture reason: name pictures in views, or say in noPicture why there is nothing to show.',
    );
  }
  // Filled by takeView while nothing is on disk yet, so a refusal at the third view leaves no
  // copies of the first two.
  const taken: TakenFile[] = [];
  const shown: StoryView[] = [];
  for (const view of views) shown.push(await takeView(view, place, taken));
  const staged = { ...words, ...(noPicture && { noPicture }), views: shown, head: place.head };
  try {
    for (const { name, bytes } of taken) await keepContentFile(join(place.mediaDir, name), bytes);
  } catch (error) {
    // A write may fail halfway. The names of copies not yet written are passed too, which the
    // forced removal tolerates.
    await discardStaged(staged, place.mediaDir);
    throw error;
  }
  return staged;
}

/** Deletes the copies of a story that wasn't saved. */
export async function discardStaged({ views }: Pick<StagedStory, 'views'>, mediaDir: string): Promise<void> {
  const names = views.flatMap(({ asset, poster, map }) =>
    [asset, poster?.asset, map].filter((name) => name !== undefined),
  );
  await Promise.all(names.map((name) => rm(join(mediaDir, name), { force: true })));
}

interface TakenFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

async function takeView(draft: ViewDraft, place: StoryPlace, taken: TakenFile[]): Promise<StoryView> {
  const { file, poster: posterFile, map: mapFile, ...said } = draft;
  const bytes = await bytesOf(place, file);
  // Names are random and not derived from the content, so the same picture in two stories has two
  // copies, and discarding one story leaves the other's alone. The name is handed out before the
  // file exists.
  const take = (kind: string, content: Uint8Array) => {
    const name = `${place.taskId}-${randomBytes(16).toString('hex')}.${kind}`;
    taken.push({ name, bytes: content });
    return name;
  };
  const words = {
    ...said,
    ...(mapFile && { map: take('json', await mapDataOf(place, mapFile)) }),
  };
  const picture = readPicture(bytes);
  if (picture) {
    const { kind, width, height } = picture;
    const mimeType = CARD_PICTURE_TYPES[kind];
    // A poster named for a picture is dropped here without being read.
    return {
      ...words,
      file,
      asset: take(kind, bytes),
      uploadSha256: sha256Of(bytes),
      mimeType,
      width,
      height,
    };
  }
  // What is no picture counts as a recording, and needs a still for its size and its poster.
  if (!posterFile) {
    throw new Error(
      `${file} is no PNG, JPEG or WebP picture. For a recording, name in poster a picture of one of its moments.`,
    );
  }
  const posterBytes = await bytesOf(place, posterFile);
  const still = pictureOf(posterFile, posterBytes);
  const { kind, durationMs } = await checkedRecording(file, bytes, still, place.probe);
  return {
    ...words,
    file,
    asset: take(kind, bytes),
    uploadSha256: sha256Of(bytes),
    mimeType: CARD_MEDIA_TYPES[kind],
    duration: durationMs,
    width: still.width,
    height: still.height,
    poster: { file: posterFile, asset: take(still.kind, posterBytes), sha256: sha256Of(posterBytes) },
  };
}

async function mapDataOf(place: StoryPlace, file: string): Promise<Buffer> {
  const data = await bytesOf(place, file);
  const problem = mapDataProblem(data.toString());
  if (problem !== undefined) throw new Error(`${file} can't be drawn: ${problem}.`);
  return data;
}

function pictureOf(file: string, bytes: Uint8Array): Picture {
  const picture = readPicture(bytes);
  if (picture === undefined) throw new Error(`${file} is not a structurally valid PNG, JPEG or WebP`);
  return picture;
}

async function bytesOf({ takeFile }: StoryPlace, file: string): Promise<Buffer> {
  const opened = await takeFile(file);
  try {
    return await thenClosed(opened, () => readBoundedBody(opened.stream, MEDIA_MAX_BYTES));
  } catch (error) {
    // Just the size limit, 104,857,600 bytes, gets new words; other failures pass through as they
    // came.
    if (!(error instanceof BodyTooLargeError)) throw error;
    throw new Error(`${file} is larger than any code host takes.`, { cause: error });
  }
}

/**
 * Gives 64 lower-case hex digits. Publishing uses it on the kept copies and on the story's region,
 * and finds upload receipts by the same digest.
 */
export function sha256Of(bytes: Uint8Array | string): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/**
 * Names the place of each problem: a blank caption in the first view reads "views.0.caption: says
 * in words what is to be seen".
 */
function problemsOf({ issues }: z.ZodError): string {
  return issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ');
}
