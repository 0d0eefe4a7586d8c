/*
 * Ends tasks whose work is given up, together with their open parts and pull requests, or hands a
 * task that never started on to another one. A drop claims the task itself, while a discard runs
 * inside a settle that already holds the claim. Both look for held work before they close
 * anything, and close a task before its pull request. Refusals come back as outcomes and leave the
 * tasks as they were.
 */
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { DropAsk, Drops, SettleOutcome } from '../settlingCore.ts';
import { heldWorkRefusal } from './heldWork.ts';
import { OwnPulls } from './ownPulls.ts';
import { closedRefusal, heldBySettle, refused } from './settleChecks.ts';

type Host = ConstructorParameters<typeof OwnPulls>[0] &
  Pick<SettleServiceHost, 'closings' | 'exclusion' | 'taskCopies' | 'tasks'>;

/** Ends work that nobody wants any more, whoever says so. */
export class TaskDrop implements Drops {
  readonly #host: Host;
  readonly #pulls: OwnPulls;

  constructor(host: Host) {
    this.#host = host;
    this.#pulls = new OwnPulls(host);
  }

  async drop(reference: string, ask: DropAsk): Promise<SettleOutcome> {
    const { tasks, exclusion } = this.#host;
    const task = tasks.graph.mustResolve(reference);
    if (isClosedTask(task)) return closedRefusal(task);
    // Shares the claims of `settleTask`, so a drop and a merge of the same task can't overlap.
    const claim = exclusion.claim(task.id, 'discard');
    if (claim === undefined) return heldBySettle(task, 'drop');
    try {
      // Awaited here so that the claim is held until the drop is over, even if it throws.
      return await (ask.carriedBy === undefined
        ? this.#drop(task, ask)
        : this.#handOn(task, ask.carriedBy, ask));
    } finally {
      claim.release();
    }
  }

  /** For a settle that holds the task. A failed attempt that is closed already only gives up its pull request. */
  async discard(
    task: TaskRecord,
    { actor, confirm = false }: Pick<DropAsk, 'actor' | 'confirm'>,
  ): Promise<SettleOutcome> {
    // A task that is closed already skips the held-work check and the close, and goes straight to
    // its pull request.
    if (!isClosedTask(task)) {
      const held = await this.#heldWork([task], { actor, confirm });
      if (held) return held;
      const close = { status: 'dropped', reason: dropReason(task), actor } as const;
      // A false answer is taken to mean that the task was closed in the meantime, and its pull
      // request is then left alone.
      if (!(await this.#host.closings.closeTask(task.id, close))) return closedRefusal(task);
    }
    const pull = await this.#pulls.close(task);
    // `pull` is empty where there is nothing to say, and the text is then just "Discarded."
    return { ok: true, text: `Discarded.${pull && ` ${pull}`}` };
  }

  async #drop(task: TaskRecord, ask: DropAsk): Promise<SettleOutcome> {
    const { tasks, closings } = this.#host;
    const { actor, reason: text, confirm = false } = ask;
    // `confirm` lifts two barriers: this one about open parts, and the held-work check below.
    const refusal = confirm ? undefined : tasks.graph.partsRefusal(task);
    if (refusal) {
      const more = 'To drop the parts with it, pass confirm once the captain agrees.';
      return refused(`${refusal.text} ${more}`, { refusal });
    }
    const open = [...this.#openParts(task.id), task];
    // A script would go on with what it hears of its parts, and file others: it ends before them.
    const isProgram = ({ shape }: TaskRecord) => shape?.program !== undefined;
    // Both filters keep the order they find. With a program P that has parts a and b under task T,
    // `open` is a, b, P, T and `dropped` is P, a, b, T.
    const dropped = [...open.filter(isProgram), ...open.filter((each) => !isProgram(each))];
    // The whole list is checked before the first close, so held work in one part stops the drop
    // while everything is still open.
    const held = await this.#heldWork(dropped, ask);
    if (held) return held;
    const pulls: string[] = [];
    for (const each of dropped) {
      const close = { status: 'dropped', reason: dropReason(each), actor } as const;
      // A program closes without its parts, because each of them has its own turn in this loop,
      // with its own reason and pull request.
      const parts = isProgram(each) && { leavesParts: true as const };
      await closings.closeTask(each.id, { ...close, ...parts, ...(text && { text }) });
      pulls.push(await this.#pulls.close(each));
    }
    // Tasks without a pull request add an empty string, which the filter removes before joining.
    const said = [`Dropped ${taskHandle(task)} "${task.title}".`, ...pulls].filter(Boolean);
    return { ok: true, text: said.join(' ') };
  }

  /** Another task does the work, so nothing of it is lost. */
  async #handOn(task: TaskRecord, reference: string, { actor, reason }: DropAsk): Promise<SettleOutcome> {
    const { tasks, closings } = this.#host;
    const carrier = tasks.graph.mustResolve(reference);
    const [handle, next] = [taskHandle(task), taskHandle(carrier)];
    // The carrier has to be another task, and one that was not dropped itself. A carrier that is
    // done is accepted.
    if (carrier.id === task.id || carrier.status === 'dropped') {
      return refused(`Cannot drop ${handle}: ${next} does not carry its work on.`);
    }
    if (task.startedAt !== null) {
      return refused(
        `Cannot drop ${handle} in favour of ${next}: it has started. Close it with settle_task done, why carried_on.`,
      );
    }
    const refusal = tasks.graph.partsRefusal(task);
    if (refusal) return refused(refusal.text, { refusal });
    // Closed as done and superseded, not as dropped, since the work goes on elsewhere.
    const close = { status: 'done', reason: 'superseded', actor, ...(reason && { text: reason }) } as const;
    // The link is made as part of the close, through its `alongside` callback, rather than as a
    // separate step after it.
    await closings.closeTask(task.id, close, () => {
      tasks.graph.link(task.id, carrier.id, 'replaced-by', actor);
    });
    return { ok: true, text: `${next} carries on its work.` };
  }

  async #heldWork(
    dropped: readonly TaskRecord[],
    { actor, confirm }: Pick<DropAsk, 'actor' | 'confirm'>,
  ): Promise<SettleOutcome | undefined> {
    // Only the steerwright is stopped by held work, and only without `confirm`; for other actors
    // the copies aren't even looked at.
    if (actor !== 'steerwright' || confirm) return undefined;
    for (const task of dropped) {
      const refusal = heldWorkRefusal(task, await this.#host.taskCopies.heldWork(task));
      if (refusal) return refused(refusal.text, { refusal });
    }
    return undefined;
  }

  /** Every open part under a task, each after its own parts. */
  #openParts(id: string, seen = new Set([id])): readonly TaskRecord[] {
    // `seen` starts with the task itself, so a cycle ends and a part reached by two paths is
    // listed once. Parts a and b, where a has part a1, give a1, a, b.
    return this.#host.tasks.graph.children(id).flatMap((part) => {
      if (isClosedTask(part) || seen.has(part.id)) return [];
      seen.add(part.id);
      return [...this.#openParts(part.id, seen), part];
    });
  }
}

/** Work that never began is only called off. */
function dropReason({ startedAt }: TaskRecord): 'cancelled' | 'discarded' {
  return startedAt === null ? 'cancelled' : 'discarded';
}
