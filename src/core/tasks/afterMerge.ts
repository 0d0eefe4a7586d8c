/*
 * Handles the steps agreed on a merge card through three stages. Before the merge, refusal checks
 * them and shown describes them; afterwards, activate files new tasks or lets named ones start,
 * then ties their waits and records allowances. What was carried out is kept in the merged task's
 * delivery record, which activate reads to avoid repeating a step and filed reads to list the new
 * tasks. Reads and patches go through the writer, links through the graph and new tasks through
 * the filing.
 */
import { randomUUID } from 'node:crypto';
import {
  isClosedTask,
  type TaskActor,
  type TaskRecord,
  taskHandle,
  titleAndKey,
} from '../../shared/records/task.ts';
import type { AfterMergeStep } from '../../shared/records/taskAfterMerge.ts';
import type { FiledAfterMergeStep } from '../../shared/records/taskDelivery.ts';
import type { TaskFiling } from './filing.ts';
import { agreedSteps } from './mergedStory.ts';
import type { TaskPlace, TaskProjects } from './projects.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';

/** A step as the merge card draws it. */
export interface ShownAfterMergeStep {
  readonly title: string;
  readonly goal: string;
  /**
   * Left out when the step names nothing or only blanks.
   */
  readonly uses?: string;
  /** The keys of the tasks it waits for that are still open. */
  readonly waitsFor: readonly string[];
}

/** What follows a merge: refused while it can't work, shown on the merge card, and filed with the merged close. */
export class AfterMerge {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #filing: TaskFiling;
  readonly #projects: TaskProjects;

  constructor(writer: TaskWriter, graph: TaskGraph, filing: TaskFiling, projects: TaskProjects) {
    this.#projects = projects;
    this.#writer = writer;
    this.#graph = graph;
    this.#filing = filing;
  }

  /** Why the first faulty step can't follow the task's merge. */
  refusal(mergedId: string, steps: readonly AfterMergeStep[]): string | undefined {
    for (const step of steps) {
      const own =
        step.task === undefined
          ? this.#newStepRefusal(mergedId, step)
          : this.#namedTaskRefusal(mergedId, step);
      // The waits are looked at only once the step itself passes, so #waitRefusal can count on a
      // named task that exists.
      const refusal = own ?? this.#waitRefusal(step);
      if (refusal !== undefined) return refusal;
    }
    return undefined;
  }

  /**
   * Steps may name keys that no longer resolve: such waits are dropped, and such a task falls back
   * to the step's own title and goal.
   */
  shown(steps: readonly AfterMergeStep[]): readonly ShownAfterMergeStep[] {
    const { tasks } = this.#writer;
    return steps.map((step) => {
      const task = step.task === undefined ? undefined : tasks.resolve(step.task);
      const open = (step.blockedBy ?? []).flatMap((key) => tasks.resolve(key) ?? []);
      return {
        title: task?.title ?? continueTitle(step),
        goal: task?.goal ?? step.goal ?? '',
        ...(step.uses?.trim() && { uses: step.uses.trim() }),
        waitsFor: open.filter((wait) => !isClosedTask(wait)).map(taskHandle),
      };
    });
  }

  /** The tasks that were filed when the task was merged, by the keys they have now. */
  filed(mergedId: string): readonly FiledAfterMergeStep[] {
    const { tasks } = this.#writer;
    const steps = tasks.get(mergedId)?.delivery?.afterMergeSteps ?? [];
    return steps.map((step) => {
      // A filed task that can't be found any more is still listed, as it was recorded at the
      // merge.
      const task = tasks.standing(step.id ?? '');
      return task === undefined ? step : { id: task.id, key: taskHandle(task), title: task.title };
    });
  }

  /**
   * Carries out the agreed steps, each once however often this is called and whatever became of it since. Nothing here
   * stops a merge that happened: a wait that can't be kept is left out and noted.
   */
  activate(mergedId: string, mergedBy?: TaskActor): void {
    const writer = this.#writer;
    writer.write(() => {
      const merged = writer.mustGet(mergedId);
      const { steps, clickedCard } = agreedSteps(merged, mergedBy);
      // These lists are the memory of earlier calls. They are read before the loop and written
      // back extended after it, so what earlier calls recorded is kept.
      const { afterMergeSteps = [], afterMergeSetGoing = [] } = merged.delivery ?? {};
      const filed: FiledAfterMergeStep[] = [];
      const going: string[] = [];
      for (const step of steps) {
        // A step for the steerwright has no task to file or start, so it is passed over here.
        const task = step.doer === 'steerwright' ? undefined : this.#taskOf(merged, step);
        if (task === undefined) continue;
        if (step.task !== undefined) going.push(task.id);
        else filed.push({ id: task.id, key: taskHandle(task), title: task.title });
        this.#keepWaits(merged, step, task);
        // Without a clicked card there is no yes to record, and the step goes on without an
        // allowance.
        if (clickedCard !== undefined) this.#allow(merged, step, task, clickedCard);
      }
      const done = {
        ...(filed.length > 0 && { afterMergeSteps: [...afterMergeSteps, ...filed] }),
        ...(going.length > 0 && { afterMergeSetGoing: [...afterMergeSetGoing, ...going] }),
      };
      if (writer.tasks.delivery.patch(mergedId, done)) writer.touched(mergedId);
    });
  }

  /** The step's task, filed or set going; nothing when an earlier call saw to the step. */
  #taskOf(merged: TaskRecord, step: AfterMergeStep): TaskRecord | undefined {
    const { afterMergeSteps = [], afterMergeSetGoing = [] } = merged.delivery ?? {};
    if (step.task === undefined) {
      // A new step has no id of its own, so it is known by its title. The title compared is the
      // one saved at filing, so renaming the task later doesn't get the step filed twice.
      const isFiled = afterMergeSteps.some(({ title }) => title === continueTitle(step));
      return isFiled ? undefined : this.#file(merged, step);
    }
    const task = this.#writer.tasks.resolve(step.task);
    // A named task is known by its id, so one that was set going before and has since been stopped
    // is not started again.
    if (task === undefined || afterMergeSetGoing.includes(task.id)) return undefined;
    this.#setGoing(merged, task);
    return task;
  }

  /**
   * Files the new task even where the named project can't take it: it then lands in the merged
   * task's project and repository, with a note saying why.
   */
  #file(merged: TaskRecord, step: AfterMergeStep): TaskRecord {
    const place = this.#placeOf(merged, step);
    const { projectId, repoId } =
      typeof place === 'string' ? merged : { projectId: place.project.id, repoId: place.repoId };
    const goal = step.goal ?? '';
    const task = this.#filing.create({
      id: randomUUID(),
      title: continueTitle(step),
      goal,
      prompt: `Goal: ${goal}\n\nWhy: ${step.why ?? ''}\n\nThis follows the merge of ${titleAndKey(merged)}.`,
      projectId,
      repoId,
      shape: { internal_step: true },
      actor: 'host',
    });
    this.#graph.link(task.id, merged.id, 'discovered-from', 'host');
    const target = { ref: taskHandle(merged), targetId: merged.id };
    this.#writer.tasks.references.set(task.id, 'continues', [target], 'host', this.#writer.now);
    if (typeof place === 'string') this.#noteNews(task.id, `filed beside ${titleAndKey(merged)}: ${place}`);
    return task;
  }

  /** Where a new step's task belongs, which a project of several repositories may leave open: then it says why. */
  #placeOf(merged: TaskRecord, { project: named }: AfterMergeStep): TaskPlace | string {
    // A merged task whose project can't be found counts as lying in the scratch project.
    const beside = this.#projects.get(merged.projectId) ?? this.#projects.scratch();
    if (named === undefined) return { project: beside, repoId: merged.repoId };
    try {
      // The name may be a project's key or its id; what matches no key is passed on as an id.
      return this.#projects.placeOf(this.#projects.byKey(named)?.id ?? named, merged.repoId);
    } catch (error) {
      // Only a refusal becomes text, for the card before the merge or for a note after it. Any
      // other error is a real failure and goes on up.
      if (error instanceof TaskGraphRefusal) return error.message;
      throw error;
    }
  }

  /** Lets an existing task start by itself; one that started or closed since needs nothing. */
  #setGoing(merged: TaskRecord, task: TaskRecord): void {
    const writer = this.#writer;
    // Only an open task that isn't yet set to start when ready is changed, so no second event is
    // written for one that already is.
    if (task.status !== 'open' || task.startPolicy === 'when-ready') return;
    writer.patch(task.id, { startPolicy: 'when-ready', backlogSince: null, stoppedAt: null });
    const text = `starts when ready, after the merge of ${titleAndKey(merged)}`;
    const data = { startPolicy: 'when-ready', news: false };
    writer.addEvent({ taskId: task.id, actor: 'host', kind: 'note', text, data });
  }

  /**
   * Ties both directions: what the step waits for is linked as blocking its task, and what it
   * holds is moved from waiting on the merged task to waiting on the step's task. Keys that
   * resolve to nothing are skipped.
   */
  #keepWaits(merged: TaskRecord, step: AfterMergeStep, task: TaskRecord): void {
    const { tasks, links } = this.#writer;
    for (const blocker of (step.blockedBy ?? []).flatMap((key) => tasks.resolve(key) ?? [])) {
      try {
        this.#graph.link(blocker.id, task.id, 'blocks', 'host', { holdsMerge: true });
      } catch (error) {
        // One refused wait is noted on the task and the loop goes on, so the remaining waits are
        // still tied.
        if (!(error instanceof TaskGraphRefusal)) throw error;
        const text = `could not wait for ${titleAndKey(blocker)} as its merge card listed: ${error.message}`;
        this.#noteNews(task.id, text);
      }
    }
    // A closed task has nothing left to wait for, so no waiter is moved onto it.
    if (isClosedTask(task)) return;
    for (const waiter of (step.holds ?? []).flatMap((key) => tasks.resolve(key) ?? [])) {
      if (isClosedTask(waiter) || waiter.id === task.id) continue;
      if (this.#graph.carryWait(merged.id, waiter.id, task.id, 'host')) continue;
      // Where the waiter has no blocking link from the merged task, there was no wait to carry on
      // and nothing to report.
      if (!links.get({ fromId: merged.id, toId: waiter.id, type: 'blocks' })) continue;
      this.#noteNews(
        waiter.id,
        `could not keep waiting for the rest of ${titleAndKey(merged)} in ${titleAndKey(task)}, as its merge card listed: the wait would close a cycle`,
      );
    }
  }

  /** The captain's click on a card that said what a step will use is the yes to it. */
  #allow(merged: TaskRecord, step: AfterMergeStep, task: TaskRecord, card: string): void {
    const covers = step.uses?.trim();
    if (!covers) return;
    const writer = this.#writer;
    const words = `Merge, on the merge card of ${titleAndKey(merged)}, which listed this step`;
    const standing = writer.mustGet(task.id).delivery?.captainAllowances ?? [];
    // The same card and the same wording count as one yes, so a repeated call adds no second
    // entry; other wording on that card is a yes of its own.
    if (standing.some((yes) => yes.card === card && yes.covers === covers)) return;
    const captainAllowances = [...standing, { words, covers, card, at: writer.now, revision: writer.seq() }];
    if (writer.tasks.delivery.patch(task.id, { captainAllowances })) writer.touched(task.id);
  }

  #noteNews(taskId: string, text: string): void {
    this.#writer.addEvent({ taskId, actor: 'host', kind: 'note', text, data: { news: true } });
  }

  /**
   * Checks the text first and the place last, through the same #placeOf that filing uses, so a
   * project that would be refused then is already named on the card.
   */
  #newStepRefusal(mergedId: string, step: AfterMergeStep): string | undefined {
    const name = step.title ? `The step "${step.title}"` : 'A step after the merge';
    if (!step.title?.trim() || !step.goal?.trim() || !step.why?.trim()) {
      return `${name} needs a title, a goal and why.`;
    }
    if (step.doer === 'steerwright') {
      // Picks the first extra that is present at all. An empty list of waits yields undefined and
      // passes, while a single key in blockedBy is enough to refuse the step.
      const more = step.project ?? step.uses ?? step.blockedBy?.[0] ?? step.holds?.[0];
      return more === undefined ? undefined : steerwrightRefusal(name);
    }
    const place = this.#placeOf(this.#writer.mustGet(mergedId), step);
    return typeof place === 'string' ? `${name} can't be filed: ${place}` : undefined;
  }

  #namedTaskRefusal(mergedId: string, step: AfterMergeStep): string | undefined {
    const reference = step.task ?? '';
    if (step.doer === 'steerwright') return steerwrightRefusal(`The step "${step.title ?? reference}"`);
    const task = this.#writer.tasks.resolve(reference);
    if (task === undefined) return `There is no task "${reference}" to go on with after the merge.`;
    const handle = titleAndKey(task);
    if (task.id === mergedId) return `${handle} is this task itself, which can't follow its own merge.`;
    if (isClosedTask(task)) return `${handle} is closed and can't be set going.`;
    if (task.status === 'active') return `${handle} is already running.`;
    const waitsAlready = this.#writer.links.get({ fromId: mergedId, toId: task.id, type: 'blocks' });
    // A task is fit to follow if it starts only on request or already waits for this merge. One
    // that is ready to start by itself could run before the merge, so it is refused.
    if (task.startPolicy === 'on-request' || waitsAlready) return undefined;
    return `${handle} is already set to start on its own, before the merge.`;
  }

  /** A step can't wait for what already waits for it, or for what the step is to hold. */
  #waitRefusal(step: AfterMergeStep): string | undefined {
    const { tasks } = this.#writer;
    const own = step.task === undefined ? [] : [tasks.resolve(step.task)];
    // The step's own task and the tasks it holds are tested alike, since each would end up waiting
    // for what the step waits for.
    const held = [...own, ...(step.holds ?? []).map((key) => tasks.resolve(key))];
    for (const key of [...(step.blockedBy ?? []), ...(step.holds ?? [])]) {
      if (tasks.resolve(key) === undefined) return `There is no task "${key}" to wait for after the merge.`;
    }
    for (const key of step.blockedBy ?? []) {
      const wait = tasks.resolve(key);
      // Say a step waits for A and holds B, while A already waits for B: B would wait for the
      // step, the step for A and A for B. Each pair is put to the graph to find such a ring before
      // the merge.
      const circle = held.find((task) => wait && task && this.#graph.circle(wait.id, task.id));
      if (wait && circle) {
        return `${titleAndKey(wait)} already waits for ${titleAndKey(circle)}: nothing could ever start.`;
      }
    }
    return undefined;
  }
}

/**
 * The card, the filed task and the check for an earlier filing all use this title. If the wording
 * changed, steps filed under the old one would no longer be recognised.
 */
function continueTitle(step: AfterMergeStep): string {
  return `Continue: ${step.title ?? ''}`;
}

function steerwrightRefusal(step: string): string {
  return `${step} is the steerwright's change in the app, so it names no task, project, wait or thing it uses.`;
}
