import { appendFileSync, readFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { z } from 'zod';
import { errorCode } from '../common/errorCode.ts';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { SoonOnce } from '../common/soonOnce.ts';

const lineSchema = z.union([
  z.object({ begun: z.string(), turn: z.int().optional() }),
  z.object({ answered: z.string(), answer: z.unknown() }),
  z.object({ refused: z.string() }),
  z.object({ ended: z.int() }),
]);
type Line = z.infer<typeof lineSchema>;

/** How many answers are kept for orders that are asked again: the home does that at its next contact. */
const KEPT_ANSWERS = 100;
const MOST_LINES = 1_000;

export interface BegunTurn {
  readonly turn: number;
  readonly orderId: string;
}

/**
 * What a task was ordered to do. An order is written down before anybody acts on it, so that one that comes again, also after a
 * restart, is never carried out twice.
 */
export class OrderBook {
  readonly #path: string;
  readonly #answers = new Map<string, unknown>();
  /** Begun by an earlier run, which gave no answer. */
  readonly #cut = new Map<string, number | undefined>();
  readonly #underWay = new Map<string, Promise<unknown>>();
  #running: BegunTurn | undefined;
  #turns = 0;
  #lines = 0;
  /** What a killed process left at the end of the file. */
  #torn = '';
  readonly #toDisk = new SoonOnce(() => void this.#save());

  constructor(path: string) {
    this.#path = path;
    const lines = textOf(path).split('\n');
    if (lines.pop() !== '') this.#torn = '\n';
    for (const line of lines) this.#take(line);
    if (lines.length > MOST_LINES) this.#shorten();
  }

  /** How many turns the task has had. */
  get turns(): number {
    return this.#turns;
  }

  /** The turn that began last, unless its end was written down. */
  get running(): BegunTurn | undefined {
    return this.#running;
  }

  /** Whether the order was never begun. */
  isNew(orderId: string): boolean {
    return !this.#answers.has(orderId) && !this.#underWay.has(orderId) && !this.#cut.has(orderId);
  }

  /**
   * Answers what the order was answered the first time, or carries it out. A refused one has done nothing, and may come again. `cut` answers
   * for one that an earlier run began, and of which nobody knows how far it got; without that, it is carried out again.
   */
  async once<Answer>(
    orderId: string,
    work: () => Promise<Answer>,
    { turn, cut }: { readonly turn?: number; readonly cut?: (turn: number | undefined) => Answer } = {},
  ): Promise<Answer> {
    // Each id names one order, whose answers are all of one kind.
    if (this.#answers.has(orderId)) return this.#answers.get(orderId) as Answer;
    const underWay = this.#underWay.get(orderId) as Promise<Answer> | undefined;
    if (underWay) return underWay;
    if (cut && this.#cut.has(orderId)) {
      const answer = cut(this.#cut.get(orderId));
      this.#write({ answered: orderId, answer });
      return answer;
    }
    const asked = this.#carryOut(orderId, work, turn);
    this.#underWay.set(orderId, asked);
    try {
      return await asked;
    } finally {
      this.#underWay.delete(orderId);
    }
  }

  /** A turn's end is told by now. */
  ended(turn: number): void {
    this.#write({ ended: turn });
  }

  async #carryOut<Answer>(orderId: string, work: () => Promise<Answer>, turn?: number): Promise<Answer> {
    this.#write({ begun: orderId, ...(turn !== undefined && { turn }) });
    try {
      const answer = await work();
      this.#write({ answered: orderId, answer });
      return answer;
    } catch (error) {
      this.#write({ refused: orderId });
      throw error;
    }
  }

  #write(line: Line): void {
    if (this.#lines === 0) makeOwnerOnlyFolder(dirname(this.#path));
    const text = `${this.#torn}${JSON.stringify(line)}\n`;
    // A kill loses nothing from here on. The disk has it long before a model could act on it, and nobody waits for that.
    appendFileSync(this.#path, text, { mode: 0o600 });
    this.#toDisk.ask();
    this.#torn = '';
    this.#apply(line);
  }

  async #save(): Promise<void> {
    // The folder can be gone by now, with its task.
    const file = await open(this.#path, 'r+').catch(() => undefined);
    await file?.datasync();
    await file?.close();
  }

  #take(text: string): void {
    try {
      this.#apply(lineSchema.parse(JSON.parse(text)));
    } catch {
      // Only a line that was torn when its run ended: nobody had acted on it yet.
    }
  }

  #apply(line: Line): void {
    this.#lines += 1;
    if ('begun' in line) {
      this.#cut.set(line.begun, line.turn);
      if (line.turn === undefined) return;
      this.#turns = Math.max(this.#turns, line.turn);
      this.#running = { turn: line.turn, orderId: line.begun };
    } else if ('answered' in line) {
      this.#cut.delete(line.answered);
      this.#answers.set(line.answered, line.answer);
      if (this.#answers.size > KEPT_ANSWERS) this.#answers.delete(this.#answers.keys().next().value ?? '');
    } else if ('refused' in line) {
      this.#cut.delete(line.refused);
      if (this.#running?.orderId === line.refused) this.#running = undefined;
    } else if (this.#running?.turn === line.ended) {
      this.#running = undefined;
    }
  }

  #shorten(): void {
    const running = this.#running;
    const lines: readonly Line[] = [
      { begun: running?.orderId ?? '', turn: this.#turns },
      ...[...this.#answers].map(([answered, answer]) => ({ answered, answer })),
      ...(running ? [] : [{ ended: this.#turns }]),
    ];
    writeOwnerOnlyFile(this.#path, lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
    this.#torn = '';
  }
}

function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  }
}
