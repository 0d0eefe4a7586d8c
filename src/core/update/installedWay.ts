import { settingFrom } from '../../shared/common/environment.ts';
import type { ReleaseSource } from '../../shared/records/releaseSource.ts';
import type { HostApp, PackageInstaller } from '../host.ts';
import { packageWay } from './packageWay.ts';
import { feedWay, wayWithoutFeed } from './releases/feedWay.ts';
import { sourceWay } from './source/sourceWay.ts';
import type { UpdateWay } from './updateWay.ts';

type Environment = Readonly<Record<string, string | undefined>>;
type AppFacts = Pick<HostApp, 'version' | 'packaged' | 'releases' | 'starter' | 'userDataDir'>;

/** How this copy was installed, and so how it is replaced. Each kind of installation adds a line here. */
export function installedWay(
  app: AppFacts,
  env: Environment,
  installer: PackageInstaller | undefined,
): UpdateWay {
  if (app.starter) return sourceWay(app.starter);
  const { version, source } = releasesOf(app, env);
  if (source && installer) {
    return packageWay({ version, source, installer, userDataDir: app.userDataDir });
  }
  return source ? feedWay(version, source) : wayWithoutFeed(version);
}

/**
 * The version that runs, and where its releases are told. Only a run from source lets the environment stand in for them: an
 * installed app would otherwise install what an agent's shell offers it.
 */
export function releasesOf(
  { version, packaged, releases }: AppFacts,
  env: Environment,
): { readonly version: string; readonly source: ReleaseSource | undefined } {
  const feedUrl = packaged ? undefined : settingFrom(env, 'UPDATE_FEED_URL');
  if (!feedUrl) return { version, source: releases };
  return {
    version: settingFrom(env, 'UPDATE_VERSION') ?? version,
    source: { feedUrl, downloadBase: feedUrl, releasesUrl: feedUrl },
  };
}
