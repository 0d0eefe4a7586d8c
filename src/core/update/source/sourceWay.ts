import { existsSync, readdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { forgeOf } from '../../../shared/forge/forgeOf.ts';
import {
  updateSourceAhead,
  updateSourceAvailable,
  updateSourceBuildFailed,
  updateSourceDetached,
  updateSourceEdited,
  updateSourceNoUpstream,
  updateSourceShared,
  updateSourceUpToDate,
} from '../../../shared/i18n/messages.ts';
import type { StarterSession } from '../../../shared/records/starterSession.ts';
import type { UpdateStatus } from '../../../shared/records/update.ts';
import { processAlive, ranAlreadyAt } from '../../common/liveProcess.ts';
import { STALLS, WITHOUT_HOOKS } from '../../git/appGit.ts';
import { git, gitFound } from '../../git/gitProcess.ts';
import { UpdateProblem, type UpdateReading, type UpdateWay } from '../updateWay.ts';
import { askStarter, FOLLOWS_RUN } from './updateRequest.ts';

/** How long the checkout's remote may take to tell of its newest commit. */
const FETCH_LIMIT_MS = 60_000;
const SHORT_COMMIT = 7;
const QUIETLY = ['--quiet', '--no-auto-maintenance', '--no-write-fetch-head', '--no-recurse-submodules'];

/** A branch of the checkout, and what it follows. */
interface Followed {
  readonly branch: string;
  /** The reference that holds what the remote had when it was last asked. */
  readonly upstream: string;
  readonly remote: string;
}

/** A copy that runs from a checkout: its updates are the newer commits of the branch that the checkout follows. */
export function sourceWay(starter: StarterSession): UpdateWay {
  const { root, commit, folder } = starter;
  return {
    currentVersion: short(commit),
    channelChoice: false,
    read: async () => {
      await fetchFollowed(root);
      return readSource(starter);
    },
    prepare: async () => {
      if (othersRunFrom(folder)) throw new UpdateProblem(updateSourceShared);
      // The person may have worked in the checkout since the look.
      const reading = await readSource(starter);
      if (!reading.install) throw new UpdateProblem(whyHeld(reading));
      const { upstream } = await followed(root);
      const to = await git(root, ['rev-parse', upstream]);
      return { replace: async () => askStarter(folder, commit, to), drop: async () => {} };
    },
  };
}

/** GitHub's page that compares two commits of a project, however its address is written; nothing for one that lives elsewhere. */
export function compareUrlOf(remote: string, from: string, to: string): string | undefined {
  const { kind, host, owner, name } = forgeOf(remote);
  if (kind !== 'github' || !owner || !name) return undefined;
  return `https://${host}/${owner}/${name}/compare/${from}...${to}`;
}

/**
 * Whether other apps run from this checkout. They load parts of it late, which must not be another version's. Each has a
 * folder of its process's number, which some other program may have by now.
 */
function othersRunFrom(folder: string): boolean {
  const runs = dirname(folder);
  const others = readdirSync(runs).filter((name) => name !== basename(folder) && /^\d+$/.test(name));
  return others.some((name) => {
    const pid = Number(name);
    if (existsSync(join(runs, name, FOLLOWS_RUN))) return false;
    return processAlive(pid) && ranAlreadyAt(pid, statSync(join(runs, name)).mtimeMs);
  });
}

/** A checkout that is on no branch, or on one that follows no other, has nothing to ask for. */
async function fetchFollowed(root: string): Promise<void> {
  if ((await branchOf(root)) === null) return;
  const { upstream, remote } = await followed(root);
  if (!upstream || remote === '.') return;
  await git(root, [...WITHOUT_HOOKS, ...STALLS, 'fetch', ...QUIETLY, remote], { limitMs: FETCH_LIMIT_MS });
}

/** As far as this computer knows the followed branch. */
async function readSource({ root, commit, last }: StarterSession): Promise<UpdateReading> {
  const nothing = { latestVersion: null, updateAvailable: false } as const;
  const branch = await branchOf(root);
  if (branch === null) return { ...nothing, problem: updateSourceDetached };
  const { upstream, remote } = await followed(root);
  if (!upstream) return { ...nothing, problem: () => updateSourceNoUpstream({ branch }) };
  const newest = await git(root, ['rev-parse', upstream]);
  const counts = await git(root, ['rev-list', '--left-right', '--count', `HEAD...${upstream}`]);
  const [ahead = 0, behind = 0] = counts.split('\t').map(Number);
  const address = await gitFound(root, ['remote', 'get-url', remote]).catch(() => null);
  const page = compareUrlOf(address ?? '', commit, newest);
  if (behind === 0) {
    return {
      ...{ latestVersion: short(newest), updateAvailable: false, page },
      source: { branch, behind },
      notice: () => updateSourceUpToDate({ branch }),
    };
  }
  const held = await heldBack(root, ahead);
  return {
    ...{ latestVersion: short(newest), updateAvailable: true, page },
    source: { branch, behind, ...(held && { held }) },
    notice: () => updateSourceAvailable({ branch, count: behind, commit: short(newest) }),
    ...(!held && { install: { asksPassword: false, restarts: true } }),
    ...(last?.outcome === 'went-back' && {
      problem: () => updateSourceBuildFailed({ from: short(last.from), to: short(last.to) }),
    }),
  };
}

function whyHeld({ source, problem }: UpdateReading): () => string {
  const { branch = '', held } = source ?? {};
  if (held === 'edited') return updateSourceEdited;
  if (held === 'ahead') return () => updateSourceAhead({ branch });
  return problem ?? (() => updateSourceUpToDate({ branch }));
}

function branchOf(root: string): Promise<string | null> {
  return gitFound(root, ['symbolic-ref', '--quiet', '--short', 'HEAD']);
}

async function followed(root: string): Promise<Followed> {
  const format = '--format=%(refname:short)%00%(upstream)%00%(upstream:remotename)';
  const head = await git(root, ['symbolic-ref', 'HEAD']);
  const [branch = '', upstream = '', remote = ''] = (await git(root, ['for-each-ref', format, head])).split(
    '\0',
  );
  return { branch, upstream, remote };
}

async function heldBack(root: string, ahead: number): Promise<NonNullable<UpdateStatus['source']>['held']> {
  const edits = await git(root, ['status', '--porcelain', '--untracked-files=no']);
  if (edits !== '') return 'edited';
  return ahead > 0 ? 'ahead' : undefined;
}

function short(commit: string): string {
  return commit.slice(0, SHORT_COMMIT);
}
