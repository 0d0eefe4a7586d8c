import type { HtmlElement } from '../../shared/common/html.ts';
import { escapeHtmlAttribute } from '../../shared/common/htmlEscape.ts';

/** A place in a body's text, and what stands there instead. */
interface Edit {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

/** Changes attributes in a body's text, and leaves everything else of it as its author wrote it. */
export class MarkupEdits {
  readonly #body: string;
  readonly #edits: Edit[] = [];

  constructor(body: string) {
    this.#body = body;
  }

  /** Gives an element's attribute this value, whether or not it had one. */
  set(element: HtmlElement, name: string, value: string | number): void {
    const place = element.sourceCodeLocation;
    if (!place) return;
    const written = `${name}="${escapeHtmlAttribute(String(value))}"`;
    const attribute = place.attrs?.[name];
    if (attribute) {
      this.#edits.push({ from: attribute.startOffset, to: attribute.endOffset, text: written });
      return;
    }
    const [opening = ''] = /^<[^\s/>]+/.exec(this.#body.slice(place.startOffset)) ?? [];
    const behindName = place.startOffset + opening.length;
    this.#edits.push({ from: behindName, to: behindName, text: ` ${written}` });
  }

  /** The body with every change in it. */
  changed(): string {
    return this.#edits
      .toSorted((one, other) => other.from - one.from)
      .reduce(
        (text, { from, to, text: written }) => text.slice(0, from) + written + text.slice(to),
        this.#body,
      );
  }
}
