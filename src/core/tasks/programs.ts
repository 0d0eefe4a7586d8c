import type { ProgramQuestion, WorkShape } from '../../shared/records/workShape.ts';
import { changeShape } from './shapes.ts';
import type { TaskWriter } from './taskWriter.ts';

type ProgramFacts = NonNullable<WorkShape['program']>;

/** What a script has said and heard that does a task's work. By that, another run of it goes the same way. */
export class TaskPrograms {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  /** The script's next line on the timeline. It is counted: a later run finds it folded, or not at all. */
  writeLine(taskId: string, text: string): void {
    this.#change(taskId, ({ lines = 0 }) => {
      this.#writer.addEvent({ taskId, actor: 'host', kind: 'note', text, data: { news: true } });
      return { lines: lines + 1 };
    });
  }

  ask(taskId: string, question: Pick<ProgramQuestion, 'call' | 'hash' | 'text'>): void {
    this.#change(taskId, ({ asked = [] }) => ({ asked: [...asked, question] }));
  }

  /** No part could be filed for this call: `text` says why, and the script hears that in its turn. */
  refuse(taskId: string, refusal: Pick<ProgramQuestion, 'call' | 'hash' | 'text'>): void {
    const at = this.#writer.now;
    this.#change(taskId, ({ refused = [] }) => ({ refused: [...refused, { ...refusal, at }] }));
  }

  /** Takes words as the answer to the oldest question that has none; answers false when there is no such question. */
  answer(taskId: string, answer: string): boolean {
    return this.#writer.write(() => {
      const { asked = [] } = this.#factsOf(taskId);
      const open = asked.find((question) => question.answer === undefined);
      if (open === undefined) return false;
      const answered = { ...open, answer, at: this.#writer.now };
      this.#change(taskId, () => ({
        asked: asked.map((question) => (question === open ? answered : question)),
      }));
      return true;
    });
  }

  /** The script hears the answer to this call next. */
  heard(taskId: string, call: string): void {
    this.#change(taskId, ({ heard = [] }) => (heard.includes(call) ? {} : { heard: [...heard, call] }));
  }

  #factsOf(taskId: string): ProgramFacts {
    return this.#writer.mustGet(taskId).shape?.program ?? {};
  }

  #change(taskId: string, change: (facts: ProgramFacts) => Partial<ProgramFacts>): void {
    this.#writer.write(() => {
      const facts = this.#factsOf(taskId);
      changeShape(this.#writer, taskId, { program: { ...facts, ...change(facts) } }, 'host');
    });
  }
}
