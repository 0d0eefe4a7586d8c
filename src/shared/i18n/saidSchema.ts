import { z } from 'zod';

/**
 * A line that is kept for later: the name of a message and the values of its fills, worded where it is shown, in the
 * language of that moment. Its English is kept beside it for readers that word nothing, and for a fact that this
 * build can't word because a newer one wrote it.
 */
export interface Said {
  readonly m: string;
  readonly a?: Readonly<Record<string, SaidFill>> | undefined;
}

/** A time, in milliseconds, is worded as the time of day; a fact in its place. */
export type SaidFill = string | number | { readonly time: number } | Said;

export interface SaidLine {
  readonly text: string;
  readonly said: Said;
}

/** A part of a line: the app's own words with their fact, or a name or title that stays as written. */
export interface SaidPart {
  readonly text: string;
  readonly said?: Said | undefined;
}

const LATEST_TIME = 8_640_000_000_000_000;

const saidFillSchema: z.ZodType<SaidFill> = z.lazy(() =>
  z.union([
    z.string(),
    z.number(),
    z.object({ time: z.number().min(-LATEST_TIME).max(LATEST_TIME) }),
    saidSchema,
  ]),
);
export const saidSchema: z.ZodType<Said> = z.object({
  m: z.string().min(1),
  a: z.record(z.string(), saidFillSchema).optional(),
});
export const saidPartSchema: z.ZodType<SaidPart> = z.object({
  text: z.string(),
  said: saidSchema.optional(),
});
