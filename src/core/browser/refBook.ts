/** What a ref names. */
export interface NamedElement {
  /** Of the page's tree. */
  readonly id: string;
  /** By which the engine finds it; nothing for a passage that is no element of its own. */
  readonly target: number | undefined;
  /** As the outline names it: `button "Send"`. */
  readonly label: string;
}

/** Numbers the books of a task, which go on over its documents and its browsers. */
export class BookCount {
  newest: number;

  constructor(newest = 0) {
    this.newest = newest;
  }
}

/** Names the elements of one document for the crewmate, and knows what it typed into them. */
export class RefBook {
  readonly #count: BookCount;
  #number: number | undefined;
  readonly #places = new Map<number | string, number>();
  readonly #elements = new Map<number, NamedElement>();
  readonly #typed = new Map<number, string>();

  constructor(count: BookCount) {
    this.#count = count;
  }

  /** Taken as the first element gets its name, and nothing before. */
  get number(): number | undefined {
    return this.#number;
  }

  /** An element keeps its ref for as long as its document lasts. */
  refOf(element: NamedElement): string {
    this.#number ??= ++this.#count.newest;
    const key = element.target ?? element.id;
    const place = this.#places.get(key) ?? this.#places.size + 1;
    this.#places.set(key, place);
    this.#elements.set(place, element);
    return `g${this.#number}:e${place}`;
  }

  resolve(ref: string): NamedElement | undefined {
    const [, book, place] = /^g(\d+):e(\d+)$/i.exec(ref) ?? [];
    return Number(book) === this.#number ? this.#elements.get(Number(place)) : undefined;
  }

  noteTyped(target: number, text: string): void {
    this.#typed.set(target, text);
  }

  typedInto(target: number): string | undefined {
    return this.#typed.get(target);
  }
}
