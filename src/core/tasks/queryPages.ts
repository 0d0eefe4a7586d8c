import { cutText } from '../../shared/common/cutText.ts';
import { type FieldPage, TASK_QUERY_PAGE_CHARACTERS } from '../tools/tasksQuery.ts';

/** Room for the line that says which page it is. */
const HEAD_CHARACTERS = 500;
const PAGE_TEXT = TASK_QUERY_PAGE_CHARACTERS - HEAD_CHARACTERS;
/** How many fields one reader can be in the middle of. */
const MOST_HELD = 8;

/**
 * Hands one reader the long fields of tasks page by page. The text is held from the first page on: the task goes on
 * meanwhile, and the pages must be parts of one whole.
 */
export class FieldPages {
  readonly #held = new Map<string, string>();

  async page(
    taskId: string,
    field: string,
    offset: number,
    read: () => Promise<unknown>,
  ): Promise<FieldPage> {
    const name = `${taskId} ${field}`;
    const held = offset === 0 ? undefined : this.#held.get(name);
    const whole = held ?? JSON.stringify(await read());
    this.#held.delete(name);
    const text = cutText(whole.slice(offset), PAGE_TEXT);
    const end = offset + text.length;
    const nextOffset = end < whole.length ? end : null;
    if (nextOffset !== null) this.#hold(name, whole);
    return { field, offset, nextOffset, length: whole.length, text };
  }

  #hold(name: string, whole: string): void {
    this.#held.set(name, whole);
    const [oldest] = this.#held.keys();
    if (this.#held.size > MOST_HELD && oldest !== undefined) this.#held.delete(oldest);
  }
}
