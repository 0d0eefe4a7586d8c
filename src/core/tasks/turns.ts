import { isClosedTask, type TaskActivity, type TaskActor, type TaskPlan } from '../../shared/records/task.ts';
import type { TaskEventData } from '../../shared/records/taskEvent.ts';
import type { ReportFacts } from '../../shared/records/taskReport.ts';
import { conversationOf, type TaskSessionObservation } from '../../shared/records/taskSession.ts';
import { reportSummary } from '../../shared/words/report.ts';
import { changeHold, endCaptainWait, settleGate } from './gates.ts';
import { idleFrom } from './idleTime.ts';
import { declaredIn, type KeepWhole, keptFacts } from './reports.ts';
import type { TaskWriter } from './taskWriter.ts';

/** Where and on what a conversation was seen to run; what it leaves out is not known. */
export type SeenOfConversation = Partial<Omit<TaskSessionObservation, 'conversation' | 'observed_at'>>;

/** Words that reached a crewmate beside its brief, as it was served them. */
export interface Steer {
  readonly actor: TaskActor;
  readonly text: string;
  /** The steerwright's decision behind it. */
  readonly ref?: string | null;
  readonly data: TaskEventData;
}

export interface Interrupt {
  readonly actor: TaskActor;
  readonly mode: string;
  readonly effect: string;
  readonly via?: string;
  /** The recorded decision behind it. */
  readonly decision?: unknown;
  readonly error?: string | null;
}

/** What a crewmate's last report left to the steerwright: what it asked for, or to end work that is finished. */
export type LadderAsk =
  | { readonly at: number; readonly request: string; readonly finished?: undefined }
  | { readonly at: number; readonly request?: undefined; readonly finished: true };

/** Records what a task's crewmate does. */
export class TaskTurns {
  readonly #writer: TaskWriter;
  readonly #keepWhole: KeepWhole | undefined;

  constructor(writer: TaskWriter, keepWhole: KeepWhole | undefined) {
    this.#writer = writer;
    this.#keepWhole = keepWhole;
  }

  /**
   * Only an active task has an activity. A crewmate that is given a turn waits neither until a time nor on the captain. It
   * has moved, unless the turn is a `nudge`: that one leaves it idle for as long as it was.
   */
  setActivity(taskId: string, activity: TaskActivity, { nudge = false } = {}): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      if (task.status !== 'active' || task.activity === activity) return false;
      const running = activity === 'running';
      writer.patch(taskId, { activity, ...(running && !nudge && idleFrom(null)) });
      if (running) {
        if (task.hold?.kind === 'at-time') changeHold(writer, taskId, null);
        if (task.delivery?.captainWait) endCaptainWait(writer, taskId);
        settleGate(writer, taskId);
      }
      return true;
    });
  }

  /** A turn has ended. After one that a nudge began, the crewmate is idle since before it. */
  markIdle(taskId: string, since = this.#writer.now): void {
    const writer = this.#writer;
    writer.write(() => {
      const { status, idleSince } = writer.mustGet(taskId);
      if (status !== 'active') return;
      writer.patch(taskId, { activity: 'idle', ...(idleSince === null && idleFrom(since)) });
    });
  }

  /** Counts the time that a crewmate sits idle from now on, or from its next turn's end with null. */
  restartIdle(taskId: string, since: number | null): void {
    const writer = this.#writer;
    writer.write(() => {
      const { status, idleSince } = writer.mustGet(taskId);
      if (status !== 'active' || idleSince === since) return;
      writer.patch(taskId, idleFrom(since));
    });
  }

  /** A rung of the idle ladder acts now; `wakes` are those that the steerwright has had of it by then. */
  climbed(taskId: string, rung: number, wakes: number): void {
    const writer = this.#writer;
    writer.write(() =>
      writer.patch(taskId, { recoveryRung: rung, recoveryCount: wakes, recoveryAt: writer.now }),
    );
  }

  /** When the steerwright last did something about the task itself, after that time. */
  steerwrightActedAt(taskId: string, after: number): number | undefined {
    return this.#writer.events.lastActAt(taskId, 'steerwright', after);
  }

  /** Who last stopped the crewmate. */
  stoppedBy(taskId: string): TaskActor | undefined {
    return this.#writer.events.newest(taskId, 'interrupted')?.actor;
  }

  /** Whether words were served to the crewmate after that time. */
  steeredAfter(taskId: string, after: number): boolean {
    return this.#writer.events.newest(taskId, 'steered', after + 1) !== undefined;
  }

  /** Why the crewmate's last turn failed, where it has reported nothing since. */
  lastProblem(taskId: string, since: number): string | undefined {
    const { events } = this.#writer;
    const failure = events.newest(taskId, 'turn_failed', since);
    const report = failure && events.newest(taskId, 'report', failure.at);
    return report && report.id > failure.id ? undefined : failure?.text;
  }

  /** Whether the last that came of the crewmate is a report that its work stands still. */
  standsStill(taskId: string): boolean {
    const report = this.#writer.events.newest(taskId, 'report');
    if (report === undefined || declaredIn(report).workWait === undefined) return false;
    return this.lastProblem(taskId, report.at) === undefined;
  }

  askOf(taskId: string): LadderAsk | undefined {
    const report = this.#writer.events.newest(taskId, 'report');
    if (report === undefined) return undefined;
    const { needsSteerwright: request, finished } = declaredIn(report);
    if (request !== undefined) return { at: report.at, request };
    return finished ? { at: report.at, finished } : undefined;
  }

  /** Holds a live task until a time. */
  hold(taskId: string, until: number, reason: string): { readonly ok: boolean } {
    const writer = this.#writer;
    return writer.write(() => {
      if (isClosedTask(writer.mustGet(taskId))) return { ok: false };
      changeHold(writer, taskId, { kind: 'at-time', until, reason });
      return { ok: true };
    });
  }

  /** Names what resumes the task's conversation; with what was seen of it, the conversation is kept as well. */
  setSessionFile(taskId: string, resumeToken: string | null, seen?: SeenOfConversation): void {
    const writer = this.#writer;
    writer.write(() => {
      writer.patch(taskId, { sessionFile: resumeToken });
      if (resumeToken === null || seen === undefined) return;
      const use = {
        conversation: conversationOf(resumeToken),
        resume_token: resumeToken,
        file: null,
        computer: null,
        device_id: null,
        provider: null,
        model: null,
        account_id: null,
        began: null,
        ...seen,
      };
      writer.sessions.record(taskId, use, writer.now);
    });
  }

  recordReport(taskId: string, text: string, facts: ReportFacts = {}): void {
    const writer = this.#writer;
    writer.write(() => {
      const data = keptFacts(facts, this.#keepWhole);
      writer.addEvent({ taskId, actor: 'crewmate', kind: 'report', text, data });
      writer.patch(taskId, { outcome: text, outcomeSummary: facts.summary ?? reportSummary(text) });
    });
  }

  /** The newest typed result that a report of the task carried. */
  latestResult(taskId: string): { readonly at: number; readonly value: unknown } | undefined {
    return this.#writer.events.latestResult(taskId);
  }

  recordSteer(taskId: string, { ref = null, ...steer }: Steer): void {
    this.#writer.write(() => this.#writer.addEvent({ taskId, kind: 'steered', ref, ...steer }));
  }

  /** The conversation goes on with another model or on another account than the last start chose. */
  goOnWith(
    taskId: string,
    { model, accountId }: { readonly model: string; readonly accountId: string | null },
  ): void {
    const writer = this.#writer;
    writer.write(() => {
      const before = writer.mustGet(taskId).model;
      writer.patch(taskId, { model, accountId });
      if (before === model) return;
      const text = `goes on with ${model}${before === null ? '' : `, no longer with ${before}`}`;
      writer.addEvent({ taskId, actor: 'host', kind: 'note', text, data: { news: false, model, before } });
    });
  }

  recordInterrupt(taskId: string, { actor, error = null, ...how }: Interrupt): void {
    const text = how.effect === 'requested' ? 'interrupt requested' : 'interrupted';
    const data = { ...how, error };
    this.#writer.write(() => this.#writer.addEvent({ taskId, actor, kind: 'interrupted', text, data }));
  }

  /** `report` is what the turn had reported by then. */
  recordTurnFailure(taskId: string, text: string, report?: string): void {
    const data = { problem: text, ...(report !== undefined && { report }) };
    this.#writer.write(() =>
      this.#writer.addEvent({ taskId, actor: 'host', kind: 'turn_failed', text, data }),
    );
  }

  /** Adds a progress line. The plan given with it stays the task's last, also once the line is folded. */
  noteProgress(taskId: string, text: string, actor: TaskActor, items?: TaskPlan['items']): void {
    const writer = this.#writer;
    writer.write(() => {
      const plan = items && { at: writer.now, items };
      if (plan) writer.patch(taskId, { plan });
      writer.addEvent({ taskId, actor, kind: 'progress', text, data: plan ? { plan } : null });
    });
  }
}
