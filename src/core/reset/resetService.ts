import { accessSync, constants, existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import {
  resetCantConfirm,
  resetNoRestart,
  resetNoRoom,
  resetProjectMissing,
  resetReason,
  resetUnsavedWork,
  secretsNoConfirmation,
} from '../../shared/i18n/messages.ts';
import type { ResetAnswer, ResetScope } from '../../shared/records/reset.ts';
import { dataPath } from '../common/dataFolder.ts';
import { wayInto } from '../common/pathWithin.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { copiesOf } from '../git/copiesOf.ts';
import { commonDirOf } from '../git/repoConfig.ts';
import { forgetAllTasks } from '../git/taskRemotes.ts';
import type { FreshAuthentication, HostReset } from '../host.ts';
import { DATABASE_FILE } from '../storage/compatibility.ts';
import { forgetWorktreesIn, projectFolder, worktreeLink } from '../workspace/worktreeFolder.ts';
import { askedResetMark, writeResetMark } from './resetMark.ts';
import { withinMs } from './withinMs.ts';

/** For one step that another computer or service takes part in. */
export const RESET_STEP_MS = 5_000;
/** For all that the crew's programs and kept jobs have to stop. */
export const RESET_PROGRAMS_MS = 60_000;

export interface ResetHost {
  readonly dataFolder: string;
  readonly reset: HostReset | undefined;
  readonly startAgain: (() => void) | undefined;
  readonly authentication: FreshAuthentication | undefined;
  readonly tasks: { listLive(): readonly { readonly repoId: string | null }[] };
  readonly crew: { dropAll(): Promise<void> };
  /** Those of closed tasks whose work could not be saved yet. */
  readonly closedCopies: { retry(): Promise<void> };
  /** Copies that are kept ready for later tasks are still being made of those that went. */
  readonly workspace: { poolSettled(): Promise<void> };
  readonly keptJobs: {
    list(): { readonly jobs: readonly { readonly id: string }[] };
    remove(id: string, say: (words: string) => void): Promise<unknown>;
  };
  readonly projects: { list(): readonly { readonly id: string; readonly path: string }[] };
  readonly integrations: {
    view(): { readonly integrations: readonly { readonly id: string }[] };
    remove(id: string): Promise<unknown>;
  };
  readonly devices: {
    list(): readonly { readonly id: string }[];
    remove(id: string, drop: { readonly isForced: boolean }): Promise<unknown>;
  };
}

/** Takes this computer's app back to how it was just installed, once the system says that the person is there. */
export class ResetService {
  readonly #host: ResetHost;
  readonly #once = singleFlight((_: 'reset') => this.#reset());

  constructor(host: ResetHost) {
    this.#host = host;
  }

  scope(): ResetScope {
    return { tasks: this.#host.tasks.listLive().length };
  }

  /** Throws a sentence where this computer can't reset; nothing has changed then. */
  reset(): Promise<ResetAnswer> {
    return this.#once('reset');
  }

  async #reset(): Promise<ResetAnswer> {
    const { authentication, startAgain } = this.#host;
    await this.#refuseWhereImpossible();
    if (!(await authentication?.confirm('reset', resetReason()))) return { outcome: 'kept' };
    await this.prepare();
    startAgain?.();
    return { outcome: 'restarting' };
  }

  async #refuseWhereImpossible(): Promise<void> {
    const { authentication, startAgain, dataFolder } = this.#host;
    if (!startAgain) throw new Error(resetNoRestart());
    const refusal = await confirmationRefusal(authentication);
    if (refusal !== undefined) throw new Error(refusal);
    refuseUnwritable(dirname(resolve(dataFolder)));
    this.#refuseUnsaved();
  }

  /** The work of a task is saved in its project, which may lie on a disk that isn't there now. */
  #refuseUnsaved(): void {
    const { tasks, projects } = this.#host;
    const worked = new Set(tasks.listLive().map(({ repoId }) => repoId));
    const missing = projects.list().find(({ id, path }) => worked.has(id) && !existsSync(path));
    if (missing) throw new Error(resetProjectMissing({ folder: missing.path }));
  }

  /** For whoever has the person's word: undoes what reaches beyond the data folder, and has the next start delete that. */
  async prepare(): Promise<void> {
    const { crew, closedCopies, workspace, keptJobs, dataFolder, reset } = this.#host;
    this.#refuseUnsaved();
    const programs = async () => {
      await crew.dropAll();
      await closedCopies.retry();
      const { jobs } = keptJobs.list();
      await Promise.all(jobs.map(({ id }) => keptJobs.remove(id, () => {})));
    };
    await step('the work of open tasks', programs(), RESET_PROGRAMS_MS);
    await this.#refuseLeftWork();
    await step('the copies for later tasks', workspace.poolSettled(), RESET_PROGRAMS_MS);
    for (const { path } of this.#host.projects.list()) {
      if (wayInto(dataFolder, path) === undefined)
        await step(path, clearProject(path, dataFolder), RESET_PROGRAMS_MS);
    }
    await Promise.all([...this.#farewells()]);
    writeResetMark(dataFolder, askedResetMark(reset?.outside ?? [], reset?.stores));
  }

  /** A task's working copy goes once its work is saved in the project; with one that is still there the work would go too. */
  async #refuseLeftWork(): Promise<void> {
    const { dataFolder } = this.#host;
    const worktrees = dataPath(dataFolder, 'worktrees');
    for (const name of (await unlessMissing(readdir(worktrees))) ?? []) {
      const link = await worktreeLink(join(worktrees, name));
      if (link === undefined || wayInto(dataFolder, link.commonDir) !== undefined) continue;
      throw new Error(resetUnsavedWork({ folder: projectFolder(link) }));
    }
  }

  *#farewells(): Generator<Promise<void>> {
    const { integrations, devices } = this.#host;
    for (const { id } of integrations.view().integrations) {
      yield step(`the sign-in of ${id}`, integrations.remove(id), RESET_STEP_MS);
    }
    for (const { id } of devices.list()) {
      yield step(`the farewell to ${id}`, devices.remove(id, { isForced: true }), RESET_STEP_MS);
    }
  }
}

/** Why this computer can't ask whether it is the person; no click or typed word stands in for that, since agents have those. */
export async function confirmationRefusal(
  authentication: FreshAuthentication | undefined,
): Promise<string | undefined> {
  const command = authentication ? await authentication.missing() : '';
  if (command === undefined) return undefined;
  return command === '' ? resetCantConfirm() : secretsNoConfirmation({ command });
}

/** What fails or takes too long is passed over: the person asked for a fresh start, and gets it. */
async function step(what: string, work: Promise<unknown>, ms: number): Promise<void> {
  try {
    if ((await withinMs(work, ms)) === 'timed-out') console.error(`[reset] ${what} took too long`);
  } catch (error) {
    console.error(`[reset] ${what} stays as it is:`, error);
  }
}

/** The project keeps its files, branches and commits. */
async function clearProject(path: string, dataFolder: string): Promise<void> {
  const commonDir = await unlessMissing(commonDirOf(path));
  if (commonDir === undefined) return;
  await forgetWorktreesIn(commonDir, dataFolder);
  const others = (await copiesOf(path)).filter(({ folder }) => isTaskCopy(folder));
  await forgetAllTasks(path, new Set(others.map(({ branch }) => branch)));
}

/** Whether a working copy is that of a task, by the data folder that it lies in. */
function isTaskCopy(folder: string): boolean {
  return existsSync(join(folder, '../..', DATABASE_FILE));
}

/** The mark of the reset lies beside the data folder, and the folder is put aside there. */
function refuseUnwritable(parent: string): void {
  try {
    accessSync(parent, constants.W_OK);
  } catch {
    throw new Error(resetNoRoom({ folder: parent }));
  }
}
