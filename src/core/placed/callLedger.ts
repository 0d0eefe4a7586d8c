import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { jsonIn } from '../../shared/common/jsonIn.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';

const begunSchema = z.object({ callId: z.string(), channel: z.string(), digest: z.string() });
export type BegunCall = Readonly<z.infer<typeof begunSchema>>;

const callLineSchema = z.object({
  callId: z.string(),
  channel: z.string(),
  /** The last event of the conversation that was told by then. */
  after: z.int().nonnegative(),
  answer: z.unknown().optional(),
  /** In place of an answer: the words of the refusal. */
  error: z.string().optional(),
});
export type CallLine = Readonly<z.infer<typeof callLineSchema>>;

/**
 * What the crewmate of one task on another computer asked of the home, and what it was answered. Files that are there and can't be
 * read throw: nobody may take that for "not asked yet", and do it a second time.
 */
export class CallLedger {
  readonly #folder: string;
  readonly #begun = new Map<string, BegunCall>();
  readonly #answers = new Map<string, CallLine>();
  /** The files whose last line the power cut off. */
  readonly #torn = new Set<string>();

  constructor(folder: string) {
    this.#folder = folder;
    for (const line of this.#linesOf(this.#begunPath, begunSchema)) this.#begun.set(line.callId, line);
    for (const line of this.#linesOf(this.#callsPath, callLineSchema)) this.#answers.set(line.callId, line);
  }

  begunOf(callId: string): BegunCall | undefined {
    return this.#begun.get(callId);
  }

  answerOf(callId: string): CallLine | undefined {
    return this.#answers.get(callId);
  }

  begin(call: BegunCall): void {
    this.#append(this.#begunPath, call);
    this.#begun.set(call.callId, call);
  }

  answer(line: CallLine): void {
    this.#append(this.#callsPath, line);
    this.#answers.set(line.callId, line);
  }

  get #begunPath(): string {
    return join(this.#folder, 'begun.jsonl');
  }

  get #callsPath(): string {
    return join(this.#folder, 'calls.jsonl');
  }

  #append(path: string, value: BegunCall | CallLine): void {
    makeOwnerOnlyFolder(this.#folder);
    const text = `${JSON.stringify(value)}\n`;
    appendFileSync(path, this.#torn.delete(path) ? `\n${text}` : text, { mode: 0o600, flush: true });
  }

  #linesOf<Line>(path: string, schema: z.ZodType<Line>): readonly Line[] {
    if (!existsSync(path)) return [];
    const text = readFileSync(path, 'utf8');
    if (text !== '' && !text.endsWith('\n')) this.#torn.add(path);
    return text.split('\n').flatMap((line) => schema.safeParse(jsonIn(line)).data ?? []);
  }
}
