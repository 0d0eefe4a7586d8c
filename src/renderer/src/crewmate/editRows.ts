import { diffArrays } from 'diff';
import type { CrewCallWhole } from '../../../shared/records/crewTranscript.ts';

/** The most rows that are drawn of one edit. */
const ROWS_MAX = 400;
/** Texts that differ in more places are shown as one taken out and the other put in. */
const DIFFERENCES_MAX = 1_000;

export type EditRow =
  | { readonly kind: 'added' | 'removed'; readonly text: string }
  /** Lines between two changes that stayed as they were. */
  | { readonly kind: 'gap' }
  | { readonly kind: 'more'; readonly count: number };

/** What an edit changed, line by line. */
export function editRows(changes: CrewCallWhole['changes']): readonly EditRow[] {
  const rows = changes.flatMap((change, place) => {
    const changed = rowsOf(change);
    return place === 0 || changed.length === 0 ? changed : [{ kind: 'gap' } as const, ...changed];
  });
  const count = rows.length - ROWS_MAX;
  return count > 0 ? [...rows.slice(0, ROWS_MAX), { kind: 'more', count }] : rows;
}

function rowsOf({ removed, added }: CrewCallWhole['changes'][number]): readonly EditRow[] {
  const [before, after] = [linesOf(removed), linesOf(added)];
  const parts = diffArrays(before, after, { maxEditLength: DIFFERENCES_MAX }) ?? [
    { removed: true, added: false, value: before },
    { removed: false, added: true, value: after },
  ];
  const rows = parts.flatMap((part): readonly EditRow[] => {
    if (!part.added && !part.removed) return [{ kind: 'gap' }];
    const kind = part.added ? 'added' : 'removed';
    return part.value.map((text) => ({ kind, text }));
  });
  const first = rows.findIndex(({ kind }) => kind !== 'gap');
  return first === -1 ? [] : rows.slice(first, rows.findLastIndex(({ kind }) => kind !== 'gap') + 1);
}

function linesOf(text: string): string[] {
  return text === '' ? [] : text.split('\n');
}
