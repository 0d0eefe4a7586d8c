/*
 * Keeps a list of watched runs in each task's delivery record and, on each look, reads the due
 * ones from the code host. A run that goes on, or a failure that may pass, is put off to a later
 * time until the bound is reached; anything else takes the watch away and hands the crewmate one
 * wake. The state lives in the task record, not in the class, so each step reads it afresh and
 * finds its watch by run and start time. A caller has to call look repeatedly, since nothing here
 * sets a timer.
 */
import type { RunWatch } from '../../../shared/records/changeChecks.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import { SUPERVISOR_STEER } from '../../crew/crewCore.ts';
import { ForgeError, isTransientForgeFailure } from '../../forge/failures.ts';
import type { Forge, WorkflowRun } from '../../forge/forge.ts';
import { runEndedWake } from '../../wakes/checks.ts';
import type { ChecksHost } from './checksHost.ts';
import { CHECK_WATCH_BOUND_MS, watchOn } from './checkWatch.ts';

type Host = Pick<ChecksHost, 'crew' | 'forgeOf' | 'inbox' | 'now' | 'repoOf' | 'tasks'>;

/** What became of a run, or why nobody can tell. */
type RunReading =
  | { readonly kind: 'running'; readonly run: WorkflowRun }
  | { readonly kind: 'ended'; readonly run: WorkflowRun }
  | { readonly kind: 'failed'; readonly transient: boolean; readonly problem: string };

/** The words of all hosts for a run that isn't over. */
const GOING_ON: ReadonlySet<string> = new Set([
  'canceling',
  'created',
  'in_progress',
  'pending',
  'preparing',
  'queued',
  'requested',
  'running',
  'scheduled',
  'waiting',
  'waiting_for_resource',
]);

/** Follows the runs that crewmates started themselves, and wakes each once its run has ended. */
export class RunWatcher {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  /** Begins to follow a run, anew where it was run again; the answer goes to whoever started it. */
  watchRun(taskId: string, runId: number): string {
    const { tasks, now } = this.#host;
    const task = tasks.get(taskId);
    const forge = this.#forgeOf(taskId);
    if (task === undefined || forge === undefined) return 'The app can not watch this run: read it yourself.';
    const name = `${runNoun(forge)} ${runId}`;
    if (!readerOf(forge)) return `The app can not watch ${name} on ${forge.place}: read it yourself.`;
    const since = now();
    const watch: RunWatch = { runId, since, nextAt: since + FIRST_LOOK_MS, tries: 0 };
    // A second watch of the same run takes the place of the first: its new since gives it a new
    // wake key, and a look still under way for the old watch no longer finds it.
    const others = (task.delivery?.runWatches ?? []).filter((one) => one.runId !== runId);
    tasks.delivery.recordCheckFacts(taskId, { runWatches: [...others, watch] });
    return `The app watches ${name}.`;
  }

  /** Looks at the task's runs that are due. */
  async look(taskId: string, now: number): Promise<void> {
    for (const watch of this.#host.tasks.get(taskId)?.delivery?.runWatches ?? []) {
      if (watch.nextAt <= now) await this.#lookAt(taskId, watch, now);
    }
  }

  async #lookAt(taskId: string, watch: RunWatch, now: number): Promise<void> {
    // Run 57 watched since 1000 has the key run-watch:57:1000. Watched anew at 5000 it has another
    // key, so the earlier wake does not silence the new one.
    const once = `run-watch:${watch.runId}:${watch.since}`;
    // The wake for this watch is in the inbox already, so the watch is dropped without asking the
    // host or telling again.
    if (this.#host.inbox.woken(taskId, once)) return this.#replace(taskId, watch, undefined);
    const reading = await this.#read(taskId, watch.runId);
    // The task is read again because it may have changed during the await: closed, gone, or with
    // this run watched anew. Acting on the old watch would then wake somebody for nothing.
    const task = this.#host.tasks.get(taskId);
    const stands = task?.delivery?.runWatches?.some((one) => isSame(one, watch)) ?? false;
    if (task === undefined || isClosedTask(task) || !stands) return;
    // Past the bound waiting ends in either case: a run still going is told as timed-out, a
    // passing failure as unreadable.
    const isOver = now - watch.since >= CHECK_WATCH_BOUND_MS;
    const waits = reading.kind === 'running' || (reading.kind === 'failed' && reading.transient);
    if (waits && !isOver) {
      const { tries, nextAt = now } = watchOn({ head: '', since: watch.since, tries: watch.tries }, now);
      const state =
        reading.kind === 'running' ? { state: reading.run.state, headSha: reading.run.headSha } : {};
      // After a failed reading the state is empty, so the spread keeps the state and headSha that
      // an earlier look recorded.
      return this.#replace(taskId, watch, { ...watch, ...state, tries, nextAt });
    }
    this.#tell(taskId, watch, reading, { once, waitedMs: now - watch.since });
  }

  #tell(
    taskId: string,
    watch: RunWatch,
    reading: RunReading,
    { once, waitedMs }: { readonly once: string; readonly waitedMs: number },
  ): void {
    const { tasks, crew } = this.#host;
    const forge = this.#forgeOf(taskId);
    const run = `${forge ? runNoun(forge) : 'run'} ${watch.runId}`;
    const facts =
      reading.kind === 'failed'
        ? { outcome: 'unreadable' as const, problem: reading.problem, failed: [] }
        : {
            outcome: reading.kind === 'ended' ? ('ended' as const) : ('timed-out' as const),
            state: reading.run.state,
            failed: reading.run.jobs.filter(({ state }) => FAILED.has(state)).map(({ name }) => name),
          };
    // Taking the watch away and keeping the wake belong to one transaction. Apart, a stop between
    // them could lose the wake or leave a watch whose wake is already kept.
    const handOver = tasks.atomic(() => {
      this.#replace(taskId, watch, undefined);
      return crew.steer.keep(taskId, runEndedWake({ run, waitedMs, ...facts }, once), SUPERVISOR_STEER);
    });
    // The hand-over begins after the transaction, and look does not wait for it.
    void handOver(true);
  }

  async #read(taskId: string, runId: number): Promise<RunReading> {
    const forge = this.#forgeOf(taskId);
    const reader = forge && readerOf(forge);
    if (!reader) return { kind: 'failed', transient: false, problem: 'its project lies elsewhere now' };
    try {
      const run = await reader.run(runId);
      // A state that GOING_ON does not list counts as ended, so a host's new word for a running
      // state has to be added there.
      return { kind: GOING_ON.has(run.state) ? 'running' : 'ended', run };
    } catch (error) {
      // Failures of the forge become a reading that can be retried or told; other errors are
      // passed on to the caller of look.
      if (!(error instanceof ForgeError)) throw error;
      return { kind: 'failed', transient: isTransientForgeFailure(error), problem: error.message };
    }
  }

  /** Puts another state of the watch in its place, or takes it away. */
  #replace(taskId: string, watch: RunWatch, next: RunWatch | undefined): void {
    const { tasks } = this.#host;
    const watches = tasks.get(taskId)?.delivery?.runWatches ?? [];
    // An entry that flatMap maps to an empty array disappears, and one mapped to next keeps its
    // place in the list.
    const left = watches.flatMap((one) => (isSame(one, watch) ? (next ?? []) : one));
    tasks.delivery.recordCheckFacts(taskId, { runWatches: left.length > 0 ? left : undefined });
  }

  #forgeOf(taskId: string): Forge | undefined {
    const { tasks, repoOf, forgeOf } = this.#host;
    const task = tasks.get(taskId);
    const repo = task && repoOf(task);
    return repo && forgeOf(repo);
  }
}

const FIRST_LOOK_MS = 60_000;
const FAILED: ReadonlySet<string> = new Set(['cancelled', 'canceled', 'failed', 'failure', 'timed_out']);

function readerOf(forge: Forge): Pick<NonNullable<Forge['workflows']>, 'run'> | undefined {
  return forge.runs ?? forge.workflows;
}

function runNoun({ kind }: Pick<Forge, 'kind'>): string {
  return kind === 'github' ? 'run' : 'pipeline';
}

/**
 * State, tries and nextAt change from look to look, so they do not count for identity.
 */
function isSame(one: RunWatch, other: RunWatch): boolean {
  return one.runId === other.runId && one.since === other.since;
}
