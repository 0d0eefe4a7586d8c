/*
 * Brings words for a task onto its inbox lane and then tries to get them to the crewmate. Writing
 * and delivering are separate steps: the row is written in one atomic step, which yields a
 * function that wakes the task and either passes the row into the running turn or has the lane
 * served. Words that must wait go on the timeline together with their row, others once a turn
 * takes them. Until then `#sources` remembers in memory who spoke. Tasks whose shape is a program
 * go another way, because no crewmate reads their lane.
 */
import { randomUUID } from 'node:crypto';
import { errorWords } from '../../../shared/common/errorWords.ts';
import type { TurnImage } from '../../../shared/records/attachment.ts';
import { isClosedTask, type TaskActor, type TaskRecord, titleAndKey } from '../../../shared/records/task.ts';
import { CREWMATE_TAB_VIA } from '../../../shared/records/taskEvent.ts';
import type { AttachmentRef } from '../../attachments/attachments.ts';
import type { HearsCaptain } from '../../cards/captainWords.ts';
import { redactObserveText } from '../../common/redactObserveText.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { replyWordsSpan, withGuidanceMark } from '../../wakes/crewmate.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import type { WakeBody } from '../../wakes/wake.ts';
import { factsOf } from '../../wakes/wakeWords.ts';
import {
  BRIEF_REF,
  type CrewHolds,
  type CrewSteering,
  type LaneHold,
  type SettlingForCrew,
  type SteerDelivery,
  type SteerOptions,
  type SteerRequest,
  type SteerSource,
  SUPERVISOR_STEER,
} from '../crewCore.ts';
import type { CrewTurns } from './turns.ts';

export interface CrewSteerHost {
  readonly inbox: Pick<
    InboxStore,
    'allFor' | 'enqueue' | 'enqueueSteerOnce' | 'get' | 'isPaused' | 'requestResponse' | 'transaction'
  >;
  readonly tasks: Pick<
    TaskService,
    'get' | 'atomic' | 'programs' | 'refreshPresentation' | 'turns' | 'timeline'
  >;
  readonly holds: CrewHolds;
  readonly turns: Pick<CrewTurns, 'handOver' | 'serveLane'>;
  readonly keepPictures: (images: readonly TurnImage[]) => Promise<readonly AttachmentRef[]>;
  /** Somebody spoke to the crewmate: it goes on. */
  readonly wake: (taskId: string) => void;
  /**
   * A function, so the settling part is looked up when the captain's words arrive and not when the
   * host is built.
   */
  readonly settling: () => Pick<SettlingForCrew, 'holdForGuidance'>;
  readonly captainWrote?: HearsCaptain;
}

/**
 * Brings words to a crewmate. They are on its task's lane before anything else happens, so that none is lost whatever
 * ends in between; whoever sends them hears where they went from there.
 */
export class CrewSteer implements CrewSteering {
  readonly #host: CrewSteerHost;
  /** Who said the rows that aren't on the timeline yet. */
  readonly #sources = new Map<number, SteerSource>();

  constructor(host: CrewSteerHost) {
    this.#host = host;
  }

  async steerCrewmate(
    taskId: string,
    words: string,
    actor: 'steerwright' | 'captain',
    { source, behind = false, request }: SteerOptions = {},
  ): Promise<SteerDelivery> {
    // `source` is spread last, so what it gives replaces these defaults, the actor included.
    const said = { actor, via: 'tool', decision: null, cardId: null, ...source };
    const task = this.#host.tasks.get(taskId);
    // Programs must branch off before `#keep`, which would only wake the task and leave the words
    // unwritten.
    if (task?.shape?.program) return this.#tellScript(task, words, said);
    // A request is written by `#ask` in place of `#enqueue`, so it gets neither the guidance mark
    // nor the `once` handling, but passes the same checks for a missing or closed task.
    const handOver = this.#keep(taskId, said, () =>
      request ? this.#ask(taskId, words, request) : this.#enqueue(taskId, words, said),
    );
    return handOver(behind);
  }

  async steerInternal(
    taskId: string,
    wake: WakeBody,
    source: SteerSource = SUPERVISOR_STEER,
  ): Promise<SteerDelivery> {
    return this.keep(taskId, wake, source)();
  }

  /**
   * Failures inside the `try` come back as `ok: false` with their text instead of being thrown.
   * Blank words or an unknown task give `ok: false` without text, even when pictures came along.
   */
  async steerFromCrewmateTab(
    taskId: string,
    text: string,
    pictures: readonly TurnImage[] = [],
  ): Promise<{ readonly ok: boolean; readonly text?: string }> {
    const words = text.trim();
    const task = this.#host.tasks.get(taskId);
    if (words === '' || task === undefined) return { ok: false };
    const source = { actor: 'captain', via: CREWMATE_TAB_VIA, decision: null, cardId: null } as const;
    try {
      if (task.shape?.program) {
        this.#tellScript(task, words, source);
        return { ok: true };
      }
      // Pictures are stored before the atomic step, since its callback runs synchronously and
      // can't await them.
      const attachments = pictures.length === 0 ? undefined : await this.#host.keepPictures(pictures);
      const wake = { facts: { kind: 'crewmate-tab-line', words, attachments } } as const;
      const { tasks, captainWrote } = this.#host;
      const handOver = tasks.atomic(() => {
        // Told in the same atomic step as the row, so a refusal by `keep`, such as for a closed
        // task, undoes both. The random id gives two identical lines different sources.
        captainWrote?.({ source: `tab:${randomUUID()}`, kind: 'crewmate-tab', words, taskId });
        return this.keep(taskId, wake, source);
      });
      // Passing `true` means `ok` tells that the line is saved, not that the crewmate has read it.
      await handOver(true);
      return { ok: true };
    } catch (error) {
      return { ok: false, text: errorWords(error) };
    }
  }

  heldSteerText(taskId: string, hold: LaneHold): string {
    const kept = `Saved, so do not resend it. The crewmate of task ${taskId} reads it as soon as`;
    if (hold.kind === 'cost-limit') {
      // A task can be held by another one's limit. For task `a`, holder `b` and a limit of 5, the
      // text says "task b passed its $5 cost limit"; with holder `a` it says "it passed".
      const holder = hold.holder === taskId ? 'it' : `task ${hold.holder}`;
      return `${kept} its hold ends: ${holder} passed its $${hold.limitUsd} cost limit, and the captain decides on card ${hold.cardId}.`;
    }
    if (hold.kind === 'app-update') return `${kept} Ambrovex runs again: it is being updated now.`;
    // Only holds with a `cause` get this far, so a new kind of hold needs its own branch above.
    return `${kept} a model takes the task on its computer: ${MODEL_HOLDS[hold.cause]}.`;
  }

  /** Keeps on the timeline what these rows say, as far as it isn't there yet. The crewmate is served them now. */
  recordServed(taskId: string, rows: readonly InboxRow[]): void {
    // `#enqueue` gives plain steers their own task's id as `ref`, while the brief goes by
    // `BRIEF_REF` and is left out here.
    const steers = rows.filter(({ ref }) => ref === taskId);
    if (steers.length === 0) return;
    const told = new Set(
      this.#host.tasks.timeline(taskId).flatMap(({ kind, data }) => (kind === 'steered' ? data?.row : [])),
    );
    for (const row of steers) {
      // Row 7, recorded as `recorded-held` when it was written, gets no second entry when a later
      // turn serves it. For a row without an entry the remembered source is used, or after a
      // restart what `sourceOf` can tell from the row.
      if (told.has(row.id)) this.#sources.delete(row.id);
      else this.#record(taskId, row, this.#sources.get(row.id) ?? sourceOf(row), 'mid-turn');
    }
  }

  /**
   * Writes words on the task's lane, together with what its caller writes or not at all. Answers what hands them to the
   * crewmate once that is kept; until then, or when the app ends before, they wait there.
   */
  keep(taskId: string, body: WakeBody, source: SteerSource): (behind?: boolean) => Promise<SteerDelivery> {
    return this.#keep(taskId, source, () => this.#enqueue(taskId, body, source));
  }

  /**
   * Checks the task before anything is written, and throws synchronously when it is missing or
   * closed. `enqueue` must return the id of the row it wrote.
   */
  #keep(
    taskId: string,
    source: SteerSource,
    enqueue: () => number,
  ): (behind?: boolean) => Promise<SteerDelivery> {
    const { inbox, tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) throw new Error(`There is no task ${taskId}.`);
    if (isClosedTask(task)) throw new Error(closedRefusal(task));
    // `enqueue` isn't called for a program, so there is neither a row nor a timeline entry.
    if (task.shape?.program) {
      // What a crewmate is told means nothing to a script, but that it may go on.
      return async () => {
        this.#host.wake(taskId);
        tasks.refreshPresentation([taskId]);
        return 'mid-turn';
      };
    }
    // The row, the reason it waits and the timeline entry belong to one step, so the recorded
    // outcome matches the state in which the row was written.
    const { row, waits } = tasks.atomic(() => {
      const id = enqueue();
      const queued = inbox.get(id);
      if (queued === undefined) throw new Error(`The words for task ${taskId} could not be kept.`);
      const held = this.#waits(task);
      // Words that needn't wait are not recorded yet, because it is still open whether the running
      // turn will take them.
      if (held) this.#record(taskId, queued, source, held);
      return { row: queued, waits: held };
    });
    return (behind = false) => this.#handOver(row, waits, source, behind);
  }

  async #handOver(
    row: InboxRow,
    waits: SteerDelivery | undefined,
    source: SteerSource,
    behind: boolean,
  ): Promise<SteerDelivery> {
    const { inbox, turns, wake } = this.#host;
    const taskId = row.recipient;
    wake(taskId);
    if (waits) {
      // An unread brief may be what a new turn can serve, so the lane is tried. While a hold
      // lasts, `mayServe` refuses and nothing starts.
      void turns.serveLane(taskId);
      return waits;
    }
    // Must be set before the handing over starts: if a new turn serves the row instead,
    // `recordServed` looks up the speaker here.
    this.#sources.set(row.id, source);
    const taken = () => this.#record(taskId, row, source, 'mid-turn');
    // `handOver` answers false when no running turn can take the words; then the lane is served,
    // which may begin a turn with them.
    const handed = turns
      .handOver(row, taken)
      .then((isHanded) => (isHanded ? undefined : turns.serveLane(taskId)));
    if (behind) {
      // Nobody awaits `handed` on this path, so without this handler a failure would be an
      // unhandled rejection.
      handed.catch((error: unknown) => console.error('[crew] A steer waits for the next sweep:', error));
      return 'recorded-sending';
    }
    await handed;
    // The row is read again because `handOver` answers true even when the session refused the
    // words and the row was released.
    const now = inbox.get(row.id);
    return now === undefined || now.deliveredAt !== undefined ? 'mid-turn' : 'recorded-sending';
  }

  /** A program has no crewmate: words answer what its script asked, or have one go on that was stopped. */
  #tellScript(task: TaskRecord, words: string, source: SteerSource): SteerDelivery {
    const { inbox, tasks, wake } = this.#host;
    const { actor, via, decision, cardId } = source;
    if (isClosedTask(task)) throw new Error(closedRefusal(task));
    tasks.atomic(() => {
      // An answer to the script is tried first. If it asked nothing, words are accepted only while
      // the task is paused; otherwise the throw comes before anything is recorded.
      if (!tasks.programs.answer(task.id, words) && !inbox.isPaused(task.id)) {
        throw new Error(
          `${titleAndKey(task)} is a program, whose script takes words only when it asks for them. Speak with the crewmate of one of its parts, or drop it.`,
        );
      }
      tasks.turns.recordSteer(task.id, {
        actor: TIMELINE_ACTOR[actor],
        ref: decision,
        text: redactObserveText(words),
        data: { via, decision, cardId, outcome: 'mid-turn' },
      });
    });
    // Woken only after the atomic step, so the task goes on with the answer already on record.
    wake(task.id);
    return 'mid-turn';
  }

  /**
   * Runs inside the atomic step of `#keep`, so a throw from `kept` also undoes the request.
   */
  #ask(taskId: string, question: string, { message, kept }: SteerRequest): number {
    const { request, inboxId } = this.#host.inbox.requestResponse(taskId, question, { message });
    kept(request.id);
    return inboxId;
  }

  #enqueue(taskId: string, said: WakeBody, { actor }: SteerSource): number {
    const { inbox } = this.#host;
    const body =
      actor === 'captain'
        ? withGuidanceMark(said, () => this.#host.settling().holdForGuidance(taskId))
        : said;
    // A plain string can't carry a `once` key, so only structured bodies take this way.
    if (typeof body !== 'string' && body.once !== undefined) {
      return inbox.enqueueSteerOnce(taskId, { ...body, once: body.once });
    }
    // The second `taskId` is the `ref` by which `recordServed` knows a steer. The origin keeps
    // only captain or agent.
    return inbox.enqueue(taskId, body, taskId, actor === 'captain' ? 'captain' : 'agent');
  }

  /** What the words wait for on the lane; nothing when they can be served now. */
  #waits({ id, status }: TaskRecord): 'recorded-queued' | 'recorded-held' | undefined {
    const { inbox, holds } = this.#host;
    const isUnread = inbox.allFor(id).some(({ ref }) => ref === BRIEF_REF);
    // Checked before the holds, so a task that is both open and held reports `recorded-queued`.
    if (status === 'open' || isUnread) return 'recorded-queued';
    return holds.laneHold(id) && 'recorded-held';
  }

  #record(taskId: string, row: InboxRow, source: SteerSource, outcome: SteerDelivery): void {
    const { actor, via, decision, cardId } = source;
    const { text, words } = savedWords(row);
    this.#sources.delete(row.id);
    // `row` in the data is what `recordServed` later compares, so without it the same words could
    // be recorded twice.
    this.#host.tasks.turns.recordSteer(taskId, {
      actor: TIMELINE_ACTOR[actor],
      ref: decision,
      text,
      data: { via, decision, cardId, outcome, row: row.id, ...(words && { words }) },
    });
  }
}

const MODEL_HOLDS = {
  unread: 'its sign-ins have not said yet which models they serve',
  update: 'it must be updated first',
  none: 'no other model there can take it',
} as const;

/**
 * The supervisor appears on the timeline as `host`; the other actors keep their names.
 */
const TIMELINE_ACTOR: Readonly<Record<SteerSource['actor'], TaskActor>> = {
  captain: 'captain',
  steerwright: 'steerwright',
  supervisor: 'host',
};

/** The row's words as the record keeps them, and where the captain's own stand in them. */
function savedWords(row: InboxRow): {
  readonly text: string;
  readonly words?: { readonly from: number; readonly to: number };
} {
  // How the crewmate names its answer is for it alone.
  const served = factsOf(row, 'steerwright-question')?.question ?? renderWake(row);
  const own = replyWordsSpan(row);
  if (own === undefined) return { text: redactObserveText(served) };
  // The three pieces are redacted separately because redaction can change their lengths, which
  // would shift the captain's span within the whole text.
  const [lead, words, rest] = [
    served.slice(0, own.from),
    served.slice(own.from, own.to),
    served.slice(own.to),
  ].map(redactObserveText) as [string, string, string];
  // Offsets are counted anew, with `to` exclusive: a lead of 8 characters and words of 12 after
  // redaction give 8 to 20.
  return { text: lead + words + rest, words: { from: lead.length, to: lead.length + words.length } };
}

/** What the row alone tells of who said it, after the run that knew more has ended. */
function sourceOf({ origin }: InboxRow): SteerSource {
  // Steerwright and supervisor rows are both stored as `agent`, so here they can't be told apart.
  return origin === 'captain'
    ? { actor: 'captain', via: 'tool', decision: null, cardId: null }
    : SUPERVISOR_STEER;
}

function closedRefusal(task: TaskRecord): string {
  // Completed work is pointed to a new task; only tasks closed in another way are offered
  // `start_again`.
  if (task.status === 'done') {
    return `Task ${task.id} is completed and no longer steerable. What is left to do is a new task.`;
  }
  return `${titleAndKey(task)} is closed, so its crewmate can't be steered any more. Use start_again to have the work taken up anew.`;
}
