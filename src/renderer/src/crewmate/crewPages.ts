import { sameValue } from '../../../shared/common/sameValue.ts';
import type { CrewLine, CrewPage, CrewPageAsk } from '../../../shared/records/crewTranscript.ts';

/** The home puts a line that was written down late among the last ones. */
const READ_AGAIN = 20;

/** What is asked for to have the conversation as it is now: only what can differ from what is held. */
export function newerThan(held: CrewPage | undefined): CrewPageAsk {
  if (held === undefined) return {};
  const { lines, after } = held;
  const open = lines.findIndex(isOpen);
  const settled = Math.min(open === -1 ? lines.length : open, lines.length - READ_AGAIN);
  return { since: lines[settled - 1]?.id ?? after };
}

/** Whether more will be known of the line. */
function isOpen(line: CrewLine): boolean {
  return (line.kind === 'tool' && line.result === null) || (line.kind === 'sent' && line.queued);
}

/** What is held, with everything from the stretch's beginning on as it is now. Behind a gap, the stretch alone. */
export function withNewest(held: CrewPage | undefined, page: CrewPage): CrewPage {
  if (held === undefined) return page;
  const place = page.after === null ? -1 : held.lines.findIndex(({ id }) => id === page.after);
  if (page.after !== null && place === -1) return page;
  const known = new Map(held.lines.map((line) => [line.id, line]));
  const lines = page.lines.map((line) => {
    const before = known.get(line.id);
    return before && sameValue(before, line) ? before : line;
  });
  return { lines: [...held.lines.slice(0, place + 1), ...lines], after: place === -1 ? null : held.after };
}

/** The same with what came before it; as it was where it begins elsewhere by now. */
export function withOlder(held: CrewPage, page: CrewPage, before: string): CrewPage {
  if (held.lines[0]?.id !== before) return held;
  return { lines: [...page.lines, ...held.lines], after: page.after };
}
