// Waits for the crew to run programs.

import type { HostChildProcess } from '../../host.ts';
import { endSurely } from '../../personal/runtimes/endSurely.ts';
import { PanelWatch, RUNTIME_SETTINGS, SYSTEM_CLOCK } from '../../personal/runtimes/panelWatch.ts';
import {
  type ProgramChildMessage,
  type ProgramParentMessage,
  programChildMessageSchema,
} from './messages.ts';
import { partName, readTaskCall, type TaskCall } from './taskCalls.ts';

/** A part that was filed, by this run or by an earlier one. */
export interface ProgramPart {
  readonly taskId: string;
  /** The number and the digest of its call. */
  readonly call: number;
  readonly digest: string;
  /** Once its task is closed: in which order, and its result; null for a part that was dropped. */
  readonly closed?: { readonly order: number; readonly result: unknown };
}

export interface NewPart extends Pick<TaskCall, 'prompt' | 'intelligence' | 'label'> {
  readonly call: number;
  readonly digest: string;
  /** Other parts by their names. */
  readonly from?: string;
  readonly after: readonly string[];
}

/** What a program reaches of the crew. */
export interface ProgramHost {
  readonly script: string;
  readonly args: unknown;
  /** Those of earlier runs too. */
  parts(): readonly ProgramPart[];
  /** The most parts that it may file. */
  bound(): number;
  /** Why a call may not be filed at all, such as a level that nobody agreed to. */
  refusal(call: TaskCall): string | undefined;
  file(part: NewPart): Promise<ProgramPart>;
  /** The next part is held until somebody raises the bound. */
  reachedBound(bound: number): void;
  ask(input: readonly unknown[]): Promise<unknown>;
  /** How many lines the program has written, whatever became of them since. */
  lines(): number;
  write(line: string): void;
}

/** Thrown for the script to read as it is. */
export class CallRefusal extends Error {
  override readonly name = 'CallRefusal';
}

interface Asked {
  readonly id: number;
  readonly number: number;
  readonly call: TaskCall;
  state: 'held' | 'filed' | 'refused';
  part?: ProgramPart;
}

export type ProgramEnd = { readonly value: unknown } | { readonly problem: string };

/**
 * One run of a program's script, from its first line. What an earlier run did is found again call by call: its parts answer,
 * and its lines stay as they are. Answers go out one at a time, in the order in which the parts closed, so that a script that
 * waits for several goes the same way each time.
 */
export class ProgramRun {
  readonly ended: Promise<ProgramEnd>;
  readonly #end: (end: ProgramEnd) => void;
  readonly #host: ProgramHost;
  readonly #child: HostChildProcess;
  readonly #watch: PanelWatch;
  readonly #asked: Asked[] = [];
  readonly #answered = new Set<number>();
  #filing: Promise<void> = Promise.resolve();
  #linesSaid = 0;
  /** How much of what the script was told it has not said yet what came of. */
  #unheard = 0;
  #isOver = false;

  constructor(host: ProgramHost, child: HostChildProcess) {
    const { promise, resolve } = Promise.withResolvers<ProgramEnd>();
    this.ended = promise;
    this.#end = resolve;
    this.#host = host;
    this.#child = child;
    this.#watch = new PanelWatch(RUNTIME_SETTINGS, SYSTEM_CLOCK, () =>
      this.#finish({ problem: 'Its script went on without end and was stopped.' }),
    );
    child.onMessage((message) => this.#hear(message));
    child.onExit(() => this.#finish({ problem: 'The process of its script ended.' }));
    const { script, args } = host;
    this.#say({ type: 'run', script, args, beatMs: RUNTIME_SETTINGS.beatMs });
  }

  /** A part has closed, or the bound was raised. */
  look(): void {
    this.#fileHeld();
    this.#answerNext();
  }

  /** Ends the process and tells nobody: the next run goes on from what is recorded. */
  dispose(): void {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#watch.end();
    endSurely(this.#child, { clock: SYSTEM_CLOCK, killWaitMs: RUNTIME_SETTINGS.killWaitMs, killPid });
  }

  #finish(end: ProgramEnd): void {
    if (this.#isOver) return;
    this.dispose();
    this.#end(end);
  }

  #say(message: ProgramParentMessage): void {
    this.#unheard += 1;
    this.#child.postMessage(message);
  }

  #hear(told: unknown): void {
    const message = programChildMessageSchema.safeParse(told).data;
    if (this.#isOver || !message) return;
    if (message.type === 'beat') this.#watch.beat();
    else if (message.type === 'done') this.#finish({ value: message.value });
    else if (message.type === 'failed') this.#finish({ problem: message.message });
    else if (message.type === 'call') this.#take(message);
    else {
      this.#watch.loaded();
      this.#unheard -= 1;
      this.#answerNext();
    }
  }

  #take({ id, op, input }: Extract<ProgramChildMessage, { readonly type: 'call' }>): void {
    if (op === 'task') this.#takeTask(id, input);
    else if (op === 'ask') {
      void this.#host.ask(input).then(
        (value) => this.#answer(id, value),
        (error: unknown) => this.#refuse(id, wordsOf(error)),
      );
    } else {
      const [words] = input;
      this.#writeOnce(op === 'phase' ? `Phase: ${String(words)}` : String(words));
      this.#answer(id, null);
    }
  }

  /** An earlier run has written the first lines already. */
  #writeOnce(line: string): void {
    this.#linesSaid += 1;
    if (this.#linesSaid > this.#host.lines()) this.#host.write(line);
  }

  #takeTask(id: number, input: readonly unknown[]): void {
    const call = readTaskCall(input);
    if (typeof call === 'string') {
      this.#refuse(id, call);
      return;
    }
    const asked: Asked = { id, number: this.#asked.length, call, state: 'held' };
    const problem = this.#unknownName(call) ?? this.#host.refusal(call);
    this.#asked.push(asked);
    const part = problem === undefined ? this.#filedBefore(asked) : undefined;
    if (problem !== undefined) this.#refuseTask(asked, problem);
    else if (part) Object.assign(asked, { part, state: 'filed' });
    else this.#fileHeld();
  }

  #unknownName({ after, from }: TaskCall): string | undefined {
    for (const name of [...after, ...(from === undefined ? [] : [from])]) {
      const named = this.#named(name);
      if (!named) return `task() names "${name}", which no earlier task() call of this program is labelled.`;
      if (named.state === 'refused') return `task() names "${name}", whose own task() call was refused.`;
    }
    return undefined;
  }

  #named(name: string): Asked | undefined {
    return this.#asked.findLast(({ call }) => call.label === name);
  }

  /** The part of an earlier run for this call; where that run went another way, the first that says the same. */
  #filedBefore({ number, call: { digest } }: Asked): ProgramPart | undefined {
    const claimed = new Set(this.#asked.map(({ part }) => part?.taskId));
    const same = this.#host.parts().filter((part) => part.digest === digest && !claimed.has(part.taskId));
    return (
      same.find((part) => part.call === number) ?? same.toSorted((one, other) => one.call - other.call)[0]
    );
  }

  /** Files what is held, one after the other, as far as the bound allows. */
  #fileHeld(): void {
    this.#filing = this.#filing.then(async () => {
      for (const asked of this.#asked) {
        if (this.#isOver) return;
        if (asked.state !== 'held') continue;
        const bound = this.#host.bound();
        if (this.#host.parts().length >= bound) {
          this.#host.reachedBound(bound);
          return;
        }
        await this.#file(asked);
      }
    });
  }

  async #file(asked: Asked): Promise<void> {
    const { prompt, intelligence, label, digest, after, from } = asked.call;
    const nameOf = (name: string) => partName(this.#named(name)?.part?.call ?? 0);
    // A call that it names may have been refused meanwhile.
    const problem = this.#unknownName(asked.call);
    if (problem !== undefined) {
      this.#refuseTask(asked, problem);
      return;
    }
    try {
      asked.part = await this.#host.file({
        ...{ prompt, intelligence, label, digest },
        call: this.#freeNumber(asked.number),
        after: after.map(nameOf),
        ...(from !== undefined && { from: nameOf(from) }),
      });
      asked.state = 'filed';
      this.#answerNext();
    } catch (error) {
      const words = wordsOf(error);
      this.#refuseTask(asked, error instanceof CallRefusal ? words : `the part could not be filed: ${words}`);
    }
  }

  /** Where an earlier run went another way, its parts keep their numbers. */
  #freeNumber(number: number): number {
    const taken = new Set(this.#host.parts().map(({ call }) => call));
    let free = number;
    while (taken.has(free)) free += 1;
    return free;
  }

  /** Tells the script of the next part that closed, once it has said all that came of the one before. */
  #answerNext(): void {
    if (this.#unheard > 0 || this.#isOver) return;
    const closed = new Map(this.#host.parts().map((part) => [part.taskId, part.closed]));
    const next = this.#asked
      .flatMap((asked) => {
        const end = asked.part && !this.#answered.has(asked.id) && closed.get(asked.part.taskId);
        return end ? [{ id: asked.id, ...end }] : [];
      })
      .toSorted((one, other) => one.order - other.order)[0];
    if (next) this.#answer(next.id, next.result);
  }

  #answer(id: number, value: unknown): void {
    this.#answered.add(id);
    if (!this.#isOver) this.#say({ type: 'answer', id, value: value ?? null });
  }

  #refuseTask(asked: Asked, message: string): void {
    asked.state = 'refused';
    this.#refuse(asked.id, message);
  }

  #refuse(id: number, message: string): void {
    this.#answered.add(id);
    if (!this.#isOver) this.#say({ type: 'refuse', id, message });
  }
}

function killPid(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended.
  }
}

function wordsOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
