/*
 * Closes a task as done for one of five stated reasons, once what that reason claims has been
 * checked against the task's pull request, its working copy or its record. A close first takes an
 * exclusive claim on the task, then asks whether the task is at rest, reads the outside facts into
 * one evidence object, and lets the method for the reason either refuse or accept. Because those
 * reads are awaited, the at-rest question is put again afterwards on a freshly resolved record,
 * and nothing is written before that second answer. Refusals come back as outcomes with a text for
 * the asker.
 */
import { formatDurationShort } from '../../../shared/common/duration.ts';
import {
  type CloseReason,
  isClosedTask,
  type TaskClosing,
  type TaskRecord,
  taskHandle,
} from '../../../shared/records/task.ts';
import { isAnswerTask } from '../../cards/answerTasks.ts';
import type { TaskClose } from '../../tasks/closes.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import type { HeldWork } from '../../tasks/taskCopies.ts';
import type { DoneReason } from '../../tools/crewToolDelegate.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { DoneAsk, DoneCloses, SettleOutcome } from '../settlingCore.ts';
import { askingCard } from './askingCard.ts';
import { heldWorkWords, unreadCopyWords } from './heldWork.ts';
import { OwnPulls, type ReadPull } from './ownPulls.ts';
import { closedRefusal, heldBySettle, refused } from './settleChecks.ts';
import { waitingGuidance, waitingLine } from './waitingGuidance.ts';

type Host = ConstructorParameters<typeof OwnPulls>[0] &
  Pick<
    SettleServiceHost,
    'cards' | 'closings' | 'crew' | 'exclusion' | 'inbox' | 'now' | 'taskCopies' | 'tasks'
  >;

type Facts = NonNullable<TaskClosing['facts']>;

/** What a close rests on, as it was read for it. */
interface Evidence {
  /**
   * Undefined means that there was nothing to read: no code host or no recorded number. A pull
   * request that was looked up but could not be read is a value here whose `pull` is undefined.
   */
  readonly own: ReadPull | undefined;
  /**
   * Null stands for a copy that could not be read and undefined for one that has nothing to hold,
   * so the two must not be merged into one falsy test.
   */
  readonly work: HeldWork;
}

/** What an accepted reason writes and answers. */
interface Accepted {
  readonly reason: CloseReason;
  readonly text: string;
  readonly facts?: Facts;
  /**
   * Set for `carried_on` alone. Its presence makes the close leave the task's parts, link the two
   * tasks and, where their pull request numbers differ, close this task's own one.
   */
  readonly carrier?: TaskRecord;
}

/** Closes work whose crewmate is done, after it has read what the reason for that says. */
export class DoneClose implements DoneCloses {
  readonly #host: Host;
  readonly #pulls: OwnPulls;

  constructor(host: Host) {
    this.#host = host;
    this.#pulls = new OwnPulls(host);
  }

  /**
   * Bad input is turned away before the task is even resolved. The claim is taken without an await
   * after the closed check, so nothing can close the task between the two, and `finally` gives it
   * back on a refusal or a throw as well; otherwise later settles of this task would stay blocked.
   */
  async close(reference: string, ask: DoneAsk): Promise<SettleOutcome> {
    const { tasks, exclusion } = this.#host;
    const missing = missingInput(ask);
    if (missing) return refused(`The task was not closed: ${missing}.`);
    const task = tasks.graph.mustResolve(reference);
    if (isClosedTask(task)) return closedRefusal(task);
    const claim = exclusion.claim(task.id, 'done');
    if (claim === undefined) return heldBySettle(task, 'close');
    try {
      return await this.#close(task, ask);
    } finally {
      claim.release();
    }
  }

  async #close(task: TaskRecord, ask: DoneAsk): Promise<SettleOutcome> {
    const { tasks, taskCopies, closings } = this.#host;
    // Asked before the slow reads, so that a busy or waiting task is refused without a call to the
    // code host.
    const early = this.#holds(task, ask);
    if (early) return early;
    const forge = this.#pulls.forgeOf(task);
    const number = task.delivery?.prNumber;
    const evidence: Evidence = {
      own: forge && number !== undefined ? await this.#pulls.read(forge, number) : undefined,
      work: await taskCopies.heldWork(task),
    };
    const accepted = await this.#accept(task, ask, evidence);
    // Whatever was read, the task may have moved on since.
    const late = this.#holds(tasks.graph.mustResolve(task.id), ask);
    // This goes ahead of the result of the reason: a task that has moved on is refused for that,
    // even where its reason was accepted.
    if (late) return late;
    // Tells the two shapes apart: a `SettleOutcome` has `ok` and an `Accepted` must not get a
    // field of that name, or it would be returned here and the task left open.
    if ('ok' in accepted) return accepted;
    const { actor = 'steerwright' } = ask;
    const { reason, carrier, facts = [], text } = accepted;
    // No await lies between the second check and this read, so the messages noted as dropped are
    // the ones that check let pass. They are put in words now, before the close can change what is
    // waiting.
    const dropped = this.#dropped(task, ask);
    const close: TaskClose = {
      status: 'done',
      reason,
      actor,
      ...(ask.evidence && { text: ask.evidence }),
      ...(facts.length > 0 && { facts }),
      ...(carrier && { leavesParts: true }),
    };
    await closings.closeTask(task.id, close, () => {
      if (carrier) tasks.graph.link(task.id, carrier.id, 'replaced-by', actor);
      for (const line of dropped) tasks.note(task.id, `Dropped guidance: ${line}`, { actor });
    });
    // Both tasks may share one pull request, and then it has to stay open for the carrier. With 65
    // on this task and 70 on the carrier, 65 is closed; with 65 on both, or no number on either,
    // nothing is.
    const pull = carrier && carrier.delivery?.prNumber !== number ? await this.#pulls.close(task) : '';
    // An unreadable pull request does not stop a close whose reason doesn't rest on it, but the
    // answer says so.
    const unread =
      evidence.own && !evidence.own.pull ? `Its pull request ${evidence.own.label} could not be read.` : '';
    const gone = dropped.length > 0 ? `Dropped with it: ${dropped.join(' ')}` : '';
    return { ok: true, text: [text, pull, unread, gone].filter(Boolean).join(' ') };
  }

  /** Why the task isn't at rest, as far as this computer knows by itself. */
  #holds(task: TaskRecord, { why, carriedBy, dropWaiting = [] }: DoneAsk): SettleOutcome | undefined {
    const { tasks, crew, inbox, now } = this.#host;
    const cannot = `Cannot close ${taskHandle(task)}`;
    if (isClosedTask(task)) return closedRefusal(task);
    if (crew.sessions.conversationBusy(task.id)) {
      return refused(`${cannot}: its crewmate is in the middle of a turn. Close it once that has ended.`);
    }
    const { until, waitingFor } = task.delivery?.checkBack ?? {};
    // A time that has passed still holds the task as long as it is on the record; it is shown as a
    // wait of zero and not as a negative one.
    if (until !== undefined) {
      const due = formatDurationShort(Math.max(0, until - now()));
      return refused(`${cannot}: in ${due} its crewmate looks again at what it waits for: ${waitingFor}`);
    }
    const question = this.#question(task, why);
    if (question) return refused(`${cannot}: ${question}.`);
    // Looked up leniently, since an unknown carrier is refused later, in `#carriedOn`, with a text
    // of its own.
    const carrier = carriedBy === undefined ? undefined : tasks.resolve(carriedBy);
    const parts = tasks.graph.partsRefusal(task);
    // The carrier may itself be an open part of this task. If the refusal lists parts A and B and
    // A is the carrier, B still stops the close; if it lists A alone, the close goes on.
    if (parts?.tasks.some(({ id }) => id !== carrier?.id)) return refused(parts.text, { refusal: parts });
    // Work that another task carries on doesn't have to wait for its blockers here.
    const blocked = why === 'carried_on' ? undefined : tasks.graph.blockerRefusal(task.id);
    if (blocked) return refused(`${cannot}: ${blocked.text}`, { refusal: blocked });
    // Messages named in `drop_waiting` no longer count, so the close passes only once the rest of
    // the queue is empty. One that arrives during the reads is caught by the second call.
    const waiting = waitingGuidance(inbox, task.id).filter(({ id }) => !dropWaiting.includes(id));
    if (waiting.length === 0) return undefined;
    const lines = waiting.map((row) => waitingLine(row, now())).join('; ');
    return refused(
      `${cannot}: guidance is still queued for its crewmate. Waiting: ${lines}. ` +
        'Let its crewmate take it in, or name it in drop_waiting.',
    );
  }

  /**
   * What the captain is still asked; of a reader of strangers' words, only that it asks. The app's own cards ask for what a
   * close makes needless.
   */
  #question(task: TaskRecord, why: DoneReason): string | undefined {
    const asks = askingCard(this.#host.cards.about(task.id), { merges: why === 'merged' });
    const isReader = isUnsafeDataReader(task);
    if (asks) return `its card ${isReader ? asks.id : `"${asks.title}"`} still asks the captain`;
    const { captainWait } = task.delivery ?? {};
    // A wait tied to a card is left to the card check above, so an answered card doesn't go on
    // holding the task through this record.
    if (captainWait === undefined || captainWait.cardId !== undefined) return undefined;
    return `it waits for the captain${captainWait.reason && !isReader ? `: ${captainWait.reason}` : ''}`;
  }

  /**
   * Some reasons answer at once and others after more reads; the caller awaits both alike. There
   * is no default case, so a new reason needs its own branch here.
   */
  #accept(
    task: TaskRecord,
    ask: DoneAsk,
    evidence: Evidence,
  ): SettleOutcome | Accepted | Promise<SettleOutcome | Accepted> {
    const { own } = evidence;
    // Only a pull request that reads open stops the close; one that could not be read passes on to
    // the reason. `carried_on` is exempt because its close deals with the open pull request
    // afterwards.
    if (own?.pull?.state === 'open' && ask.why !== 'carried_on') {
      return refused(
        `Cannot close ${taskHandle(task)}: its own pull request ${own.label} is still open. Merge it, or close it first.`,
      );
    }
    switch (ask.why) {
      case 'merged':
        return this.#merged(task, ask, evidence);
      case 'carried_on':
        return this.#carriedOn(task, ask, evidence);
      case 'finished':
        return this.#finished(task, evidence);
      case 'released':
        return {
          reason: 'released',
          text: `Closed ${taskHandle(task)} as released.`,
          facts: workFacts(evidence),
        };
      case 'answered':
        return this.#answered(task);
    }
  }

  async #merged(
    task: TaskRecord,
    { deliveredIn }: DoneAsk,
    evidence: Evidence,
  ): Promise<SettleOutcome | Accepted> {
    const { own, work } = evidence;
    const handle = taskHandle(task);
    // A named pull request takes precedence over the task's own: with 65 recorded and "#70" named,
    // 70 is what must read merged. `missingInput` has already refused names that don't parse, so
    // undefined here means that none was named and none of its own was read.
    const number = deliveredIn === undefined ? own?.number : pullNumber(deliveredIn);
    if (number === undefined) {
      const { branch, repoDir } = task;
      // Without a pull request the copy has to prove the merge, so it must have been read: null or
      // undefined work fails here, as does one unlanded commit or one uncommitted edit.
      const isIn = work && work.unlandedCommits === 0 && !work.dirty && branch !== '' && repoDir !== '';
      if (isIn) return { reason: 'merged', text: `Closed ${handle}: its work is on the main branch.` };
      return refused(
        `Cannot close ${handle}: its work does not read merged. Name in delivered_in the pull request that it went in with.`,
      );
    }
    const forge = this.#pulls.forgeOf(task);
    if (forge === undefined) return refused(`Cannot close ${handle}: its project has no pull requests.`);
    // The evidence already holds the task's own pull request, so it is read again only if another
    // one was named.
    const named = number === own?.number ? own : await this.#pulls.read(forge, number);
    if (named.pull === undefined) {
      return refused(
        `Cannot close ${handle}: pull request ${named.label} could not be read. Try again later.`,
      );
    }
    if (!named.pull.merged) {
      return refused(`Cannot close ${handle}: pull request ${named.label} does not read merged.`);
    }
    const text = `Merged in pull request ${named.label}`;
    // Work still in the copy doesn't refuse a close whose pull request is merged. With 2 unlanded
    // commits the facts are the pull request and then those commits.
    const facts = [{ kind: 'pull-request', basis: 'checked', text }, ...workFacts(evidence)];
    return { reason: 'merged', text: `${text}.`, facts };
  }

  #carriedOn(task: TaskRecord, { carriedBy = '' }: DoneAsk, { own }: Evidence): SettleOutcome | Accepted {
    const carrier = this.#host.tasks.resolve(carriedBy);
    const handle = taskHandle(task);
    if (carrier === undefined) return refused(`Cannot close ${handle}: there is no task "${carriedBy}".`);
    // A carrier that is already done is accepted; the task itself or a dropped task is not.
    if (carrier.id === task.id || carrier.status === 'dropped') {
      return refused(`Cannot close ${handle}: ${taskHandle(carrier)} does not carry its work on.`);
    }
    const text = `Its own pull request ${own?.label} was open`;
    const facts = own?.pull?.state === 'open' ? [{ kind: 'pull-request', basis: 'checked', text }] : [];
    return { reason: 'superseded', carrier, facts, text: `${taskHandle(carrier)} carries on its work.` };
  }

  async #finished(task: TaskRecord, evidence: Evidence): Promise<SettleOutcome | Accepted> {
    const { work, own } = evidence;
    const handle = taskHandle(task);
    const left = await this.#pulls.readLeft(task);
    if (left?.pull?.state === 'open') {
      return refused(
        `Cannot close ${handle}: the pull request ${left.label}, which it is to close, is still open.`,
      );
    }
    // A pull request that has ended settles the matter, merged or not, and the working copy isn't
    // looked at. If it could not be read, the checks below decide.
    if (left?.pull) {
      const end = left.pull.merged ? 'merged' : 'closed';
      return {
        reason: 'finished',
        text: `The pull request ${left.label} is ${end} where the project lives.`,
      };
    }
    const reason = { reason: 'finished', text: `Closed ${handle} as finished.` } as const;
    // What an operation leaves in its copy was never meant for the project.
    if (own?.pull?.merged || task.shape?.deliverable === 'operation') return reason;
    // An unreadable copy might hold unmerged work, so null refuses, while undefined is accepted on
    // the next line.
    if (work === null) return refused(`Cannot close ${handle}: ${unreadCopyWords(task)}.`);
    if (work === undefined || heldWorkWords(work) === '') return reason;
    return refused(
      `Cannot close ${handle}: its working copy holds work that is not merged, and the close names nowhere else it went ` +
        `(${heldWorkWords(work)}). If it went somewhere else, close it as released and say where.`,
    );
  }

  #answered(task: TaskRecord): SettleOutcome | Accepted {
    const { tasks } = this.#host;
    const { review_of, program_part } = task.shape ?? {};
    // One of four signs is enough to show that the result was an answer and not a change: an
    // answer task, a review, a program part or a recorded handoff.
    const isHandedOn = tasks.capture.resultHandoffOf(task.id) !== undefined;
    const handle = taskHandle(task);
    if (isAnswerTask(tasks, task.id) || review_of || program_part || isHandedOn) {
      return { reason: 'answered', text: `Closed ${handle} as answered.` };
    }
    return refused(
      `Cannot close ${handle}: it delivers a change, and its result went to no other task. Say what became of the change.`,
    );
  }

  /** The waiting messages that the close names, in words. */
  #dropped({ id: taskId }: TaskRecord, { dropWaiting = [] }: DoneAsk): readonly string[] {
    const { inbox, now } = this.#host;
    return waitingGuidance(inbox, taskId)
      .filter(({ id }) => dropWaiting.includes(id))
      .map((row) => waitingLine(row, now()));
  }
}

function missingInput({ why, evidence, carriedBy, deliveredIn }: DoneAsk): string | undefined {
  // Evidence of nothing but spaces counts as missing.
  if ((why === 'released' || why === 'finished') && !evidence?.trim()) return `${why} needs evidence`;
  if (why === 'carried_on' && !carriedBy?.trim()) return 'carried_on needs carried_by';
  if (deliveredIn !== undefined && pullNumber(deliveredIn) === undefined) {
    return `delivered_in names a pull request, such as "#65", and not "${deliveredIn}"`;
  }
  return undefined;
}

/** Of "#65", "!65", "65" or the address of a pull request. */
function pullNumber(named: string): number | undefined {
  // At most ten digits without a leading zero, so the number stays exact. "!65" and an address
  // ending in "/65/" both give 65; "#0", "065" and "65 and 66" give undefined.
  const [, digits] = /^(?:[#!]?|https?:\/\/\S+\/)([1-9]\d{0,9})\/?$/.exec(named.trim()) ?? [];
  return digits === undefined ? undefined : Number(digits);
}

function workFacts({ work }: Evidence): Facts {
  const held = work ? heldWorkWords(work) : '';
  return held === '' ? [] : [{ kind: 'work', basis: 'checked', text: `${held}, saved` }];
}
