import type { ReleaseSource } from '../../../shared/records/releaseSource.ts';
import { parseBuilds, type ReleaseBuild } from './builds.ts';
import { readFeedFile } from './readFeed.ts';
import { PUBLIC_RELEASE_NAMES } from './releaseNames.ts';

/** A version's build of one kind. A feed can name the version before it has all of its builds. */
export async function offeredBuild(
  source: ReleaseSource,
  version: string | null,
  [system, chip, kind]: readonly [system: 'linux' | 'windows', chip: string, kind: string],
): Promise<ReleaseBuild | undefined> {
  const builds = parseBuilds(await readFeedFile(source, PUBLIC_RELEASE_NAMES.buildsFile));
  const offered = Object.values(builds?.channels ?? {}).find((one) => one?.version === version);
  return offered?.systems[system]?.[chip]?.[kind];
}
