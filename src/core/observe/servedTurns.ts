import type { ObservedTurn } from '../../shared/records/observe.ts';
import { parseServedInput } from '../../shared/servedInput.ts';
import { CAPTAIN_SAYS, OPERATIONAL } from '../wakes/kindWords.ts';

type Said = Pick<ObservedTurn, 'kind' | 'text'>;

/** Began what the host told beside a wake, before each part had a frame of its own. */
const OLD_CONTEXT = `${OPERATIONAL} context (not the user)`;

/** What a turn was served: what the host told, wakes, and the captain's own words without their mark. */
export function servedTurns(text: string): readonly Said[] {
  const framed = parseServedInput(text);
  if (framed) {
    return framed.map(({ kind, body }): Said => {
      if (kind === 'user') return { kind, text: withoutMark(body) };
      return { kind: kind === 'wake' ? 'op' : kind, text: body };
    });
  }
  const said: Said[] = [];
  for (const block of text.split(/\n{2,}/)) {
    const isFirst = said.length === 0;
    if (isFirst && block.startsWith(OLD_CONTEXT)) said.push({ kind: 'context', text: block });
    else if (block.startsWith(`${CAPTAIN_SAYS}\n`)) said.push({ kind: 'user', text: withoutMark(block) });
    else if (block.startsWith(OPERATIONAL)) said.push({ kind: 'op', text: block });
    else if (isFirst) said.push({ kind: 'user', text: block });
    else {
      const last = said.at(-1);
      if (last) said[said.length - 1] = { ...last, text: `${last.text}\n\n${block}` };
    }
  }
  return said;
}

function withoutMark(text: string): string {
  return text.startsWith(`${CAPTAIN_SAYS}\n`) ? text.slice(CAPTAIN_SAYS.length + 1) : text;
}
