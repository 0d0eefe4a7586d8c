import { fencedSpans } from '../../shared/outsideWords.ts';

/**
 * The most characters of one command's output that are held in memory: an answer with the line that names the
 * rest stays below 40,000.
 */
export const OUTPUT_CAP = 38_000;

/** Where the output that is not held goes. */
export interface OverflowFile {
  /** The same path every time. */
  readonly path: () => string;
  readonly append: (path: string, text: string) => void;
}

/**
 * What a command printed: its end in memory, and all of it in a file once it is longer. Memory is bounded, and
 * nothing is lost.
 */
export class CapturedOutput {
  readonly #file: OverflowFile;
  #held = '';
  /** How much of what is held stands in the file already. */
  #filed = 0;
  #cut = false;
  /** The opening mark of words from outside that what is held begins within. */
  #openMark = '';
  /** The disk took no more, so the file is not whole. */
  #lost = false;

  constructor(file: OverflowFile) {
    this.#file = file;
  }

  append(text: string): void {
    this.#held += text;
    if (this.#held.length <= OUTPUT_CAP) return;
    const kept = startOfEnd(this.#held, OUTPUT_CAP);
    const around = this.#aroundOf(kept);
    // Words from outside lie whole in the file, both marks included: cut apart, their end would stay there when they go.
    const filed = Math.max(this.#filed, kept, around?.end ?? 0);
    this.#save(filed);
    this.#openMark = around?.mark ?? '';
    this.#held = this.#held.slice(kept);
    this.#filed = filed - kept;
    this.#cut = true;
  }

  /** The last `limit` characters, behind a line that names the file with the full output when there was more. */
  read(limit = OUTPUT_CAP): string {
    const from = startOfEnd(this.#held, limit);
    const end = this.#held.slice(from).replace(/\r?\n$/, '');
    if (!this.#cut && from === 0) return end;
    this.#save(this.#held.length);
    this.#filed = this.#held.length;
    const rest = this.#lost ? 'it could not be saved whole' : `full output: ${this.#file.path()}`;
    return `[earlier output truncated; ${rest}]\n${this.#aroundOf(from)?.mark ?? ''}${end}`;
  }

  /**
   * The words from outside that a cut would fall within: where they end, and the mark that is put before the cut. Without it a
   * stranger's sentence would read like the command's own.
   */
  #aroundOf(cut: number): { readonly mark: string; readonly end: number } | undefined {
    const text = this.#openMark + this.#held;
    const at = this.#openMark.length + cut;
    const around = fencedSpans(text).find(({ start, end }) => start < at && at < end);
    if (around === undefined) return undefined;
    const mark = text.slice(around.start, text.indexOf('\n', around.start) + 1);
    return { mark, end: around.end - this.#openMark.length };
  }

  /** Memory stays bounded whatever becomes of the file. */
  #save(until: number): void {
    if (this.#lost) return;
    try {
      this.#file.append(this.#file.path(), this.#held.slice(this.#filed, until));
    } catch (error) {
      this.#lost = true;
      console.error('[jobs] The full output of a command could not be saved:', error);
    }
  }
}

/** Where the last `length` characters begin; a character of two units stays whole. */
function startOfEnd(text: string, length: number): number {
  const start = Math.max(0, text.length - length);
  return start > 0 && /[\uDC00-\uDFFF]/.test(text.charAt(start)) ? start + 1 : start;
}
