import { errorWords } from '../../shared/common/errorWords.ts';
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
  readonly answer?: { readonly order: number } & (
    | { readonly value: () => unknown }
    /** The part could not be filed. */
    | { readonly refusal: string }
  );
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
  /** From then on the refusal is among the calls. */
  refuse(call: Pick<KeptCall, 'call' | 'digest'> & { readonly words: string }): void;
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
  | { readonly cut: 'stopped' | 'failed' }
  /** Its process ended or fell silent, for which the script is to blame only where that happens again and again. */
  | { readonly cut: 'crashed'; readonly why: string };

/** A script that calls more often goes round in circles. */
const CALLS_MAX = 10_000;

interface Asked {
  readonly id: number;
  readonly number: number;
  readonly call: TaskCall;
  /** The earlier calls that it names: a later one can take their labels over. */
  readonly named: ReadonlyMap<string, Asked>;
  /** One that failed could not be filed, which the script has yet to hear. */
  state: 'held' | 'filed' | 'failed' | 'refused';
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
  readonly #waiting = new Map<string, Pick<Asked, 'id'> & Partial<Pick<Asked, 'state'>>>();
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
      this.#finish({ cut: 'crashed', why: 'Its script went on without end and was stopped.' }),
    );
    child.onMessage((message) => void this.#hear(message));
    child.onExit(() =>
      this.#finish({ cut: 'crashed', why: 'The process of its script ended again and again.' }),
    );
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
      this.#failIfStuck();
    }
  }

  /** Nothing in its process goes on by itself, so a script that has no answer to come never ends. */
  #failIfStuck(): void {
    const isAnswered = this.#waiting.size === 0 && this.#asked.every(({ state }) => state !== 'held');
    if (this.#unheard === 0 && isAnswered) {
      this.#finish({ problem: 'Its script waits for something that never comes.' });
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
    this.#waitFor('ask', call, { id });
  }

  #takeTask(id: number, input: readonly unknown[]): void {
    const call = readTaskCall(input);
    if (typeof call === 'string') {
      this.#refuse(id, call);
      return;
    }
    const named = namesIn(call).flatMap((name) => {
      const earlier = this.#asked.findLast(({ call: { label } }) => label === name);
      return earlier ? [[name, earlier] as const] : [];
    });
    const asked: Asked = { id, number: this.#asked.length, call, named: new Map(named), state: 'held' };
    this.#asked.push(asked);
    const misfit = misnamed(asked, ['refused']);
    const kept = misfit === undefined ? this.#keptFor('task', asked.number, call.digest) : undefined;
    const problem = misfit ?? (kept ? undefined : this.#host.refusal(call));
    if (problem !== undefined) {
      asked.state = 'refused';
      this.#refuse(id, problem);
    } else if (kept) this.#isKept(asked, kept.call, isRefusal(kept) ? 'failed' : 'filed');
    else this.#fileHeld();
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

  #waitFor(op: KeptCall['op'], call: number, asked: Pick<Asked, 'id'>): void {
    const name = callName({ op, call });
    this.#claimed.add(name);
    this.#waiting.set(name, asked);
  }

  #isKept(asked: Asked, call: number, state: 'filed' | 'failed'): void {
    asked.state = state;
    asked.part = call;
    this.#waitFor('task', call, asked);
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
      if (this.#host.calls().filter((kept) => kept.op === 'task' && !isRefusal(kept)).length >= bound) {
        this.#host.reachedBound(bound);
        return;
      }
      await this.#file(asked);
    }
  }

  async #file(asked: Asked): Promise<void> {
    const { prompt, intelligence, label, digest, after, from } = asked.call;
    const nameOf = (name: string) => partName(asked.named.get(name)?.part ?? 0);
    const call = this.#freeNumber('task', asked.number);
    let problem = misnamed(asked, ['refused', 'failed']);
    try {
      if (problem === undefined) {
        await this.#host.file({
          ...{ prompt, intelligence, label, digest, call },
          after: after.map(nameOf),
          ...(from !== undefined && { from: nameOf(from) }),
        });
      }
    } catch (error) {
      problem = `the part could not be filed: ${errorWords(error)}`;
    }
    if (this.#isOver) return;
    // Another run could file it, and would go another way.
    if (problem !== undefined) this.#host.refuse({ call, digest, words: problem });
    this.#isKept(asked, call, problem === undefined ? 'filed' : 'failed');
    this.#answerNext();
  }

  /** Tells the script of the next answer, once it has said all that came of the one before. */
  #answerNext(): void {
    if (this.#unheard > 0 || this.#isOver || this.#waiting.size === 0) return;
    const [next] = this.#host
      .calls()
      .flatMap(({ op, call, answer }) => {
        const asked = this.#waiting.get(callName({ op, call }));
        return answer && asked ? [{ op, call, asked, answer }] : [];
      })
      .toSorted((one, other) => one.answer.order - other.answer.order);
    if (next === undefined) return;
    const { op, call, asked, answer } = next;
    this.#host.heard({ op, call });
    this.#waiting.delete(callName(next));
    if ('value' in answer) this.#answer(asked.id, answer.value());
    else {
      asked.state = 'refused';
      this.#refuse(asked.id, answer.refusal);
    }
  }

  #answer(id: number, value: unknown): void {
    this.#say({ type: 'answer', id, value: value ?? null });
  }

  #refuse(id: number, message: string): void {
    if (!this.#isOver) this.#say({ type: 'refuse', id, message });
  }
}

function namesIn({ after, from }: TaskCall): readonly string[] {
  return from === undefined ? after : [...after, from];
}

/** Why a call can't have what it names. */
function misnamed({ call, named }: Asked, without: readonly Asked['state'][]): string | undefined {
  for (const name of namesIn(call)) {
    const earlier = named.get(name);
    if (!earlier) return `task() names "${name}", which no earlier task() call of this program is labelled.`;
    if (without.includes(earlier.state)) return `task() names "${name}", whose own task() call was refused.`;
  }
  return undefined;
}

function isRefusal({ answer }: KeptCall): boolean {
  return answer !== undefined && 'refusal' in answer;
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
