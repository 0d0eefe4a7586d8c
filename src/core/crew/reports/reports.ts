import { z } from 'zod';
import { excerpt } from '../../../shared/common/cutText.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { TaskEvent } from '../../../shared/records/taskEvent.ts';
import { reportFactsSchema } from '../../../shared/records/taskReport.ts';
import { reportSummary } from '../../../shared/words/report.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { isUnsafeDataReader, toldToAgents } from '../../tasks/readerWords.ts';
import type { HeldWork, TaskCopies } from '../../tasks/taskCopies.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewmateToolDelegate, ReportDeclaration } from '../../tools/crewmateToolDelegate.ts';
import { resultMisfit } from '../../tools/resultSchema.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { wakeBuiltOn } from '../../wakes/reports.ts';
import { CUT_TURN_WORDS, keptReportNote } from '../../wakes/turns.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import type { CrewReports, CrewTurn, TurnReport } from '../crewCore.ts';
import { readerReportRefusal } from '../spec/unsafeReader.ts';
import { deliverableOf, isHandedIn } from '../starting/workShape.ts';
import { type CaptainWait, judgeDeclaration } from './declarations.ts';
import { awaitsCrewmate, gatherWitnesses, type LiveCrewmate, type WitnessHost } from './gatherWitnesses.ts';
import type { CrewProofs } from './proofs.ts';
import type { ReportedFiles } from './reportedFiles.ts';
import { sortReport } from './sortReport.ts';

type StandingWait = NonNullable<TaskRecord['delivery']>['captainWait'];

export interface ReportsHost extends Omit<WitnessHost, 'tasks' | 'cards'> {
  readonly now: () => number;
  readonly tasks: TaskService;
  readonly cards: Pick<CardService, 'about' | 'snapshot' | 'stored'>;
  readonly inbox: Pick<InboxStore, 'enqueue' | 'enqueueWake' | 'get' | 'outage' | 'submitResponse'>;
  readonly decisions: Pick<DecisionStore, 'lastSupervised' | 'recordSupervision'>;
  readonly broadcast: (event: ZwEvent) => void;
  /** What the crewmate of a finished task still has to show, for the messages that its work answers. */
  readonly answerSteps: (taskId: string) => readonly string[];
  readonly taskCopies: Pick<TaskCopies, 'heldWork'>;
  readonly reportedFiles: Pick<ReportedFiles, 'keep'>;
  readonly proofs: Pick<CrewProofs, 'consumeValidationEffect' | 'take' | 'takeOver'>;
}

/** The most characters of a report that its wake carries; the record has the whole. */
const EXCERPT_LIMIT = 12_000;
/** What a model writes that mistakes its tool calls for words. */
const TOOL_CALL_MARKUP = 'to=functions';
const MINUTE_MS = 60_000;
/** What a tool call carries is that already. */
const json = z.json();

const UNCOMMITTED =
  'But your working copy has changes that no commit holds, and they are no part of what you deliver: commit what belongs to the work.';
const NO_MERGE_CARD =
  "The captain can't merge your change before its merge card is up: call show_merge_card, which says what it still lacks.";

const ONLY_WITH_YOUR_ANSWER =
  "The steerwright hears it once your turn ends, only if the captain's reply under your card has your answer by then: answer it there first.";

/**
 * Takes what crewmates report, and has the steerwright hear it when the next move is its own. What counts as a report is a
 * call of the tool, or the words that a turn without one ends with; never what was said on the way.
 */
export class CrewReportIntake implements CrewReports {
  readonly #host: ReportsHost;

  constructor(host: ReportsHost) {
    this.#host = host;
  }

  /** The crewmate's tools that tell how its work stands. */
  toolsFor({ id, intent, shape }: Pick<TaskRecord, 'id' | 'intent' | 'shape'>): CrewmateToolDelegate {
    const { tasks } = this.#host;
    const isProven = deliverableOf({ intent, shape }) === 'change' || shape?.review_of !== undefined;
    return {
      ...(isProven && { keepsValidation: true }),
      ...(!shape?.unsafe_data_reader && { takesFiles: true }),
      onReport: async ({ text, summary, declaration, files }, { alongside }) => {
        if (files) await this.#host.reportedFiles.keep(this.#liveTask(id), files);
        return this.take(id, text, summary, declaration, alongside);
      },
      onProgress: async ({ text, plan }, { alongside }) =>
        tasks.atomic(() => {
          tasks.noteProgress(id, text, 'crewmate', plan);
          const stands = plan === undefined && tasks.get(id)?.plan != null;
          const answer = `Noted on your task's timeline${stands ? '; your last plan stands' : ''}.`;
          alongside(answer);
          return answer;
        }),
    };
  }

  async take(
    taskId: string,
    text: string,
    summary: string | undefined,
    declared: ReportDeclaration = {},
    alongside: (answer: string) => void = () => {},
  ): Promise<string> {
    const { tasks, cards, proofs } = this.#host;
    const refusal = isUnsafeDataReader(this.#liveTask(taskId)) ? readerReportRefusal(declared) : undefined;
    if (refusal !== undefined) throw new Error(refusal);
    await refuseMisfit(this.#liveTask(taskId), declared);
    const { validation } = declared;
    const proof = validation
      ? await proofs.take(this.#liveTask(taskId), validation)
      : await proofs.takeOver(this.#liveTask(taskId));
    const held = declared.finished ? await this.#host.taskCopies.heldWork(this.#liveTask(taskId)) : undefined;
    // The task may have ended while its result was checked.
    const task = this.#liveTask(taskId);
    const { wait, also } = judgeDeclaration(task.id, declared, cards);
    const turn = this.#host.runtimeOf(taskId)?.turn;
    const report = { at: this.#host.now(), text, declared };
    const asksNow = declared.needsSteerwright !== undefined && turn !== undefined && !turn.relay;
    const isHeld = asksNow && cards.snapshot().some((card) => awaitsCrewmate(card, taskId));
    const steps = declared.finished ? this.#stepsLeft(task, held) : [];
    const unproven = typeof proof === 'string' ? [proof] : [];
    const answer = [
      'Reported.',
      ...unproven,
      ...also,
      ...(isHeld ? [ONLY_WITH_YOUR_ANSWER] : []),
      ...steps,
    ].join(' ');
    tasks.atomic(() => {
      if (typeof proof === 'function') proof();
      this.#record(taskId, report, summary, wait);
      if (asksNow && !isHeld) this.#sort(taskId, report, false, turn);
      alongside(answer);
    });
    if (turn) turn.report = report;
    if (turn && asksNow && !isHeld) {
      const { needsSteerwright: request = '' } = declared;
      const told = { filed: turn.filed.size, withdrawn: turn.withdrawn.size };
      turn.relay = { request, report: text, at: report.at, ...told };
    }
    return answer;
  }

  /** What finished work still lacks: an answer has to be up, and a change committed and offered for its merge. */
  #stepsLeft(task: TaskRecord, held: HeldWork): readonly string[] {
    // A program and whoever asked for a review read the report itself.
    if (task.shape?.program_part || task.shape?.review_of) return [];
    if (deliverableOf(task) === 'answer') {
      const isUp = this.#host.cards.about(task.id).some(({ answering, ended }) => answering && !ended);
      return isUp ? [] : this.#host.answerSteps(task.id);
    }
    if (!held || !isHandedIn(task)) return [];
    const { finishedCardUp, internalStep, moving } = gatherWitnesses(this.#host, task);
    const isOffered = finishedCardUp || moving.deliverable || moving.mergeInLine || moving.pendingSettle;
    const isForMerge = !internalStep && (held.dirty || held.unlandedCommits > 0);
    return [...(held.dirty ? [UNCOMMITTED] : []), ...(isForMerge && !isOffered ? [NO_MERGE_CARD] : [])];
  }

  turnEnded(taskId: string, closingText = '', alongside: () => void = () => {}): void {
    const { tasks, runtimeOf, now } = this.#host;
    const turn = runtimeOf(taskId)?.turn;
    const isReport = closingText.trim() !== '' && !closingText.includes(TOOL_CALL_MARKUP);
    const closing = isReport ? { at: now(), text: closingText.trim(), declared: {} } : undefined;
    tasks.atomic(() => {
      const task = tasks.get(taskId);
      const unheard = turn?.report ? undefined : this.#unweighed(taskId, turn);
      const report = turn?.report ?? (unheard && closing ? joined(unheard, closing) : (closing ?? unheard));
      if (task && !isClosedTask(task) && report) {
        if (closing && !turn?.report)
          this.#record(taskId, report, undefined, unheard && task.delivery?.captainWait);
        tasks.placement.settleGate(taskId);
        this.#sort(taskId, report, report === closing);
      }
      alongside();
    });
  }

  turnFailed(taskId: string, problem: string): string | undefined {
    const { inbox, runtimeOf } = this.#host;
    const isFirst = inbox.outage(taskId).failures <= 1;
    const earlier = isFirst ? undefined : this.#keptReport(taskId);
    const report = runtimeOf(taskId)?.turn?.report?.text ?? earlier;
    this.#host.tasks.turns.recordTurnFailure(taskId, problem, report);
    return report && toldToAgents(this.#host.tasks.get(taskId), report, this.#host.now());
  }

  openingNote(taskId: string): string | undefined {
    const report = this.#keptReport(taskId);
    return report === undefined ? undefined : keptReportNote(report);
  }

  consumeValidationEffect(taskId: string, effect: string): Promise<void> {
    return this.#host.proofs.consumeValidationEffect(taskId, effect);
  }

  /** Wakes the crewmates that asked to look again by now at what they wait for. */
  wakeCheckBacks(now: number): void {
    const { tasks, inbox } = this.#host;
    for (const { id, delivery } of tasks.listActive()) {
      const { until, waitingFor = '' } = delivery?.checkBack ?? {};
      if (until === undefined || until > now) continue;
      tasks.atomic(() => {
        tasks.delivery.recordCheckFacts(id, { checkBack: undefined });
        inbox.enqueue(id, { facts: { kind: 'check-back-due', waitingFor } }, id, 'agent');
      });
    }
  }

  #liveTask(taskId: string): TaskRecord {
    const task = this.#host.tasks.get(taskId);
    if (task && !isClosedTask(task)) return task;
    throw new Error('Your task is closed, so nothing was recorded. End your turn.');
  }

  /** What the record knows of a turn that began then, and that went on elsewhere while this home was restarted. */
  gathered(taskId: string, since: number): Pick<CrewTurn, 'cards' | 'filed' | 'report'> {
    const { tasks, cards, decisions } = this.#host;
    const report = tasks.timeline(taskId).findLast(({ kind, at }) => kind === 'report' && at >= since);
    const isHeard = report !== undefined && (decisions.lastSupervised(taskId) ?? 0) >= report.at;
    const filed = tasks.graph.discoveredFrom(taskId).filter(({ createdAt }) => createdAt >= since);
    const shown = cards.about(taskId).filter((card) => card.author === 'crewmate' && card.createdAt >= since);
    return {
      filed: new Set(filed.map(({ id }) => id)),
      cards: new Set(shown.map(({ id }) => id)),
      ...(report && !isHeard && { report: readReport(report) }),
    };
  }

  /**
   * What was reported in a turn that the app's end cut. Nobody has heard of it, and the turn that goes on from there may
   * have nothing to add.
   */
  #unweighed(taskId: string, turn: CrewTurn | undefined): TurnReport | undefined {
    const { inbox, tasks, decisions } = this.#host;
    const rows = [...(turn?.rows ?? [])].flatMap((id) => inbox.get(id) ?? []);
    const again = rows.filter(({ cuts, text }) => cuts > 0 || text === CUT_TURN_WORDS);
    const report = again.length > 0 && tasks.timeline(taskId).findLast(({ kind }) => kind === 'report');
    if (!report) return undefined;
    // A turn that had read nothing has only the last sort to tell by, and reviews have none.
    const isSorted = tasks.get(taskId)?.shape?.review_of === undefined;
    if (!again.some(({ cuts, createdAt }) => (cuts > 0 ? createdAt <= report.at : isSorted)))
      return undefined;
    if ((decisions.lastSupervised(taskId) ?? 0) >= report.at) return undefined;
    return readReport(report);
  }

  /** What the last failed turn had reported, as long as no turn has come through since. */
  #keptReport(taskId: string): string | undefined {
    const { inbox, tasks } = this.#host;
    if (inbox.outage(taskId).failures === 0) return undefined;
    const failure = tasks.timeline(taskId).findLast(({ kind }) => kind === 'turn_failed');
    const report = failure?.data?.report;
    return typeof report === 'string' ? report : undefined;
  }

  /** What an earlier report declared to wait for ends with the next one. */
  #record(
    taskId: string,
    { at, text, declared }: TurnReport,
    summary?: string,
    wait?: CaptainWait | StandingWait,
  ): void {
    const { tasks, inbox, broadcast } = this.#host;
    const { result, workWait, checkBack, recoveryWays, needsSteerwright, responses = [] } = declared;
    const facts = {
      ...(needsSteerwright !== undefined && { needsSteerwright }),
      ...(declared.finished && { finished: true as const }),
      ...(summary !== undefined && { summary }),
      ...(result !== undefined && { result }),
      ...(workWait && { workWait }),
      ...(checkBack && { checkBack }),
      ...(recoveryWays && { recoveryWays }),
    };
    const { captainWait, checkBack: standing } = tasks.get(taskId)?.delivery ?? {};
    tasks.atomic(
      () => {
        const task = tasks.get(taskId);
        const isRead = task !== undefined && isUnsafeDataReader(task);
        const told = isRead ? { ...facts, summary: summary ?? reportSummary(text) } : facts;
        tasks.turns.recordReport(taskId, toldToAgents(task, text, at), told);
        for (const response of responses) inbox.submitResponse(response, taskId, text);
        if (wait || captainWait)
          tasks.delivery.recordCourse(taskId, { captainWait: wait && { at, ...wait } });
        if (checkBack || standing) {
          const { minutes, waitingFor } = checkBack ?? { minutes: 0, waitingFor: '' };
          const due = { at, until: at + minutes * MINUTE_MS, waitingFor };
          tasks.delivery.recordCheckFacts(taskId, { checkBack: checkBack && due });
        }
      },
      () => broadcast({ type: 'task_report', taskId, text }),
    );
  }

  /** Decides who hears of the report, and keeps why; `goingOn` is the turn that it was made in while that runs. */
  #sort(taskId: string, report: TurnReport, isClosingText: boolean, goingOn?: CrewTurn): void {
    const { tasks, decisions, inbox, runtimeOf } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined) return;
    const runtime = runtimeOf(taskId);
    const tell = (wake: TypedWake) =>
      void inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'crewmate-report', taskId);
    if (task.shape?.review_of !== undefined) {
      // Its verdict is the steerwright's to read, and it is one when the review is done.
      if (!goingOn) tell(verdictWake(task, crewmateOf(task, runtime), report));
      return;
    }
    const turn = runtime?.turn;
    const filedFollowups = unheardFollowups(turn).length > 0;
    const weighed = { declared: report.declared, isClosingText, filedFollowups };
    const { rule, verdict, wake: wakes, reason } = sortReport(gatherWitnesses(this.#host, task, weighed));
    const wake = wakes ? this.#reportWake(task, runtime, report, goingOn !== undefined) : undefined;
    decisions.recordSupervision(
      {
        taskId,
        rule,
        verdict,
        summary: reason,
        wake: wake && { facts: wake.facts, words: renderWake(wake) },
      },
      () => wake && tell(wake),
    );
  }

  #reportWake(
    task: TaskRecord,
    runtime: LiveCrewmate | undefined,
    { at, text, declared }: TurnReport,
    turnGoesOn: boolean,
  ): TypedWake {
    const { id, title, delivery } = task;
    const { workWait, recoveryWays: [way] = [], result } = declared;
    const builtOn = wakeBuiltOn(
      this.#host.tasks.graph
        .liveWaiters(id)
        .filter((waiter) => waiter.builtOn?.taskId === id)
        .map((waiter) => ({
          key: waiter.key || waiter.id,
          title: waiter.title,
          status: waiter.status,
          closedReason: waiter.closedReason,
          change: { label: waiter.delivery?.changeLabel },
        })),
    );
    const { ci, ciAt, headSha } = delivery ?? {};
    return {
      facts: {
        kind: 'report',
        task: { id, title },
        crewmate: crewmateOf(task, runtime),
        excerpt: toldToAgents(task, text, at, EXCERPT_LIMIT),
        at,
        filed: unheardFollowups(runtime?.turn),
        cards: [...(runtime?.turn?.cards ?? [])],
        ...(turnGoesOn && { turnGoesOn }),
        ...(result !== undefined && { result: json.parse(result) }),
        ...(workWait && {
          stall: {
            kind: 'work-wait',
            observation: workWait.observation,
            way: way ? `${way.action}: ${way.approach}` : workWait.cheapestWay,
          },
        }),
        ...(builtOn.length > 0 && { builtOn }),
        ...(ci &&
          ciAt !== undefined &&
          headSha !== undefined && {
            ci: { overall: ci, readAt: ciAt, ageMinutes: Math.floor((at - ciAt) / MINUTE_MS), head: headSha },
          }),
      },
    };
  }
}

function readReport({ at, text, data }: TaskEvent): TurnReport {
  return { at, text, declared: givenFields(reportFactsSchema.safeParse(data).data ?? {}) };
}

/** A report that nobody has heard, with what its crewmate said since: often only that it has reported. */
function joined({ text, declared }: TurnReport, closing: TurnReport): TurnReport {
  return { at: closing.at, text: `${text}\n\n${closing.text}`, declared };
}

/** A report that hands the task to the steerwright may lack the result that was asked for. */
async function refuseMisfit({ shape }: TaskRecord, declared: ReportDeclaration): Promise<void> {
  if (shape?.result_schema === undefined || declared.needsSteerwright !== undefined) return;
  const misfit = await resultMisfit(shape.result_schema, declared.result);
  if (misfit !== undefined) throw new Error(`Report refused: ${misfit}.`);
}

/** The follow-ups of the turn that stand, and that no report in it has told of. */
function unheardFollowups(turn: CrewTurn | undefined): readonly string[] {
  if (turn === undefined) return [];
  return [...turn.filed].slice(turn.relay?.filed ?? 0).filter((id) => !turn.withdrawn.has(id));
}

/** Also after a restart, when nothing holds the crewmate's conversation yet. */
function crewmateOf({ id, key }: TaskRecord, runtime: LiveCrewmate | undefined): string {
  return runtime?.label ?? `the crewmate on ${key || id}`;
}

/** A review says its verdict on the first line, and what it found after that. */
function verdictWake({ id, title }: TaskRecord, crewmate: string, { at, text }: TurnReport): TypedWake {
  const [first = '', ...rest] = text.trim().split('\n');
  const verdict = excerpt(first.replace(/^[^\p{L}]*verdict[^\p{L}\p{N}]*/iu, ''), EXCERPT_LIMIT);
  const findings = excerpt(rest.join('\n').trim(), EXCERPT_LIMIT);
  return { facts: { kind: 'review-verdict', task: { id, title }, crewmate, verdict, findings, at } };
}
