import { z } from 'zod';

const buildSchema = z.object({
  url: z.url(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});
export type ReleaseBuild = z.infer<typeof buildSchema>;

const channelSchema = z.object({
  version: z.string(),
  /** By system, architecture and kind of build, such as "linux", "x64" and "deb". */
  systems: z.record(
    z.enum(['macos', 'windows', 'linux']),
    z.record(z.string(), z.record(z.string(), buildSchema)).optional(),
  ),
});

const buildsSchema = z.object({
  channels: z.strictObject({ stable: channelSchema.optional(), alpha: channelSchema.optional() }),
});
export type ReleaseBuilds = z.infer<typeof buildsSchema>;

/** The content of the feed's builds file, or nothing when it has another shape. */
export function parseBuilds(value: unknown): ReleaseBuilds | undefined {
  return buildsSchema.safeParse(value).data;
}
