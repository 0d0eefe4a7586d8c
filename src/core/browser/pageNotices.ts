import { excerpt } from '../../shared/common/cutText.ts';
import { oneLine } from '../../shared/common/oneLine.ts';

/** The longest notice, and how many of a kind one answer tells. */
export const NOTICE_MAX = 300;
const KEPT_OF_A_KIND = 20;

/** In the order in which an answer tells them. */
const NOTICE_KINDS = ['pageNotes', 'dialogs', 'popups', 'refusals', 'downloads', 'errors'] as const;
export type NoticeKind = (typeof NOTICE_KINDS)[number];

/** A notice is one line, and never longer than the maximum. */
export function clip(text: string, maximum: number = NOTICE_MAX): string {
  return excerpt(oneLine(text), maximum);
}

interface KeptList {
  readonly texts: Set<string>;
  /** How many more there were. */
  more: number;
}

/** What a browser's pages did between two commands, for the head of the crewmate's next answer. */
export class PageNotices {
  readonly #kept = new Map<NoticeKind, KeptList>();
  /** While the captain holds the page, what it says is theirs, and is kept for nobody. */
  isPaused = false;

  keep(kind: NoticeKind, text: string): void {
    // The file lies in the task's folder either way.
    if (this.isPaused && kind !== 'downloads') return;
    const list = this.#kept.get(kind) ?? { texts: new Set(), more: 0 };
    this.#kept.set(kind, list);
    const notice = clip(text);
    if (list.texts.has(notice)) return;
    if (list.texts.size < KEPT_OF_A_KIND) list.texts.add(notice);
    else list.more += 1;
  }

  /** What was kept, which is then forgotten. */
  take(
    kinds: readonly NoticeKind[] = NOTICE_KINDS,
  ): readonly { readonly kind: NoticeKind; readonly texts: readonly string[]; readonly more: number }[] {
    return kinds.flatMap((kind) => {
      const list = this.#kept.get(kind);
      this.#kept.delete(kind);
      return list ? [{ kind, texts: [...list.texts], more: list.more }] : [];
    });
  }
}
