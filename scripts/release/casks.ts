import {
  parseUpdateTargets,
  type UpdateTarget,
  type UpdateTargets,
} from '../../src/core/update/releases/updateTargets.ts';
import { OWN_IDENTITY, USER_DATA_FOLDERS } from '../../src/shared/codeNames.ts';
import { compareSemver } from '../../src/shared/common/semver.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';

export interface Tap {
  readonly name: string;
  readonly casks: Readonly<Record<UpdateChannel, string>>;
  readonly homepage: string;
}

export const AMBROVEX_TAP: Tap = {
  name: 'ambrovex-labs/tap',
  casks: { stable: 'ambrovex', alpha: 'ambrovex@alpha' },
  homepage: 'https://ambrovex.app',
};

/** The last stable that opens data which a newer version wrote, and knows no channels. */
const LAST_UNPROTECTED_STABLE = '0.1.24';
const DATA_FOLDER = `Library/Application Support/${USER_DATA_FOLDERS.amx.release}`;
const MARKER_HOME_PATH = `${DATA_FOLDER}/update-channel.json`;

export function caskPathFor(channel: UpdateChannel, { casks }: Tap = AMBROVEX_TAP): string {
  return `Casks/${casks[channel]}.rb`;
}

/** What a cask says of its release: the same whatever words stand around it. */
export type CaskArtifact = Pick<UpdateTarget, 'version' | 'sha256' | 'downloadUrl'>;

/**
 * The text of a channel's cask. Homebrew before 6.0.15 refuses declared steps, so the marker is written in either way.
 * `notice` is one paragraph for whoever installs it.
 */
export function renderCask(
  channel: UpdateChannel,
  { version, sha256, downloadUrl }: CaskArtifact,
  notice: string,
  hasStable: boolean,
  tap: Tap = AMBROVEX_TAP,
): string {
  const marker = JSON.stringify(JSON.stringify({ schemaVersion: 1, channel }));
  const caveats = [notice, '', ...channelCaveats(channel, hasStable, tap)];
  return `cask "${tap.casks[channel]}" do
  version "${version}"
  sha256 "${sha256}"

  url "${downloadUrl.replaceAll(version, '#{version}')}"
  name "${OWN_IDENTITY.name}"
  desc "Directs a crew of AI coding agents across your own projects"
  homepage "${tap.homepage}"

  conflicts_with cask: "${tap.casks[otherThan(channel)]}"

  app "${OWN_IDENTITY.name}.app"

  if defined?(Homebrew::InstallSteps::DSL)
    postflight_steps do
      write_file "${MARKER_HOME_PATH}",
                 ${marker},
                 base: :home
    end
  else
    postflight do
      marker = Pathname(Dir.home)/"${MARKER_HOME_PATH}"
      marker.dirname.mkpath
      marker.write ${marker}
    end
  end

  uninstall quit: "${OWN_IDENTITY.bundleId}"

  zap trash: [
    "~/${DATA_FOLDER}",
  ]

  caveats <<~EOS
${caveats.map((line) => (line === '' ? '' : `    ${line}`)).join('\n')}
  EOS
end
`;
}

function channelCaveats(channel: UpdateChannel, hasStable: boolean, { name, casks }: Tap): readonly string[] {
  const command = `  brew install --cask ${name}/${casks[otherThan(channel)]}`;
  if (channel === 'stable') return ['To get every new version early instead:', command];
  return hasStable
    ? ['This cask brings every new version early. For finished ones alone:', command]
    : ['This cask brings every new version early.'];
}

function otherThan(channel: UpdateChannel): UpdateChannel {
  return channel === 'stable' ? 'alpha' : 'stable';
}

export interface RepublishedCasks {
  /** The casks' new texts, by path. */
  readonly files: Readonly<Record<string, string>>;
  readonly changed: readonly UpdateChannel[];
}

/** Words the published casks anew. What they install stays exactly as it was published. */
export function republishCasks(
  { targets }: UpdateTargets,
  published: Readonly<Partial<Record<UpdateChannel, string>>>,
  notice: string,
  tap: Tap = AMBROVEX_TAP,
): RepublishedCasks {
  const channels = (['stable', 'alpha'] as const).filter((channel) => targets[channel] && published[channel]);
  const texts = channels.map((channel) => {
    const artifact = artifactIn(published[channel] ?? '');
    return [channel, renderCask(channel, artifact, notice, targets.stable !== undefined, tap)] as const;
  });
  return {
    files: Object.fromEntries(texts.map(([channel, text]) => [caskPathFor(channel, tap), text])),
    changed: texts.filter(([channel, text]) => text !== published[channel]).map(([channel]) => channel),
  };
}

function artifactIn(cask: string): CaskArtifact {
  const field = (name: string) => new RegExp(`^  ${name} "([^"]+)"$`, 'm').exec(cask)?.[1];
  const [version, sha256, url] = ['version', 'sha256', 'url'].map(field);
  if (!version || !sha256 || !url) throw new Error('The published cask names no whole release.');
  return { version, sha256, downloadUrl: url.replaceAll('#{version}', version) };
}

/**
 * Refuses an alpha that people could not go back from: the tap must name a stable, or the archive hold one that guards
 * saved data.
 */
export function judgeAlpha(targetsFile: string | undefined, lastArchivedStable: string | undefined): void {
  const targets = targetsFile === undefined ? undefined : parseUpdateTargets(JSON.parse(targetsFile));
  if (targets?.targets.stable) return;
  if (lastArchivedStable && (compareSemver(lastArchivedStable, LAST_UNPROTECTED_STABLE) ?? 0) > 0) return;
  throw new Error("a live alpha is refused: the tap's ambrovex-updates.json names no stable target");
}
