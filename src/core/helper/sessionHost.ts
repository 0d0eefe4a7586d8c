/*
 * Answers the home's orders about crewmates' conversations on this computer, and tells the home
 * when their jobs end. An order with an id goes through its task's order book, which gives a
 * repeated one its first answer. Opening, letting go, closing and cleaning also pass through a
 * queue for each task, so they never overlap for one task. Open conversations live in a map by
 * task id, while what must outlast a restart, such as untold ends of jobs, stays in the task's
 * state. Closing the host aborts one signal, which makes waiting prompts and unfinished opens give
 * up.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { PlacedSpec } from '../../shared/link/placedSession.ts';
import { placedTaskFolders } from '../../shared/link/placedWork.ts';
import type { WorkOrderChannel, WorkOrderRequest, WorkOrderResponse } from '../../shared/link/workOrders.ts';
import type { FailedTurn } from '../accounts/failedTurn.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { handedOverIn } from '../common/paths.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import type { WorkHome } from '../connection/workLink.ts';
import type { CommandRunner, JobExit, JobManager } from '../jobs/jobManager.ts';
import type { EndedProcess } from '../processes/endProcesses.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import type { SessionBackend, SessionBinding, SessionFactory } from '../session/contract.ts';
import { crewmateSpecOf } from '../session/crewmateSpec.ts';
import { cleanConversation, type KeepsConversations } from '../session/outsideWords/cleanConversation.ts';
import { bindTools } from '../tools/crewmateTool.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import { HeldConversation } from './heldConversation.ts';
import type { PlacedJobExit, PlacedTask, PlacedTasks } from './placedTasks.ts';
import { receiveFile } from './receivedFiles.ts';
import { rosterOf } from './roster.ts';
import { sentFiles } from './sentFiles.ts';
import { askHome, toolCallbacks } from './toolCallbacks.ts';
import { UpdateSaves } from './updateSaves.ts';
import type { WorkFolder } from './workFolder.ts';
import type { WorkingCopies } from './workingCopies.ts';

/**
 * What the host needs from the rest of the program. Most of it is narrowed to the methods used
 * here, so that a test can hand in small objects.
 */
export interface SessionHostOptions {
  readonly tasks: PlacedTasks;
  readonly folder: Pick<WorkFolder, 'overflow' | 'tasks' | 'updateSave' | 'worktreesDir'>;
  readonly copies: Pick<WorkingCopies, 'dir' | 'prepare'>;
  readonly home: Pick<WorkHome, 'invoke'>;
  readonly factories: Readonly<Record<SessionBackend, SessionFactory>>;
  /** This computer's own account that serves the provider; rejects in words where there is none. */
  readonly bind: (spec: Pick<PlacedSpec, 'backend' | 'model'>) => Promise<SessionBinding>;
  readonly commands: CommandRunner;
  readonly jobs: Pick<JobManager, 'killForOwner' | 'runningJobs'>;
  readonly shellOf: (task: string, cwd: string, spec: Pick<PlacedSpec, 'project'>) => Promise<TaskShell>;
  /** Has the project's packages there before the crewmate looks for them. */
  readonly install: (cwd: string, shell: TaskShell) => Promise<unknown>;
  /** Ends what a task left running. */
  readonly endLeftovers: (task: string) => Promise<readonly EndedProcess[]>;
  /** What this computer's own client keeps of conversations. */
  readonly client: KeepsConversations;
  /** A turn failed on this computer's own account: what that says of it is recorded here. */
  readonly noteFailure: (accountId: string, failure: FailedTurn) => void;
  readonly onProblem: (line: string) => void;
  /**
   * The clock for closing times and for how long cut-off work ran. The conversations get the same
   * one.
   */
  readonly now: () => number;
}

/**
 * Picks the session orders out of all channels, so a new one in the family has to be answered
 * below before the class type-checks.
 */
type SessionOrder = Extract<WorkOrderChannel, `amx:session:${string}`>;
/** One answer for each order of the family. */
export type OrderAnswers<Channel extends WorkOrderChannel> = {
  readonly [One in Channel]: (...request: WorkOrderRequest<One>) => Promise<WorkOrderResponse<One>>;
};

/** The conversations of the crewmates whose tasks the home placed on this computer, and its orders about them. */
export class SessionHost {
  readonly #options: SessionHostOptions;
  /**
   * By task id, at most one each. A conversation is taken out before it is told to leave, so an
   * entry is one that can still be used.
   */
  readonly #held = new Map<string, HeldConversation>();
  /** An open and an end of one task's conversation never overlap. */
  readonly #turns = new QueuesOfOne<string>();
  /**
   * Aborted once, when the host closes, and never renewed: a closed host can't be used again.
   */
  readonly #closing = new AbortController();
  readonly #saves: UpdateSaves;

  constructor(options: SessionHostOptions) {
    this.#options = options;
    this.#saves = new UpdateSaves({
      file: options.folder.updateSave,
      // Given as functions, so that a save looks at the conversations held at that time and not at
      // those of the start.
      held: () => this.#held,
      flushed: (task) => options.tasks.get(task).line.flushed(),
    });
    // Ends of jobs that an earlier run could not get answered are told again. They are in the
    // state already, so they are not added a second time.
    for (const task of options.tasks.all()) for (const exit of task.state().exits) this.#tellExit(task, exit);
  }

  /**
   * These fields are set before the constructor's body runs, when the options are still missing.
   * That works because each function reads the options only when it is called.
   */
  readonly answers: OrderAnswers<SessionOrder> = {
    'amx:session:open': async ({ orderId, task: id, spec }) => {
      // The queue is entered from within the order, so the answer kept for its id is the one that
      // the open itself gave.
      const task = this.#options.tasks.get(id);
      return task.orders.once(orderId, () => this.#turns.run(id, () => this.#open(task, spec)));
    },
    'amx:session:prompt': async ({ orderId, task: id, text, images = [] }) => {
      const { orders } = this.#options.tasks.get(id);
      // A refused one takes no number, and leaves the running turn on the books.
      if (orders.isNew(orderId)) {
        // Waits while a save for an update holds prompts back. The host may have closed meanwhile,
        // hence the check after it, and only then is the conversation looked at.
        await this.#saves.free();
        this.#closing.signal.throwIfAborted();
        this.#mustBeFree(id);
      }
      // Worked out after the wait, so turns begun meanwhile count: with two on the books this is
      // 3. Nothing may be awaited between here and the booking, or two prompts could take one
      // number.
      const turn = orders.turns + 1;
      const begin = async () => {
        // Looks the conversation up again at the moment of use instead of keeping the one seen
        // before.
        this.#mustBeFree(id).prompt({ turn, orderId }, text, images);
        return { turn };
      };
      // An order that was cut off is answered with the turn it was booked under, and with the
      // number from above where none is given.
      return orders.once(orderId, begin, { turn, cut: (cut) => ({ turn: cut ?? turn }) });
    },
    'amx:session:steer': async ({ orderId, task: id, text, images = [] }) => {
      // With no conversation held, or no turn to take the words, the answer is false and not an
      // error.
      const hand = async () => ({
        delivered: (await this.#held.get(id)?.steer(orderId, text, images)) ?? false,
      });
      // A message whose handing over was cut off can't be said to have arrived, so it counts as
      // not delivered, with a mark that sets it apart from a plain no.
      const cut = () => ({ delivered: false, cut: true }) as const;
      return this.#options.tasks.get(id).orders.once(orderId, hand, { cut });
    },
    'amx:session:interrupt': async ({ orderId, task: id, reason }) =>
      this.#options.tasks.get(id).orders.once(orderId, async () => ({
        interrupted: (await this.#held.get(id)?.interrupt(reason)) ?? false,
      })),
    'amx:session:let-go': async ({ orderId, task: id }) => {
      // Ends the conversation but not the task: it is not marked as closed, so a later open can
      // resume it.
      const task = this.#options.tasks.get(id);
      return task.orders.once(orderId, () =>
        this.#turns.run(id, async () => {
          await this.#letGo(task);
          return { ok: true };
        }),
      );
    },
    'amx:session:close': async ({ orderId, task: id }) => {
      const task = this.#options.tasks.get(id);
      return task.orders.once(orderId, () => this.#turns.run(id, () => this.#close(task)));
    },
    'amx:session:copy': async ({ task: id, folder = 'sessions', from }) =>
      sentFiles(this.#options.tasks.get(id).folders[folder], from),
    'amx:session:clean': async ({ task: id, due, conversations: known }) => {
      const { tasks, jobs, client, folder } = this.#options;
      // A task that isn't known here has no folders object and no conversation to wait for. Its
      // path is worked out from its id, and the client's own records of the known conversations
      // are cleaned all the same.
      if (!tasks.has(id)) {
        const { sessions } = placedTaskFolders(folder.tasks, id, folder.worktreesDir);
        return {
          cleaned: await cleanConversation({ conversations: sessions, folders: [], known }, due, client),
        };
      }
      // Shares the queue with open and close, so no conversation of this task is opened while its
      // files are being rewritten.
      return this.#turns.run(id, async () => {
        // A running turn or job may still write, so nothing is touched yet and the home has to ask
        // again.
        if (this.#held.get(id)?.isWorking || jobs.runningJobs(id).length > 0) return { cleaned: 'waiting' };
        const task = tasks.get(id);
        // The home let go of it, and could not say so while it was out of reach.
        await this.#letGo(task);
        const { sessions: conversations, temp } = task.folders;
        // The overflow folder belongs to the whole work folder and not to this task alone.
        const folders = [conversations, temp, folder.overflow];
        const places = { conversations, folders, known, handedOver: handedOverIn(temp) };
        return { cleaned: await cleanConversation(places, due, client) };
      });
    },
    'amx:session:bring-file': async ({ task: id, folder, ...piece }) => {
      // Pieces for "work" land in the task's working copy, all others in its evidence folder.
      const { folders } = this.#options.tasks.get(id);
      await receiveFile(
        folder === 'work' ? this.#options.copies.dir(id) : folders.evidence,
        folders.temp,
        piece,
      );
      return { ok: true };
    },
    'amx:session:save-for-update': async () => this.#saves.save(),
    'amx:session:release-update': async () => this.#saves.release(),
    'amx:session:roster': async () => {
      const { folder, tasks } = this.#options;
      return rosterOf(folder, tasks, (id) => this.#held.get(id));
    },
  };

  /** A command of a crewmate's became a job: the home knows what the crewmate waits for. */
  jobsChanged(id: string): void {
    // Nothing is told without a held conversation. A close lets go of it before it kills the jobs,
    // so the kills send no such events.
    if (!this.#held.has(id)) return;
    const running = this.#options.jobs.runningJobs(id);
    const [first] = running;
    // Names only the first job beside the count. With none running the count is 0 and the job is
    // left out, which tells the home that the wait is over.
    this.#options.tasks.get(id).tell({
      type: 'background_work_changed',
      count: running.length,
      ...(first && { job: { id: first.jobId, command: first.command } }),
    });
  }

  /** A job that a crewmate started has ended. It is kept until the home has answered, and wakes the crewmate once. */
  jobExit({ ownerId, jobId, command, exitCode, durationMs, tail }: JobExit): void {
    // Jobs can have owners that are no placed tasks, and their ends are no business of the home's.
    if (!this.#options.tasks.has(ownerId)) return;
    this.jobsChanged(ownerId);
    this.#keepExit(this.#options.tasks.get(ownerId), { jobId, command, exitCode, durationMs, tail });
  }

  /** A job that an earlier run left behind. */
  jobLost(id: string, exit: PlacedJobExit): void {
    if (this.#options.tasks.has(id)) this.#keepExit(this.#options.tasks.get(id), exit);
  }

  /** Ends every conversation, and tells nothing of it. */
  async close(): Promise<void> {
    // The abort comes first, so that a prompt released from its wait, or an open that has no
    // session yet, fails instead of starting work in a host that is leaving. The quiet leave
    // writes no end for a running turn; the next run reports that as cut.
    this.#closing.abort(new Error('This computer stops its work.'));
    this.#saves.close();
    await Promise.all([...this.#held.values()].map((held) => held.leave({ isQuiet: true })));
    this.#held.clear();
  }

  async #open(task: PlacedTask, spec: PlacedSpec): Promise<WorkOrderResponse<'amx:session:open'>> {
    if (task.state().closedAt !== null) throw new Error(`The conversation of task ${task.id} opens no more.`);
    const held = this.#held.get(task.id);
    // A held conversation stays in three cases: the home only wants to reattach, a turn is
    // running, or it fits the spec and no new one is asked for. So even anew doesn't break into a
    // running turn.
    if (held && (spec.reattach || held.isWorking || (!spec.anew && held.runsOn(spec)))) {
      return { state: held.state() };
    }
    if (spec.reattach) return { needsOpen: true };
    // The old conversation has to be gone before the new one starts, since both would use the same
    // folders and working copy.
    await this.#letGo(task);
    try {
      return { state: (await this.#opened(task, spec)).state() };
    } catch (error) {
      // While the host closes, the failure says nothing about the spec, so it is thrown on.
      // Otherwise the home would be told that this conversation can't be opened here.
      this.#closing.signal.throwIfAborted();
      return { nothingOpened: errorWords(error) };
    }
  }

  /**
   * The steps build on each other: the shell needs the working copy's folder, the install needs
   * the shell, and the session needs them all. A failure in any step leaves nothing in the map.
   */
  async #opened(task: PlacedTask, spec: PlacedSpec): Promise<HeldConversation> {
    const { copies, bind, shellOf, install, commands, home, factories, now, noteFailure, onProblem } =
      this.#options;
    const { folders, id } = task;
    const { sessions, cards, cardBodies, evidence, temp } = folders;
    for (const folder of [sessions, cards, cardBodies, evidence, temp]) makeOwnerOnlyFolder(folder);
    // Comes before the working copy, so a computer with no account for the provider refuses
    // without preparing one.
    const binding = await bind(spec);
    const { cwd, acquired } = await copies.prepare(id, spec);
    const shell = await shellOf(id, cwd, spec);
    // Packages are installed only where the copy was newly acquired, and not for a spec that is
    // set apart.
    if (acquired && !spec.apart) await install(cwd, shell);
    const { takesFiles, keepsValidation, contributionNotes } = spec;
    // The method is bound to its object because the callbacks call it on its own. Optional
    // settings are passed only where they are set; the notes are compared with undefined, so an
    // empty text still goes through.
    const tools = bindTools(CREWMATE_TOOLS, {
      ...toolCallbacks({ task: id, ask: home.invoke.bind(home), onProblem }, { work: cwd, evidence }),
      ...{ taskId: id, workingCopy: () => cwd, picturesDir: cards, cardBodiesDir: cardBodies },
      ...(takesFiles && { takesFiles }),
      ...(keepsValidation && { keepsValidation }),
      ...(contributionNotes !== undefined && { contributionNotes }),
    });
    const here = {
      ...{ binding, cwd, shell, commands, tools, instructions: '' },
      ...{ sessionsDir: sessions, answersDir: join(temp, 'answers') },
    };
    const { conversation } = task.state();
    // A token means something only to the backend that gave it, so after a change of backend, or
    // with anew, the conversation starts afresh.
    const resumes = !spec.anew && conversation?.backend === spec.backend;
    // The last look before a session exists, as the host may have closed during any of the waits
    // above.
    this.#closing.signal.throwIfAborted();
    const session = await factories[spec.backend].open({
      ...crewmateSpecOf(id, spec, here),
      ...(resumes && { resumeToken: conversation.token }),
    });
    const { accountId } = binding;
    // Only a binding with an account id has something to record the failure against.
    session.subscribe((event) => {
      if (accountId !== undefined && event.type === 'turn_failed') noteFailure(accountId, event);
    });
    const held = new HeldConversation(task, session, now);
    this.#held.set(id, held);
    return held;
  }

  async #letGo(task: PlacedTask): Promise<void> {
    const held = this.#held.get(task.id);
    // Taken out before the wait, so that a message or prompt that comes while it leaves finds no
    // conversation instead of a dying one.
    this.#held.delete(task.id);
    const left = (await held?.leave()) ?? [];
    // Background work that ended with the client is kept as an end of a job with no exit code, so
    // the home hears of it like any other.
    for (const { task: job, since } of left) {
      this.#keepExit(task, {
        ...{ jobId: job.id, command: job.description, exitCode: null, tail: '', interrupted: 'client' },
        durationMs: Math.max(0, this.#options.now() - since),
      });
    }
  }

  async #close(task: PlacedTask): Promise<WorkOrderResponse<'amx:session:close'>> {
    // Already closed under another order id. The answer is a plain yes, without leftovers, because
    // nothing was ended this time.
    if (task.state().closedAt !== null) return { ok: true };
    const { jobs, endLeftovers, onProblem } = this.#options;
    await this.#letGo(task);
    jobs.killForOwner(task.id);
    // A failure here is reported but doesn't stop the close. The result is then undefined, and the
    // answer leaves the leftovers out instead of claiming that there were none.
    const leftovers = await endLeftovers(task.id).catch((error: unknown) => {
      onProblem(`could not stop what ${task.id} left running: ${errorWords(error)}`);
    });
    // Marked as closed only after the processes were dealt with, so a close that was cut off
    // earlier runs in full when it is ordered again. Ends still untold, also those just kept by
    // letting go, are dropped from the state.
    task.change({ closedAt: this.#options.now(), exits: [] });
    await rm(task.folders.temp, { recursive: true, force: true });
    return {
      ok: true,
      ...(leftovers && { leftovers: leftovers.map(({ pid, name, outcome }) => ({ pid, name, outcome })) }),
    };
  }

  /**
   * Checks and returns in one step without waiting, so the caller can use the conversation before
   * anything else changes it.
   */
  #mustBeFree(id: string): HeldConversation {
    const held = this.#held.get(id);
    if (!held) throw new Error(`Task ${id} has no open conversation on this computer.`);
    if (held.isWorking) throw new Error(`The crewmate of task ${id} is in a turn already.`);
    return held;
  }

  #keepExit(task: PlacedTask, exit: PlacedJobExit): void {
    // Stored before it is told: if the program stops in between, the next start finds it in the
    // state and tells it.
    task.change({ exits: [...task.state().exits, exit] });
    this.#tellExit(task, exit);
  }

  #tellExit(task: PlacedTask, exit: PlacedJobExit): void {
    const { home, onProblem } = this.#options;
    const asks = { task: task.id, ask: home.invoke.bind(home) };
    // The id is made from the job's, so each telling of the same end carries the same one. Nobody
    // waits for the answer, and both outcomes are handled here.
    askHome(asks, 'amx:work:job-exit', `job:${exit.jobId}`, { exit }, this.#closing.signal).then(
      () => task.change({ exits: task.state().exits.filter(({ jobId }) => jobId !== exit.jobId) }),
      (error: unknown) => {
        // The next run tells it again.
        if (!this.#closing.signal.aborted) onProblem(`the end of a job was not told: ${errorWords(error)}`);
      },
    );
  }
}
