/*
 * Asks a model about a project's existing tasks, one after the other, and hands its judgments to
 * the task service. change starts or stops a check and answers at once, while the run goes on in
 * the background and reports through changed. There is at most one running check for each project;
 * it leaves the map when it ends, and its count is kept in memory for later views.
 */
import { feedTagCheckFinished, projectsGone } from '../../../shared/i18n/messages.ts';
import type { TagCheckChange, TagCheckReach, TagCheckView } from '../../../shared/records/tagCheck.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { DecisionModels } from '../decisionModels.ts';
import { askForTags, type TagQuestionHost } from './tagQuestion.ts';
import type { TagSuggestionFacts } from './tagSuggestion.ts';

export interface TagChecksOptions extends TagQuestionHost {
  readonly decisions: Pick<DecisionModels, 'decide' | 'allowsUse' | 'outsideName'>;
  readonly tasks: TagQuestionHost['tasks'] & Pick<TaskService, 'list' | 'listLive' | 'tags'>;
  readonly changed: (view: TagCheckView) => void;
  readonly tell: (line: string) => void;
}

/**
 * The same object sits in the map and in the run, so a view sees done grow. done also counts tasks
 * that were passed over, and ended resolves only after the last view was sent.
 */
interface RunningCheck {
  readonly reach: TagCheckReach;
  readonly of: number;
  done: number;
  readonly stop: AbortController;
  readonly ended: Promise<void>;
}

/** Judges a project's existing tasks by its tags, when the captain asks for it. */
export class TagChecks {
  readonly #options: TagChecksOptions;
  readonly #running = new Map<string, RunningCheck>();
  readonly #checked = new Map<string, number>();

  constructor(options: TagChecksOptions) {
    this.#options = options;
  }

  view(projectId: string): TagCheckView {
    const { decisions, tasks } = this.#options;
    const hasTags = tasks.projects.tags(projectId).length > 0;
    const answerer = decisions.outsideName('tags');
    const running = this.#running.get(projectId);
    const checked = this.#checked.get(projectId);
    // A project without tags shows 0 requests, as askForTags sends none for it.
    const requests = (reach: TagCheckReach) => (hasTags ? this.#reached(projectId, reach).length : 0);
    return {
      projectId,
      isOn: decisions.allowsUse('tags'),
      ...(answerer !== undefined && { answerer }),
      requests: { open: requests('open'), every: requests('every') },
      ...(running && { running: { reach: running.reach, done: running.done, of: running.of } }),
      ...(checked !== undefined && { checked }),
    };
  }

  /**
   * Unlike view, this counts the tasks even while the project has no tags, since the request is
   * for suggesting some.
   */
  suggestionFacts(projectId: string): TagSuggestionFacts {
    const { decisions, tasks } = this.#options;
    const project = tasks.projects.get(projectId);
    if (!project) throw new Error(projectsGone());
    const { id, key, name } = project;
    const answerer = decisions.outsideName('tags');
    return {
      project: { id, key, name },
      reaches: {
        open: this.#reached(projectId, 'open').length,
        every: this.#reached(projectId, 'every').length,
      },
      auto: decisions.allowsUse('tags'),
      ...(answerer !== undefined && { answerer }),
    };
  }

  change(change: TagCheckChange): TagCheckView {
    const { projectId } = change;
    // A stop only raises the signal, so the view returned here can still show the check as
    // running. A start during a running check changes nothing, not even its reach.
    if (change.op === 'stop') this.#running.get(projectId)?.stop.abort();
    else if (!this.#running.has(projectId)) this.#start(projectId, change.reach);
    return this.view(projectId);
  }

  async stop(): Promise<void> {
    // Copied first, because each run takes itself out of the map while this waits.
    const running = [...this.#running.values()];
    for (const { stop } of running) stop.abort();
    await Promise.all(running.map(({ ended }) => ended));
  }

  #start(projectId: string, reach: TagCheckReach): void {
    // The list is fixed at the start: tasks filed during the check are not in it, and the total
    // stays the same.
    const taskIds = this.#reached(projectId, reach);
    const stop = new AbortController();
    const ended = Promise.withResolvers<void>();
    const check = { reach, of: taskIds.length, done: 0, stop, ended: ended.promise };
    // Has to come before the run, which begins at once and whose views read the check from this
    // map.
    this.#running.set(projectId, check);
    void this.#run(projectId, taskIds, check).finally(ended.resolve);
  }

  async #run(projectId: string, taskIds: readonly string[], check: RunningCheck): Promise<void> {
    const { tasks, changed, tell } = this.#options;
    let checked: number | undefined;
    try {
      checked = await this.#judge(projectId, taskIds, check);
    } catch (error) {
      // After an error checked stays undefined: no closing line is told, and the count of an
      // earlier check stands.
      console.error(
        `[decisions] The tasks of project ${projectId} could not all be checked for tags:`,
        error,
      );
    }
    // Taken out before the last view is sent, or that view would still show a running check. A
    // stopped check gets here too, with the count it had reached.
    this.#running.delete(projectId);
    if (checked !== undefined) {
      this.#checked.set(projectId, checked);
      const project = tasks.projects.get(projectId)?.name ?? '';
      tell(feedTagCheckFinished({ project, count: checked }));
    }
    changed(this.view(projectId));
  }

  /** Answers how many tasks have other tags now. */
  async #judge(projectId: string, taskIds: readonly string[], check: RunningCheck): Promise<number> {
    const { decisions, tasks, changed } = this.#options;
    const { signal } = check.stop;
    let checked = 0;
    for (const taskId of taskIds) {
      // Read again before each task, so turning the switch off ends the check early, like a stop.
      if (signal.aborted || !decisions.allowsUse('tags')) break;
      const task = tasks.get(taskId);
      // A task that is gone or has moved to another project since the start costs no request, but
      // still counts as done.
      const judgments = task?.projectId === projectId && (await askForTags(task, this.#options, signal));
      // An answer that comes in after a stop is dropped unwritten.
      if (signal.aborted) break;
      // The answer was about the title as it was asked; if the task was renamed meanwhile, it is
      // not used.
      const isSame = task && tasks.get(taskId)?.title === task.title;
      if (judgments && isSame && tasks.tags.judge(taskId, judgments).kept > 0) checked += 1;
      check.done += 1;
      changed(this.view(projectId));
    }
    return checked;
  }

  #reached(projectId: string, reach: TagCheckReach): readonly string[] {
    const { tasks } = this.#options;
    const all = reach === 'open' ? tasks.listLive() : tasks.list();
    return all.flatMap((task) => {
      const isReached = task.projectId === projectId && task.kind === 'work';
      // Strings are not spread by flatMap, so each task gives one whole id or nothing.
      return isReached && (reach === 'every' || !isClosedTask(task)) ? task.id : [];
    });
  }
}
