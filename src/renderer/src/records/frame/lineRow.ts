/*
 * Makes the row of one Activity line and keeps it up to date. The words and the sender's name are
 * single elements that move between a plain holder and the summary of a `details`, depending on
 * whether there is more to open. Folded lines are rows of the same kind, drawn through
 * `keyedRows`, which calls back into `lineRow`.
 */
import { element, say } from './elements.ts';
import { keyedRows, type Row } from './keyedRows.ts';
import type { BodyLine } from './recordBody.ts';

/** One line of a task's Activity. Where there is more to it, that opens under it. */
export function lineRow(first: BodyLine): Row<BodyLine> {
  const age = element('time');
  const words = element('span', { dir: 'auto' });
  const from = element('small');
  const whole = element('div', { class: 'whole', dir: 'auto' });
  const folded = element('ol', { class: 'lines' });
  const more = element('details', {}, element('summary', {}, words, from), whole, folded);
  const plain = element('div');
  // This makes no rows yet, so the recursion ends at a line with nothing folded.
  const drawFolded = keyedRows<BodyLine>(folded, lineRow);
  const row = element('li', {}, age);
  let drawn = '';

  const update = (line: BodyLine) => {
    say(age, line.age);
    const { text, change } = line;
    const said = JSON.stringify([text, change]);
    // Replacing the words would replace the link in them and lose its focus, so it happens when
    // text or change differ.
    if (said !== drawn) words.replaceChildren(...wordsOf(line));
    drawn = said;
    say(from, line.from === undefined ? '' : ` ${line.from}`);
    say(whole, line.whole ?? '');
    whole.hidden = line.whole === undefined;
    drawFolded(line.folded);
    const hasMore = line.whole !== undefined || line.folded.length > 0;
    const holder = hasMore ? more : plain;
    if (holder.parentNode === row) return;
    (hasMore ? plain : more).remove();
    (hasMore ? (more.firstElementChild ?? more) : plain).append(words, from);
    row.append(holder);
  };
  update(first);
  return { element: row, update };
}

/** The line's words, with those that name a change as a link to its page. */
function wordsOf({ text, change }: BodyLine): readonly (Node | string)[] {
  // `to` is exclusive: 7 to 24 in "Opened pull request #612." links "pull request #612" and leaves
  // the full stop outside. A range that is empty or outside the text gives plain words.
  if (!change || change.from < 0 || change.from >= change.to || change.to > text.length) return [text];
  const link = element('a', { href: change.url, 'data-record-change': '' });
  link.textContent = text.slice(change.from, change.to);
  return [text.slice(0, change.from), link, text.slice(change.to)];
}
