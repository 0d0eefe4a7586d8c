// Brings the checkout of a Homebrew tap up to a published feed: its targets file, and the casks of both channels.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { PUBLIC_RELEASE_NAMES } from '../../src/core/update/releases/releaseNames.ts';
import { parseUpdateTargets } from '../../src/core/update/releases/updateTargets.ts';
import type { UpdateChannel } from '../../src/shared/records/updateChannel.ts';
import { caskPathFor, judgeAlpha, renderCask, republishCasks } from './casks.ts';
import type { FeedFiles } from './feedFiles.ts';

export interface TapRelease {
  readonly channel: UpdateChannel;
  /** One paragraph for whoever installs a cask. */
  readonly notice: string;
  /** The last stable of the releases' archive, for a tap that names none. */
  readonly lastStable?: string | undefined;
}

/** Answers the tap's files that changed. */
export function publishTap(
  tap: string,
  feed: FeedFiles,
  { channel, notice, lastStable }: TapRelease,
): readonly string[] {
  const name = PUBLIC_RELEASE_NAMES.targetsFile;
  const now = textIn(tap, name);
  if (channel === 'alpha') judgeAlpha(now, lastStable);
  const text = feed.get(name);
  const next = text === undefined ? undefined : parseUpdateTargets(JSON.parse(text));
  if (text === undefined || !next) throw new Error(`The feed has no ${name}.`);
  const before = now === undefined ? undefined : parseUpdateTargets(JSON.parse(now));
  const casks = (['stable', 'alpha'] as const).map((each) => {
    const target = next.targets[each];
    const isNew = target && target.version !== before?.targets[each]?.version;
    const cask = isNew
      ? renderCask(each, target, notice, next.targets.stable !== undefined)
      : textIn(tap, caskPathFor(each));
    return [each, cask] as const;
  });
  const published = Object.fromEntries(casks.filter(([, cask]) => cask !== undefined));
  const files = { ...republishCasks(next, published, notice).files, [name]: text };
  const changed = Object.entries(files).filter(([path, content]) => textIn(tap, path) !== content);
  for (const [path, content] of changed) {
    mkdirSync(dirname(join(tap, path)), { recursive: true });
    writeFileSync(join(tap, path), content);
  }
  return changed.map(([path]) => path);
}

function textIn(folder: string, name: string): string | undefined {
  const path = join(folder, name);
  return existsSync(path) ? readFileSync(path, 'utf8') : undefined;
}
