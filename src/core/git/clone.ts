import { readdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { forgeOf, forgePlace } from '../../shared/forge/forgeOf.ts';
import { projectsCloneFailed, projectsCloneSignIn } from '../../shared/i18n/messages.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { FailedProgramError } from '../processes/runProgram.ts';
import { STALLS, WITHOUT_HOOKS } from './appGit.ts';
import { git } from './gitProcess.ts';

/** What git says when a host doesn't know who asks, or hides a repository from whoever that is. */
const NEEDS_SIGN_IN =
  /could not read (?:Username|Password)|Authentication failed|Permission denied|Repository not found|returned error: 40[134]/i;
/** Ends the name of a clone that isn't whole yet. */
const DRAFT = '.ambrovex-clone';

/** Clones an address into a new folder, which is there only once it is whole. */
export async function cloneInto(folder: string, address: string, signal: AbortSignal): Promise<void> {
  const place = join(folder, '..');
  const draft = join(place, `.${basename(folder)}${DRAFT}`);
  // What a clone left that was cut off.
  await rm(draft, { recursive: true, force: true });
  try {
    await git(place, [...WITHOUT_HOOKS, ...STALLS, 'clone', '--quiet', '--', address, draft], { signal });
    await rename(draft, folder);
  } catch (error) {
    await rm(draft, { recursive: true, force: true });
    throw error instanceof FailedProgramError
      ? new Error(whyNotCloned(address, error), { cause: error })
      : error;
  }
}

/** Deletes what clones into a folder left that were cut off. */
export async function clearCutOffClones(place: string): Promise<void> {
  for (const name of (await unlessMissing(readdir(place))) ?? []) {
    if (name.startsWith('.') && name.endsWith(DRAFT))
      await rm(join(place, name), { recursive: true, force: true });
  }
}

function whyNotCloned(address: string, { answer }: FailedProgramError): string {
  const place = forgePlace(forgeOf(address));
  if (place !== null && NEEDS_SIGN_IN.test(answer.stderr)) return projectsCloneSignIn({ place });
  const reason = answer.stderr.trim().replace(/^(?:fatal|error): /gm, '');
  return projectsCloneFailed({ address, reason });
}
