import { appendFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { z } from 'zod';
import { sameValue } from '../../shared/common/sameValue.ts';
import { git } from './gitProcess.ts';
import { configSection, editRepoConfig, settingsIn, settingsOf, valuesOf } from './repoConfig.ts';

const PUSH_URL = 'remote.origin.pushurl';
const MANAGED = 'ambrovex.contributionpush';
const REPLACED = 'ambrovex.contributionpushprevious';
const urlsSchema = z.array(z.string());

/**
 * Makes the origin's pushes go to an address, such as the person's fork, and keeps what that replaces. A push address
 * that another of the person's scopes sets stays theirs, and then nothing changes.
 */
export async function setManagedOriginPush(dir: string, address: string): Promise<void> {
  await editRepoConfig(dir, async (file) => {
    const own = valuesOf(await settingsIn(file), PUSH_URL);
    const seen = valuesOf(await settingsOf(dir), PUSH_URL);
    if (!sameValue(own, seen) || (own.length > 0 && own.every((url) => url === address))) return;
    // An earlier managed address is none of those that the person gets back.
    const theirs = await takeBack(file);
    await appendFile(
      file,
      configSection('remote', 'origin', [['pushurl', address]]) +
        configSection('ambrovex', '', [
          ['contributionPush', address],
          ['contributionPushPrevious', JSON.stringify(theirs)],
        ]),
    );
  });
}

/** Takes the managed address away again. What it replaced returns, and what the person added since stays. */
export async function clearManagedOriginPush(dir: string): Promise<void> {
  await editRepoConfig(dir, async (file) => {
    if (valuesOf(await settingsIn(file), MANAGED).length === 0) return;
    const theirs = await takeBack(file);
    if (theirs.length === 0) return;
    await appendFile(
      file,
      configSection(
        'remote',
        'origin',
        theirs.map((url) => ['pushurl', url]),
      ),
    );
  });
}

/** Removes every push address and what the app noted of them, and answers those that are the person's. */
async function takeBack(file: string): Promise<readonly string[]> {
  const settings = await settingsIn(file);
  const managed = valuesOf(settings, MANAGED);
  const replaced = valuesOf(settings, REPLACED).flatMap((list) => urlsIn(list, file));
  for (const name of [PUSH_URL, MANAGED, REPLACED]) {
    if (valuesOf(settings, name).length === 0) continue;
    await git(dirname(file), ['config', '--file', file, '--unset-all', name]);
  }
  return [...replaced, ...valuesOf(settings, PUSH_URL).filter((url) => !managed.includes(url))];
}

function urlsIn(list: string, file: string): readonly string[] {
  try {
    return urlsSchema.parse(JSON.parse(list));
  } catch (cause) {
    throw new Error(`The push addresses noted under [ambrovex] in ${file} can't be read.`, { cause });
  }
}
