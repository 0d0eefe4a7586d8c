/*
 * Turns task records, cards, inbox lanes and accounts into short answers about the crew: status
 * lines, counts, and whether a turn is on its way. Answers are read afresh from the stores at each
 * call; what is kept between calls is the last counts that were broadcast. While watched, task
 * changes lead to a recount, and a broadcast follows when the result differs from those. Status
 * lines leave out what isn't known instead of carrying empty fields.
 */
import { providerOf } from '../../shared/providers.ts';
import type { HeldCutOff } from '../../shared/records/account.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { standingOverride } from '../../shared/records/holdOverride.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { Delivery } from '../../shared/records/workShape.ts';
import { passedPhrases, passesOf } from '../../shared/words/overrides.ts';
import type { AccountReader } from '../accounts/accountReader.ts';
import { SoonOnce } from '../common/soonOnce.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { INBOX_ATTEMPT_MAX } from '../storage/inbox/retryLadder.ts';
import type { TaskRepo } from '../tasks/policies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { isStalled } from './standing/ladderRungs.ts';

/** For how long words that nobody has served still count as on their way. */
export const SERVABLE_BOUND_MS = 60 * 60_000;

/** One task as the steerwright reads it. */
export interface CrewStatus {
  readonly taskId: string;
  readonly key: string;
  readonly title: string;
  /**
   * One word for where the task stands, made from several fields of its record by statusWord.
   */
  readonly status: string;
  readonly crewmate?: string;
  readonly model?: string;
  readonly branch?: string;
  readonly repoName?: string;
  /** Whether the task may merge on its own. */
  readonly autonomy: boolean;
  /**
   * The outcome on the task's record.
   */
  readonly lastReport?: string;
  /** What a queued task waits on. */
  readonly gate?: string;
  readonly thread?: string;
  /** Nobody that was told has set the task going: the captain has a card about it. */
  readonly stalled?: true;
  /** The captain's word that stands, and what it lets pass. */
  readonly override?: { readonly passes: string; readonly words: string };
  /**
   * When the record was created and last updated.
   */
  readonly times: Readonly<Record<'filed' | 'changed', number>>;
}

/**
 * Working and idle share out the active work between them. Queued takes in all open work, also
 * what waits in the backlog for a request, so it can exceed the queued tasks that crewStatus
 * lists.
 */
export interface CrewCounts {
  readonly working: number;
  readonly idle: number;
  readonly queued: number;
}

/** What is known of the accounts that crewmates work on. */
export interface AccountServeability {
  readonly cutOff: (accountId: string) => HeldCutOff | undefined;
  readonly providerName: (accountId: string) => string;
  readonly known: (accountId: string) => boolean;
}

export interface CrewFactsHost {
  readonly accounts: Pick<AccountReader<unknown>, 'cutOff' | 'get'>;
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'listActive' | 'onChange' | 'policiesOf' | 'resolve'>;
  readonly repos: { get(repoId: string): Pick<TaskRepo, 'name'> | undefined };
  readonly cards: Pick<CardStore, 'newestForTask' | 'messages'>;
  readonly inbox: Pick<InboxStore, 'deliverable'>;
  /** Whether anything moves on an active task. */
  readonly isWorking: (task: TaskRecord) => boolean;
  readonly broadcast: (event: ZwEvent) => void;
}

/** Answers questions about the crew from its records and lanes. */
export class CrewFacts {
  readonly #host: CrewFactsHost;
  /**
   * The counts last broadcast, as JSON text, so that two readings compare by value.
   */
  #told = '';

  constructor(host: CrewFactsHost) {
    this.#host = host;
  }

  get serveability(): AccountServeability {
    const { accounts } = this.#host;
    return {
      cutOff: (accountId) => accounts.cutOff(accountId),
      // Falls back on 'the provider' when the lookup finds no name, so that the answer can always
      // stand in a sentence.
      providerName: (accountId) =>
        providerOf(accounts.get(accountId)?.providerId ?? '')?.name ?? 'the provider',
      known: (accountId) => accounts.get(accountId) !== undefined,
    };
  }

  /** One task by its id or key, or everything that runs or is to start by itself. */
  crewStatus(reference?: string): readonly CrewStatus[] {
    const { tasks } = this.#host;
    // A reference that resolves to nothing gives an empty list, not an error. One that resolves is
    // answered whatever its state, so backlog and closed tasks can be asked for by name.
    const asked =
      reference === undefined
        ? [...tasks.listActive().filter(({ kind }) => kind === 'work'), ...tasks.graph.listQueued()]
        : [tasks.resolve(reference) ?? []].flat();
    return asked.map((task) => this.#statusOf(task));
  }

  crewCounts(): CrewCounts {
    const { tasks, isWorking } = this.#host;
    // Work whose shape has a program is left out of working and idle, though crewStatus lists it
    // while it is active.
    const active = tasks.listActive().filter(({ kind, shape }) => kind === 'work' && !shape?.program);
    // Idle is whatever remains, so the two always add up to the active work counted here.
    const working = active.filter(isWorking).length;
    return { working, idle: active.length - working, queued: tasks.graph.count('open', 'work') };
  }

  broadcastCrewCounts(): void {
    const counts = this.crewCounts();
    // Noted before the broadcast and on direct calls too, so that a watch doesn't repeat counts
    // that were just told.
    this.#told = JSON.stringify(counts);
    this.#host.broadcast({ type: 'crew_counts', ...counts });
  }

  /** Tells the counts from now on whenever they have changed. */
  watch(): () => void {
    // The counts are read when the bundled check runs, not when a change asks for it. Several
    // changes in a row thus lead to one comparison with the final state.
    const counting = new SoonOnce(() => {
      if (JSON.stringify(this.crewCounts()) !== this.#told) this.broadcastCrewCounts();
    });
    const unfollow = this.#host.tasks.onChange(() => counting.ask());
    // Unfollowing comes first, so no further change can ask for a count; then the one still
    // pending is cancelled.
    return () => {
      unfollow();
      counting.cancel();
    };
  }

  taskDelivery(taskId: string): Delivery | undefined {
    const task = this.#host.tasks.get(taskId);
    // An unknown task answers undefined instead of reaching the policies.
    return task && this.#host.tasks.policiesOf(task).delivery.value;
  }

  /** Whether the lane holds words that a turn is about to serve. What nobody served for long is not on its way. */
  servesTurn(taskId: string, now: number): boolean {
    // Age runs from the later of filing and next attempt, so a postponed retry gets the full hour
    // again. Words filed at minute 0 with an attempt due at minute 30 still count at minute 80,
    // being 50 minutes old, and stop counting at minute 90.
    return this.#host.inbox
      .deliverable(taskId, INBOX_ATTEMPT_MAX)
      .some(
        ({ createdAt, nextAttemptAt = 0 }) => now - Math.max(createdAt, nextAttemptAt) < SERVABLE_BOUND_MS,
      );
  }

  #statusOf(task: TaskRecord): CrewStatus {
    const { id, title, assignee, model, branch, repoId, outcome, createdAt, updatedAt } = task;
    const repo = repoId === null ? undefined : this.#host.repos.get(repoId);
    // A gate is told for open tasks alone; work that has begun or closed waits on none.
    const gate = task.status === 'open' ? this.#gateOf(task) : undefined;
    const thread = this.#threadOf(id);
    // Held against the current head, so a word given for one version lapses once the head moves
    // on.
    const override = standingOverride(task.delivery, task.delivery?.headSha);
    // Each conditional spread adds its key just when there is something to say. An override also
    // needs at least one hold that can be put in words, and stalled is asked of active tasks
    // alone.
    return {
      taskId: id,
      key: taskHandle(task),
      title,
      status: statusWord(task),
      ...(assignee && { crewmate: assignee }),
      ...(model && { model }),
      ...(branch && { branch }),
      ...(repo && { repoName: repo.name }),
      autonomy: this.#host.tasks.policiesOf(task).autonomy.value,
      ...(outcome && { lastReport: outcome }),
      ...(gate && { gate }),
      ...(thread && { thread }),
      ...(override &&
        passedPhrases(override.holds).length > 0 && {
          override: { passes: passesOf(override), words: override.words },
        }),
      ...(task.status === 'active' && isStalled(task) && { stalled: true }),
      times: { filed: createdAt, changed: updatedAt },
    };
  }

  #gateOf({ id, kind, gate }: TaskRecord): string | undefined {
    // Unfinished tasks in the way come before the task's own gate and are named for any kind of
    // task, by handle, as in "starts when PRJ-1 finishes".
    const waits = this.#host.tasks.graph.waitingOn(id).map(taskHandle);
    if (waits.length > 0) return `starts when ${waits.join(' and ')} finishes`;
    if (kind !== 'work') return undefined;
    if (gate?.kind === 'captain') return 'waits for the captain';
    // A timed gate without a time falls through to its reason, or else to its kind.
    if (gate?.kind === 'at-time' && gate.until !== undefined) {
      return `starts at ${new Date(gate.until).toISOString()}`;
    }
    return gate?.reason ?? gate?.kind;
  }

  #threadOf(taskId: string): string | undefined {
    const { cards } = this.#host;
    // The newest card speaks for the task: messages on older ones aren't counted, and a card
    // without messages gives no thread at all.
    const card = cards.newestForTask(taskId);
    const messages = card ? cards.messages(card.id) : [];
    const last = messages.at(-1);
    return (
      last &&
      `thread: ${messages.length} ${messages.length === 1 ? 'message' : 'messages'}, last from ${last.who}`
    );
  }
}

function statusWord(task: TaskRecord): string {
  const { status, activity, startPolicy, closedReason, backlogSince } = task;
  // Closed work that didn't end as done reads as its closing reason, or as the bare status where
  // none was recorded.
  if (isClosedTask(task)) return status === 'done' ? 'completed' : (closedReason ?? status);
  if (status === 'open') return startPolicy === 'when-ready' ? 'queued' : 'backlog';
  // Begun work that was put aside reads as backlog whatever its activity says.
  return backlogSince === null ? (activity ?? 'idle') : 'backlog';
}
