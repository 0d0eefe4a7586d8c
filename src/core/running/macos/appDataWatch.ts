// Waits for the app on a Mac.

import { APP_DATA_SERVICE, type PrivacyLine, readPrivacyLogLine } from './privacyLog.ts';

export interface AppDataWatchOptions {
  /** Starts the reader of the privacy log, and answers what ends it. */
  readonly run: (heard: { readonly line: (line: string) => void; readonly end: () => void }) => () => void;
  /** How the log names this app. */
  readonly self: string;
  /** The task whose program has this number. */
  readonly findTask: (pid: number) => Promise<string | undefined>;
  readonly note: (taskId: string, text: string, facts: AppDataFacts) => void;
}

export interface AppDataFacts {
  readonly request: string;
  readonly pid: number;
  readonly program: string;
  readonly answer: 'allowed' | 'refused';
}

interface AppDataRequest {
  isWatched?: boolean;
  program?: { readonly identifier: string; readonly pid: number };
  task?: Promise<string | undefined>;
}

/** A request whose answer never comes is let go once so many newer ones were begun. */
const HELD_REQUESTS = 200;

/** Notes on a task when one of its programs asked for the data of another app, and what the system answered. */
export class AppDataWatch {
  readonly #options: AppDataWatchOptions;
  readonly #requests = new Map<string, AppDataRequest>();
  readonly #stop: () => void;

  constructor(options: AppDataWatchOptions) {
    this.#options = options;
    this.#stop = options.run({
      line: (line) => {
        const read = readPrivacyLogLine(line);
        if (read) this.#hear(read);
      },
      end: () => this.#requests.clear(),
    });
  }

  stop(): void {
    this.#stop();
    this.#requests.clear();
  }

  #hear(line: PrivacyLine): void {
    const { request: id } = line;
    const request = this.#requests.get(id) ?? {};
    this.#requests.set(id, request);
    const [oldest] = this.#requests.keys();
    if (this.#requests.size > HELD_REQUESTS && oldest !== undefined) this.#requests.delete(oldest);
    if (line.kind === 'context') request.isWatched = line.service === APP_DATA_SERVICE;
    else if (line.kind === 'result') {
      this.#requests.delete(id);
      void this.#note(id, request, line.answer);
    } else if (line.responsible.identifier === this.#options.self) {
      request.program = line.accessing;
      // By the time of the answer the program may have ended.
      request.task = this.#options.findTask(line.accessing.pid).catch(() => undefined);
    }
  }

  async #note(id: string, { isWatched, program, task }: AppDataRequest, answer: AppDataFacts['answer']) {
    const taskId = isWatched && program ? await task : undefined;
    if (!program || taskId === undefined) return;
    const { identifier, pid } = program;
    const text = `its program ${identifier} asked for the data of another app, and macOS ${answer} it`;
    this.#options.note(taskId, text, { request: id, pid, program: identifier, answer });
  }
}
