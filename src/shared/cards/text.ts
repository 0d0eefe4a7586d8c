import { hookClass } from '../codeNames.ts';
import { escapeHtmlAttribute } from '../common/htmlEscape.ts';
import { said, saidMark } from '../i18n/said.ts';

/** A text that a task, a crewmate or an outside party gave, made safe where it enters a card's body. */
export const escapeCardText = escapeHtmlAttribute;

/** The line of a merge card's body that says what the merge does to its task. */
export function mergeClosesLine(closes: boolean): string {
  const fact = said(closes ? 'cardMergeCloses' : 'cardMergeLeavesOpen');
  return `<p class="${hookClass('muted')}">${saidMark(fact)}</p>`;
}

const MERGE_LINE =
  /<p class="amx-muted"><span data-amx-said="\{&quot;m&quot;:&quot;cardMerge(?:Closes|LeavesOpen)&quot;\}">[^<]*<\/span><\/p>/g;

/** The body without that line, whichever it says. */
export function withoutMergeClosesLine(body: string): string {
  return body.replace(MERGE_LINE, '');
}
