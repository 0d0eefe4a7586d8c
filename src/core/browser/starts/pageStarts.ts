import { type ChildProcess, spawn } from 'node:child_process';
import { appendFileSync, closeSync, existsSync, openSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { errorCode } from '../../common/errorCode.ts';
import { makeOwnerOnlyFolder } from '../../common/ownerOnlyFile.ts';
import { pathSegment } from '../../common/pathSegment.ts';
import { RecordFile } from '../../common/recordFile.ts';
import type { AgentProgram, AgentPrograms } from '../../processes/agentPrograms.ts';
import { hostEnv, type TaskShell, withTaskShell } from '../../processes/hostEnv.ts';
import { answersAt, type LocalPort, localPortOf } from './localPort.ts';

const PAGE_START_FILE_NAME = 'page-start.json';
const PAGE_START_LOG = 'page-start.log';
const PROBE_EVERY_MS = 100;

const pageStartSchema = z.object({
  /** The address of the page that the program serves. */
  url: z.string(),
  /** A shell's command line. */
  command: z.string(),
  /** Where it runs. */
  folder: z.string(),
  /** How long it may take to answer. */
  waitMs: z.number(),
});
/** How a task's page is served, as its crewmate said. */
export type PageStart = z.infer<typeof pageStartSchema>;

export type PageStartOutcome =
  | { readonly kind: 'answered'; readonly log: string }
  /** `exit` is null where the program couldn't be started at all. */
  | { readonly kind: 'failed'; readonly exit: number | null; readonly log: string }
  | { readonly kind: 'failed'; readonly ranOut: true; readonly log: string };
export type FailedPageStart = Extract<PageStartOutcome, { kind: 'failed' }>;

export interface PageStartsOptions {
  /** Holds the tasks' own folders. */
  readonly folder: string;
  readonly programs: Pick<AgentPrograms, 'begin'>;
  /** What the task's own commands find around them. */
  readonly shellOf: (taskId: string) => TaskShell | undefined;
  /** A run began to wait for its page, or waits no longer. */
  readonly onStarting: (taskId: string) => void;
  readonly answers?: (port: LocalPort) => Promise<boolean>;
}

interface Running {
  readonly child: ChildProcess;
  readonly program: AgentProgram;
  readonly ended: Promise<number | null>;
}

/**
 * Keeps how each task's page is served, and serves it when nothing answers there. The programs end with their task's
 * browser, but never within a turn of its crewmate, who may open the page again.
 */
export class PageStarts {
  readonly #options: PageStartsOptions;
  readonly #running = new Map<string, Running>();
  /** Runs that wait for their page to answer. */
  readonly #starting = new Map<string, AbortController>();
  readonly #inTurn = new Set<string>();
  /** Their browser stopped while their crewmate's turn went on. */
  readonly #ownerless = new Set<string>();

  constructor(options: PageStartsOptions) {
    this.#options = options;
  }

  /** Takes the place of what was kept for the task before. */
  keep(taskId: string, start: PageStart): void {
    this.#forgetFile(taskId);
    this.#file(taskId).write(start);
  }

  /** The task's start, where it serves that very origin. */
  kept(taskId: string, url: string): PageStart | undefined {
    const start = this.#file(taskId).read();
    return start && URL.parse(start.url)?.origin === URL.parse(url)?.origin ? start : undefined;
  }

  /** The task closed. */
  async forget(taskId: string): Promise<void> {
    this.#inTurn.delete(taskId);
    this.#forgetFile(taskId);
    await this.stop(taskId);
  }

  starting(taskId: string): boolean {
    return this.#starting.has(taskId);
  }

  /** Starts the program anew, and answers once its page does, or never will. */
  async run(taskId: string, start: PageStart): Promise<PageStartOutcome> {
    const port = localPortOf(start.url);
    if (!port) throw new Error(`${start.url} is not served by this computer.`);
    await this.stop(taskId);
    const log = join(this.#folderOf(taskId), PAGE_START_LOG);
    const calledOff = new AbortController();
    this.#starting.set(taskId, calledOff);
    this.#options.onStarting(taskId);
    try {
      const program = await this.#options.programs.begin(taskId);
      calledOff.signal.throwIfAborted();
      const running = this.#launch(taskId, start, program, log);
      if (!running) return { kind: 'failed', exit: null, log };
      return await this.#outcome(taskId, running, { port, waitMs: start.waitMs, log });
    } catch (error) {
      if (calledOff.signal.aborted) return { kind: 'failed', exit: null, log };
      throw error;
    } finally {
      if (this.#starting.get(taskId) === calledOff) {
        this.#starting.delete(taskId);
        this.#options.onStarting(taskId);
      }
    }
  }

  /** Ends the task's program with all that it started. */
  async stop(taskId: string): Promise<void> {
    this.#starting.get(taskId)?.abort();
    this.#ownerless.delete(taskId);
    const running = this.#running.get(taskId);
    if (!running) return;
    this.#running.delete(taskId);
    await running.program.endAll(running.child);
  }

  /** The task's browser stopped. */
  async stopWithBrowser(taskId: string): Promise<void> {
    if (this.#inTurn.has(taskId)) this.#ownerless.add(taskId);
    else await this.stop(taskId);
  }

  /** The task's browser is open again, so its program has somebody to serve. */
  opened(taskId: string): void {
    this.#ownerless.delete(taskId);
  }

  /** A turn of the task's crewmate began or ended. */
  async turn(taskId: string, isRunning: boolean): Promise<void> {
    if (isRunning) {
      this.#inTurn.add(taskId);
      return;
    }
    this.#inTurn.delete(taskId);
    if (this.#ownerless.has(taskId)) await this.stop(taskId);
  }

  /** The app quits. */
  async close(): Promise<void> {
    await Promise.all([...this.#running.keys(), ...this.#starting.keys()].map((taskId) => this.stop(taskId)));
  }

  /** Answers nothing, and writes why, where there is no such folder or no shell. */
  #launch(taskId: string, start: PageStart, program: AgentProgram, log: string): Running | undefined {
    const { command, folder } = start;
    // A link in the log's place would lead its words elsewhere.
    makeOwnerOnlyFolder(this.#folderOf(taskId));
    rmSync(log, { force: true });
    const output = openSync(log, 'wx', 0o600);
    try {
      // A folder that is gone reads like a missing shell.
      statSync(folder);
      const child = spawn('bash', ['-c', command], {
        cwd: folder,
        env: { ...withTaskShell(hostEnv(), this.#options.shellOf(taskId)), ...program.env },
        detached: process.platform !== 'win32',
        // Many development servers end as soon as their input does.
        stdio: ['pipe', output, output],
        windowsHide: true,
      });
      const ended = new Promise<number | null>((resolve) => {
        child.once('exit', (code) => resolve(code ?? 1));
        child.once('error', (error) => {
          appendFileSync(log, `${errorWords(error)}\n`);
          resolve(null);
        });
      });
      program.started(child);
      const running = { child, program, ended };
      this.#running.set(taskId, running);
      return running;
    } catch (error) {
      appendFileSync(log, `${errorCode(error) ?? ''} ${errorWords(error)}\n`.trimStart());
      return undefined;
    } finally {
      closeSync(output);
    }
  }

  async #outcome(
    taskId: string,
    running: Running,
    { port, waitMs, log }: { readonly port: LocalPort; readonly waitMs: number; readonly log: string },
  ): Promise<PageStartOutcome> {
    const { answers = answersAt } = this.#options;
    const until = performance.now() + waitMs;
    let isOver = false;
    const answered = async (): Promise<PageStartOutcome> => {
      while (!isOver) {
        if (await answers(port)) return { kind: 'answered', log };
        if (performance.now() >= until) break;
        await sleep(PROBE_EVERY_MS);
      }
      return { kind: 'failed', ranOut: true, log };
    };
    const exited = async (): Promise<PageStartOutcome> => ({
      kind: 'failed',
      exit: await running.ended,
      log,
    });
    const outcome = await Promise.race([answered(), exited()]);
    isOver = true;
    // What it left running could still come to serve the page, and nobody would end it.
    if (outcome.kind === 'failed') await this.#letGo(taskId, running);
    return outcome;
  }

  async #letGo(taskId: string, running: Running): Promise<void> {
    if (this.#running.get(taskId) === running) this.#running.delete(taskId);
    await running.program.endAll(running.child);
  }

  #file(taskId: string): RecordFile<PageStart | undefined> {
    const path = join(this.#folderOf(taskId), PAGE_START_FILE_NAME);
    return new RecordFile(path, pageStartSchema.optional(), undefined);
  }

  /** One that can't be read would else never be written again. */
  #forgetFile(taskId: string): void {
    const path = join(this.#folderOf(taskId), PAGE_START_FILE_NAME);
    if (existsSync(path)) rmSync(path, { force: true });
  }

  #folderOf(taskId: string): string {
    return join(this.#options.folder, pathSegment(taskId));
  }
}
