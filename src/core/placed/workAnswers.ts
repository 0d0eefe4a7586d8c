import type { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { workRequests } from '../../shared/link/workRequests.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { digestOf } from '../common/digest.ts';
import { type AppPaths, crewmateEvidenceDir, crewmatePlacedDir } from '../common/paths.ts';
import type { JobExit } from '../jobs/jobManager.ts';
import { changeRecoveryCheck } from '../session/workRecovery.ts';
import type { PlacedStore } from '../storage/placedStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewCall } from '../tools/crewCall.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { CallLedger, type CallLine } from './callLedger.ts';
import { withFilesBack } from './filesBack.ts';
import type { HomeCommits } from './homeCommits.ts';
import { TOOL_CALLS, type ToolChannel } from './placedCalls.ts';
import { NO_PLACED_TASK, type PlacedSessions } from './placedSessions.ts';
import type { RecordCopy } from './recordCopy.ts';
import type { WorkComputers } from './workComputers.ts';

export type WorkChannel = keyof typeof workRequests;
export type WorkAnswer<Channel extends WorkChannel> = z.output<(typeof workRequests)[Channel]['response']>;
export type WorkRequest<Channel extends WorkChannel> = z.output<(typeof workRequests)[Channel]['request']>[0];
type CallChannel = Exclude<WorkChannel, 'amx:work:events'>;

export type PlacedJobExit = Omit<JobExit, 'exitCode' | 'ownerId'> & {
  /** Null where nobody saw it end. */
  readonly exitCode: number | null;
  readonly interrupted?: 'quit' | 'client' | 'crash' | undefined;
};

/** What the answers to other computers ask of the crew. */
export interface CrewOfAnswers {
  /** What the app answers a task's crewmate, wherever that is. */
  readonly callbacks: (task: TaskRecord) => CrewmateToolDelegate;
  /** A job of the crewmate's shell has ended there. */
  readonly jobEnded: (taskId: string, exit: PlacedJobExit) => void;
}

export interface WorkAnswersHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'get'>;
  readonly computers: Pick<WorkComputers, 'ask' | 'settled' | 'throughBreaks'>;
  readonly sessions: Pick<PlacedSessions, 'events' | 'foldersThere' | 'heldSession'>;
  readonly store: Pick<PlacedStore, 'answerOf' | 'dropAnswer' | 'keepAnswer'>;
  readonly copies: Pick<RecordCopy, 'bring'>;
  readonly commits: Pick<HomeCommits, 'bring'>;
  readonly paths: AppPaths;
  readonly crew: () => CrewOfAnswers;
}

/** The calls that rest on what is committed there. */
const READS_COMMITS: ReadonlySet<string> = new Set<ToolChannel>([
  'amx:work:card',
  'amx:work:check-change',
  'amx:work:open-change',
  'amx:work:prepare-change',
  'amx:work:report',
  'amx:work:show-merge-card',
]);

/** The calls that leave their crewmate files. */
const SAVES_FILES: ReadonlySet<string> = new Set<ToolChannel>(['amx:work:download-artifact']);

/**
 * Answers what other computers ask for the crewmates that they hold: only about tasks that this home has there, and each call once,
 * whichever side is restarted before its answer arrives.
 */
export class WorkAnswers {
  readonly #host: WorkAnswersHost;
  readonly #ledgers = new Map<string, CallLedger>();
  readonly #running = new Map<string, { readonly digest: string; readonly answer: Promise<unknown> }>();
  readonly #closing = new AbortController();

  constructor(host: WorkAnswersHost) {
    this.#host = host;
  }

  /** Nobody waits for answers any more. */
  stop(): void {
    this.#closing.abort(new Error('The app is closing.'));
  }

  async answer<Channel extends WorkChannel>(
    deviceId: string,
    channel: Channel,
    request: WorkRequest<Channel>,
  ): Promise<WorkAnswer<Channel>> {
    const { tasks, computers, sessions } = this.#host;
    const { task: taskId } = request;
    if (tasks.get(taskId)?.deviceId !== deviceId) throw new Error(NO_PLACED_TASK);
    if (channel === 'amx:work:events') {
      return (await sessions.events(deviceId, request as WorkRequest<'amx:work:events'>)) as never;
    }
    // What was open when either side was restarted is open again behind that.
    await computers.settled(deviceId);
    const task = this.#served(deviceId, channel, taskId);
    return (await this.#once(task, channel as CallChannel, request as WorkRequest<CallChannel>)) as never;
  }

  /** The task as it is now, if that computer may still ask for it. */
  #served(deviceId: string | null, channel: WorkChannel, taskId: string): TaskRecord {
    const { tasks, sessions } = this.#host;
    const task = tasks.get(taskId);
    if (deviceId === null || task?.deviceId !== deviceId) throw new Error(NO_PLACED_TASK);
    // The end of a job also wakes a crewmate whose conversation nobody holds any more.
    const isOpen = channel === 'amx:work:job-exit' || sessions.heldSession(taskId) !== undefined;
    if (isClosedTask(task) || !isOpen) throw new Error("The task's conversation is not open here.");
    return task;
  }

  /** Carries the call out, or answers as it was answered before. One that is asked again while it runs is joined. */
  async #once(task: TaskRecord, channel: CallChannel, request: WorkRequest<CallChannel>): Promise<unknown> {
    const { callId } = request;
    const key = `${task.id} ${callId}`;
    const digest = digestOf([channel, request]);
    const under = this.#running.get(key);
    if (under) {
      if (under.digest !== digest) throw new Error(OTHER_WORDS);
      return under.answer;
    }
    const answer = this.#ledgered(task, channel, request, digest).finally(() => this.#running.delete(key));
    this.#running.set(key, { digest, answer });
    return answer;
  }

  async #ledgered(
    task: TaskRecord,
    channel: CallChannel,
    request: WorkRequest<CallChannel>,
    digest: string,
  ): Promise<unknown> {
    if (workRequests[channel].effect === 'read') return this.#carryOut(task, channel, request);
    const { store, sessions } = this.#host;
    const { callId } = request;
    const ledger = this.#ledgerOf(task.id);
    const begun = ledger.begunOf(callId);
    if (begun && begun.digest !== digest) throw new Error(OTHER_WORDS);
    const known = ledger.answerOf(callId);
    if (known) return answerIn(known);
    const settle = (result: Pick<CallLine, 'answer' | 'error'>) => {
      const after = sessions.heldSession(task.id)?.elsewhere.heard().through ?? 0;
      ledger.answer({ callId, channel, after, ...result });
      store.dropAnswer(task.id, callId);
    };
    const saved = store.answerOf(task.id, callId);
    if (saved !== undefined) {
      const answer = { ok: true, text: saved };
      settle({ answer });
      return answer;
    }
    if (begun) {
      throw new Error(
        `The home was restarted during this call, and nobody knows what it still did. ${changeRecoveryCheck(channel)}`,
      );
    }
    // Until all that it rests on is here, nothing was done, and it can come again.
    await this.#bringFiles(task, channel, request);
    const now = this.#served(task.deviceId, channel, task.id);
    ledger.begin({ callId, channel, digest });
    try {
      const answer = await this.#carryOut(now, channel, request);
      settle({ answer });
      return answer;
    } catch (error) {
      // What the end of the app cut off stays begun.
      if (!this.#closing.signal.aborted) settle({ error: errorWords(error) });
      throw error;
    }
  }

  async #carryOut(
    task: TaskRecord,
    channel: CallChannel,
    request: WorkRequest<CallChannel>,
  ): Promise<unknown> {
    const { store, crew, tasks } = this.#host;
    const { callId } = request;
    const call: CrewCall = {
      id: callId,
      signal: this.#closing.signal,
      alongside: (answer) => store.keepAnswer(task.id, callId, answer),
    };
    if (channel === 'amx:work:job-exit') {
      const { exit } = request as WorkRequest<'amx:work:job-exit'>;
      tasks.atomic(() => {
        crew().jobEnded(task.id, exit);
        call.alongside('');
      });
      return { ok: true };
    }
    const carryOut = TOOL_CALLS[channel] as (
      tools: CrewmateToolDelegate,
      asked: typeof request,
      of: CrewCall,
    ) => Promise<unknown>;
    const carried = () => carryOut(crew().callbacks(task), request, call);
    const there = SAVES_FILES.has(channel) ? this.#host.sessions.foldersThere(task)?.evidence : undefined;
    if (there === undefined || task.deviceId === null) return carried();
    const here = crewmateEvidenceDir(this.#host.paths, task.id);
    const places = { deviceId: task.deviceId, task: task.id, here, there };
    return withFilesBack(
      this.#host.computers,
      places,
      this.#closing.signal,
      carried as () => Promise<{ ok: true; text: string }>,
    );
  }

  /** What the call names lies there, and is read here. Its crewmate waits for that, however often the line breaks. */
  async #bringFiles(
    task: TaskRecord,
    channel: CallChannel,
    request: WorkRequest<CallChannel>,
  ): Promise<void> {
    const { computers, copies, commits } = this.#host;
    const { deviceId } = task;
    if (deviceId === null) return;
    await computers.throughBreaks(deviceId, this.#closing.signal, async () => {
      if (READS_COMMITS.has(channel)) await commits.bring(task);
      if ('copied' in request && request.copied) await copies.bring(deviceId, task.id, 'evidence');
      if ('card' in request && request.card.pictures?.length) await copies.bring(deviceId, task.id, 'cards');
    });
  }

  #ledgerOf(taskId: string): CallLedger {
    const known = this.#ledgers.get(taskId);
    if (known) return known;
    const ledger = new CallLedger(crewmatePlacedDir(this.#host.paths, taskId));
    this.#ledgers.set(taskId, ledger);
    return ledger;
  }
}

const OTHER_WORDS = 'This call was made before with other words, so nothing was done. Make it anew.';

function answerIn({ answer, error }: CallLine): unknown {
  if (error !== undefined) throw new Error(error);
  return answer;
}
