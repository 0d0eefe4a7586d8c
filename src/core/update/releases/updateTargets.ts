import { z } from 'zod';
import { compareSemver } from '../../../shared/common/semver.ts';
import { buildDownloadUrl, tapReleaseUrl } from './releaseNames.ts';

const versionSchema = z.string().refine((version) => compareSemver(version, version) === 0);

const updateTargetSchema = z
  .object({
    version: versionSchema,
    /** The tap's address of the release's Mac archive. */
    downloadUrl: z.url(),
    releaseUrl: z.url(),
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
    sourceCommit: z.string().regex(/^[0-9a-f]+$/),
  })
  .refine(({ version, downloadUrl }) => {
    const asset = downloadUrl.slice(buildDownloadUrl(version, '').length);
    return /^[\w.-]+$/.test(asset) && downloadUrl === buildDownloadUrl(version, asset);
  });
export type UpdateTarget = z.infer<typeof updateTargetSchema>;

/** Which release each channel offers. A channel without one has no key. */
const updateTargetsSchema = z.object({
  schemaVersion: z.literal(1),
  targets: z.strictObject({ stable: updateTargetSchema.optional(), alpha: updateTargetSchema.optional() }),
});
export type UpdateTargets = z.infer<typeof updateTargetsSchema>;

/** The content of a targets file, or nothing when any part of it is not what a reader may follow. */
export function parseUpdateTargets(value: unknown): UpdateTargets | undefined {
  return updateTargetsSchema.safeParse(value).data;
}

export function buildUpdateTarget(
  version: string,
  asset: string,
  { sha256, sourceCommit }: Pick<UpdateTarget, 'sha256' | 'sourceCommit'>,
): UpdateTarget {
  return updateTargetSchema.parse({
    ...{ version, sha256, sourceCommit },
    downloadUrl: buildDownloadUrl(version, asset),
    releaseUrl: tapReleaseUrl(version),
  });
}
