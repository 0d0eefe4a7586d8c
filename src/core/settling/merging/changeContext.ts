/*
 * Finds where a task's change lies and what its working copy has checked out. `locate` goes by the
 * records and answers with a sentence where there is no such change, so callers test for a string.
 * The two committed methods ask the working copy and throw instead.
 */
import { taskHandle } from '../../../shared/records/task.ts';
import type { CheckedOut } from '../../workspace/workspace.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { Changes, LocatedChange } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'tasks' | 'taskCopies' | 'repoOf' | 'forgeOf'>;

/** Where a task's change lies: its project, the code host, its branch and its working copy. */
export class ChangeContext implements Changes {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  locate(taskId: string): LocatedChange | string {
    const { tasks, repoOf, forgeOf } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return `There is no task ${taskId}.`;
    const repo = repoOf(task);
    if (repo === undefined) return `${taskHandle(task)} has no project, so it has no change to merge there.`;
    // The source decides whom the refusal names: the task when it set local-only itself, otherwise
    // the project.
    const { value: delivery, source } = tasks.policiesOf(task).delivery;
    if (delivery === 'local-only') {
      return source === 'task'
        ? `Task ${taskId} ships local-only: its work merges locally, and no code host has a change of it.`
        : `${repo.name} is local-only: its work merges locally, and no code host has a change of it.`;
    }
    // Asked after the policy, so local-only work gets no location even if its project lies on a
    // code host.
    const forge = forgeOf(repo);
    if (forge === undefined) return `${repo.name} lies on no code host that has pull requests.`;
    return { task, repo, forge, delivery, branch: task.branch };
  }

  async committedHead(taskId: string): Promise<string> {
    return (await this.#checkedOut(taskId)).head;
  }

  async committedBranch(taskId: string): Promise<string> {
    const { branch } = await this.#checkedOut(taskId);
    // A copy that is on no branch still has a head, so committedHead answers where this one
    // throws.
    if (branch !== null) return branch;
    throw new Error('Your working copy is on no branch now: check out the branch of your change first.');
  }

  async #checkedOut(taskId: string): Promise<CheckedOut> {
    const { tasks, taskCopies } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) throw new Error(`There is no task ${taskId}.`);
    return taskCopies.checkedOut(task);
  }
}
