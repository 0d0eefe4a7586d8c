import type { Span } from './readSpans.ts';

/** Asterisks or underscores that may begin or end an emphasis. */
export interface Run {
  readonly mark: string;
  readonly length: number;
  readonly opens: boolean;
  readonly closes: boolean;
}

/** Marks that wait for their partners, and what stands after them. */
interface Opening {
  readonly mark: string;
  left: number;
  spans: Span[];
}

/** Puts spans in their order together, and into the emphases that the marks between them make. */
export class SpanWriter {
  readonly #openings: Opening[] = [{ mark: '', left: 0, spans: [] }];
  /** Before this place no opening has that mark: a long text isn't searched again for each. */
  readonly #floors = new Map<string, number>();

  add(span: Span): void {
    this.#last.spans.push(span);
  }

  /** Takes a run, which ends what the nearest opening with the same mark began. */
  mark({ mark, length, opens, closes }: Run): void {
    let left = length;
    while (closes && left > 0) {
      const place = this.#openingOf(mark);
      const opening = this.#openings[place];
      if (!opening) break;
      const count = Math.min(opening.left, left, 2);
      const spans = joined([...opening.spans, ...this.#openings.splice(place + 1).flatMap(asWritten)]);
      for (const [each, floor] of this.#floors) this.#floors.set(each, Math.min(floor, place));
      left -= count;
      opening.left -= count;
      opening.spans = [{ kind: count === 2 ? 'strong' : 'emphasis', spans }];
      if (opening.left > 0) continue;
      this.#openings.pop();
      this.#last.spans.push(...opening.spans);
    }
    if (left === 0) return;
    if (opens) this.#openings.push({ mark, left, spans: [] });
    else this.add({ kind: 'text', text: mark.repeat(left) });
  }

  /** Everything, with the marks that found no partner as they were written. */
  end(): readonly Span[] {
    return joined(this.#openings.flatMap(asWritten));
  }

  get #last(): Opening {
    const last = this.#openings.at(-1);
    if (!last) throw new Error('What stands before every mark is gone.');
    return last;
  }

  #openingOf(mark: string): number {
    const floor = this.#floors.get(mark) ?? 0;
    for (let place = this.#openings.length - 1; place >= floor; place -= 1) {
      if (this.#openings[place]?.mark === mark) return place;
    }
    this.#floors.set(mark, this.#openings.length);
    return -1;
  }
}

function asWritten({ mark, left, spans }: Opening): readonly Span[] {
  return left > 0 ? [{ kind: 'text', text: mark.repeat(left) }, ...spans] : spans;
}

function joined(spans: readonly Span[]): readonly Span[] {
  const whole: Span[] = [];
  for (const span of spans) {
    const last = whole.at(-1);
    if (span.kind === 'text' && last?.kind === 'text') {
      whole[whole.length - 1] = { kind: 'text', text: last.text + span.text };
    } else whole.push(span);
  }
  return whole;
}
