import { digestOf } from '../common/digest.ts';
import { LoopTurns } from '../common/loopTurns.ts';
import type { HostChildProcess } from '../host.ts';
import { endSurely } from '../personal/runtimes/endSurely.ts';
import { PanelWatch, RUNTIME_SETTINGS, SYSTEM_CLOCK } from '../personal/runtimes/panelWatch.ts';
import {
  type ProgramChildMessage,
  type ProgramParentMessage,
  programChildMessageSchema,
} from './messages.ts';
import { partName, readTaskCall, type TaskCall } from './taskCalls.ts';

/** A call that is answered later, as it is recorded: a part that was filed, or a question that was asked. */
export interface KeptCall {
  readonly op: 'task' | 'ask';
  /** Its number among the calls of its kind. */
  readonly call: number;
  readonly digest: string;
  /** Once there is one: in which order the script hears of it, and what; null for a part that was dropped. */
  readonly answer?: { readonly order: number; readonly value: unknown };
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
  calls(): readonly KeptCall[];
  /** The most parts that it may file. */
  bound(): number;
  /** For now nothing new may be begun. */
  isHeld(): boolean;
  /** Why a call may not be filed at all, such as a level that nobody agreed to. */
  refusal(call: TaskCall): string | undefined;
  /** Settles once the part is among the calls. */
  file(part: NewPart): Promise<void>;
  /** The next part is held until somebody raises the bound. */
  reachedBound(bound: number): void;
  /** From then on the question is among the calls. */
  ask(question: Pick<KeptCall, 'call' | 'digest'> & { readonly words: string }): void;
  /** The script is told this answer now. */
  heard(call: Pick<KeptCall, 'op' | 'call'>): void;
  /** How many lines the program has written, whatever became of them since. */
  lines(): number;
  write(line: string): void;
}

/** What came of a run. One that was cut says nothing of its script, and another goes on from what is recorded. */
export type ProgramEnd =
  | { readonly value: unknown }
  | { readonly problem: string }
  | { readonly cut: 'stopped' | 'crashed' | 'failed' };

/** A script that calls more often goes round in circles. */
const CALLS_MAX = 10_000;

interface Asked {
  readonly id: number;
  readonly number: number;
  readonly call: TaskCall;
  state: 'held' | 'filed' | 'refused';
  /** The number under which its part is kept. */
  part?: number;
}

/**
 * One run of a program's script, from its first line. What an earlier run did is found again call by call: its parts answer,
 * and its lines stay as they are. Answers go out one at a time, in the order in which they came, so that a script that waits
 * for several goes the same way each time.
 */
export class ProgramRun {
  readonly ended: Promise<ProgramEnd>;
  readonly #end: (end: ProgramEnd) => void;
  readonly #host: ProgramHost;
  readonly #child: HostChildProcess;
  readonly #watch: PanelWatch;
  readonly #turns = new LoopTurns();
  readonly #asked: Asked[] = [];
  /** The kept calls that this run has made too, by their names. */
  readonly #claimed = new Set<string>();
  /** Which message of the script's each of those answers that it still waits for. */
  readonly #waiting = new Map<string, number>();
  #filing: Promise<void> = Promise.resolve();
  #questions = 0;
  #calls = 0;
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
    child.onMessage((message) => void this.#hear(message));
    child.onExit(() => this.#finish({ cut: 'crashed' }));
    const { script, args } = host;
    this.#say({ type: 'run', script, args, beatMs: RUNTIME_SETTINGS.beatMs });
  }

  /** An answer has come, or what held the next part may have ended. */
  look(): void {
    this.#tried(() => {
      this.#fileHeld();
      this.#answerNext();
    });
  }

  /** Ends the process. Settles once nothing is being filed any more. */
  async stop(): Promise<void> {
    this.#finish({ cut: 'stopped' });
    await this.#filing;
  }

  #finish(end: ProgramEnd): void {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#watch.end();
    endSurely(this.#child, { clock: SYSTEM_CLOCK, killWaitMs: RUNTIME_SETTINGS.killWaitMs, killPid });
    this.#end(end);
  }

  /** What the record can't take now is found undone by the next run. */
  #tried(work: () => void): void {
    if (this.#isOver) return;
    try {
      work();
    } catch (error) {
      this.#fail(error);
    }
  }

  #fail(error: unknown): void {
    console.error('[programs] The run of a script had to be cut:', error);
    this.#finish({ cut: 'failed' });
  }

  #say(message: ProgramParentMessage): void {
    this.#unheard += 1;
    this.#child.postMessage(message);
  }

  async #hear(told: unknown): Promise<void> {
    const message = programChildMessageSchema.safeParse(told).data;
    if (message?.type === 'beat') this.#watch.beat();
    if (!message || message.type === 'beat') return;
    // A script can say thousands of things at once, and the app has other work in between.
    await this.#turns.next();
    this.#tried(() => this.#handle(message));
  }

  #handle(message: ProgramChildMessage): void {
    if (message.type === 'done') this.#finish({ value: message.value });
    else if (message.type === 'failed') this.#finish({ problem: message.message });
    else if (message.type === 'call') this.#take(message);
    else {
      this.#watch.loaded();
      this.#unheard -= 1;
      this.#answerNext();
    }
  }

  #take({ id, op, input }: Extract<ProgramChildMessage, { readonly type: 'call' }>): void {
    this.#calls += 1;
    if (this.#calls > CALLS_MAX) {
      this.#finish({ problem: `Its script made more than ${CALLS_MAX} calls and was stopped.` });
    } else if (op === 'task') this.#takeTask(id, input);
    else if (op === 'ask') this.#takeQuestion(id, input);
    else {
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

  #takeQuestion(id: number, [words]: readonly unknown[]): void {
    if (typeof words !== 'string' || words.trim() === '') {
      this.#refuse(id, 'ask() takes a question in words.');
      return;
    }
    const digest = digestOf(['ask', words]);
    const number = this.#questions;
    this.#questions += 1;
    const kept = this.#keptFor('ask', number, digest);
    const call = kept?.call ?? this.#freeNumber('ask', number);
    if (!kept) this.#host.ask({ call, digest, words });
    this.#waitFor('ask', call, id);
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
    const kept = problem === undefined ? this.#keptFor('task', asked.number, call.digest) : undefined;
    if (problem !== undefined) this.#refuseTask(asked, problem);
    else if (kept) this.#isFiled(asked, kept.call);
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

  /** What an earlier run did for this call; where that run went another way, the first that says the same. */
  #keptFor(op: KeptCall['op'], number: number, digest: string): KeptCall | undefined {
    const same = this.#host
      .calls()
      .filter((kept) => kept.op === op && kept.digest === digest && !this.#claimed.has(callName(kept)));
    return (
      same.find(({ call }) => call === number) ?? same.toSorted((one, other) => one.call - other.call)[0]
    );
  }

  /** Where an earlier run went another way, its calls keep their numbers. */
  #freeNumber(op: KeptCall['op'], number: number): number {
    const taken = new Set(this.#host.calls().flatMap((kept) => (kept.op === op ? kept.call : [])));
    let free = number;
    while (taken.has(free)) free += 1;
    return free;
  }

  #waitFor(op: KeptCall['op'], call: number, id: number): void {
    const name = callName({ op, call });
    this.#claimed.add(name);
    this.#waiting.set(name, id);
  }

  #isFiled(asked: Asked, part: number): void {
    asked.state = 'filed';
    asked.part = part;
    this.#waitFor('task', part, asked.id);
  }

  /** Files what is held, one after the other, as far as the bound allows. */
  #fileHeld(): void {
    this.#filing = this.#filing.then(() => this.#fileAll()).catch((error: unknown) => this.#fail(error));
  }

  async #fileAll(): Promise<void> {
    for (const asked of this.#asked) {
      if (this.#isOver) return;
      if (asked.state !== 'held') continue;
      if (this.#host.isHeld()) return;
      const bound = this.#host.bound();
      if (this.#host.calls().filter(({ op }) => op === 'task').length >= bound) {
        this.#host.reachedBound(bound);
        return;
      }
      await this.#file(asked);
    }
  }

  async #file(asked: Asked): Promise<void> {
    const { prompt, intelligence, label, digest, after, from } = asked.call;
    const nameOf = (name: string) => partName(this.#named(name)?.part ?? 0);
    // A call that it names may have been refused meanwhile.
    const problem = this.#unknownName(asked.call);
    if (problem !== undefined) {
      this.#refuseTask(asked, problem);
      return;
    }
    const call = this.#freeNumber('task', asked.number);
    try {
      await this.#host.file({
        ...{ prompt, intelligence, label, digest, call },
        after: after.map(nameOf),
        ...(from !== undefined && { from: nameOf(from) }),
      });
    } catch (error) {
      const words = error instanceof Error ? error.message : String(error);
      this.#refuseTask(asked, `the part could not be filed: ${words}`);
      return;
    }
    this.#isFiled(asked, call);
    this.#answerNext();
  }

  /** Tells the script of the next answer, once it has said all that came of the one before. */
  #answerNext(): void {
    if (this.#unheard > 0 || this.#isOver || this.#waiting.size === 0) return;
    const [next] = this.#host
      .calls()
      .flatMap(({ op, call, answer }) => {
        const id = this.#waiting.get(callName({ op, call }));
        return answer && id !== undefined ? [{ op, call, id, ...answer }] : [];
      })
      .toSorted((one, other) => one.order - other.order);
    if (next === undefined) return;
    const { op, call, id, value } = next;
    this.#host.heard({ op, call });
    this.#waiting.delete(callName(next));
    this.#answer(id, value);
  }

  #answer(id: number, value: unknown): void {
    this.#say({ type: 'answer', id, value: value ?? null });
  }

  #refuseTask(asked: Asked, message: string): void {
    asked.state = 'refused';
    this.#refuse(asked.id, message);
  }

  #refuse(id: number, message: string): void {
    if (!this.#isOver) this.#say({ type: 'refuse', id, message });
  }
}

/** How records name a call, such as "task 3". */
export function callName({ op, call }: Pick<KeptCall, 'op' | 'call'>): string {
  return `${op} ${call}`;
}

function killPid(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended.
  }
}
