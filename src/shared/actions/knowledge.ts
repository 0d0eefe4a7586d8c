/*
 * Turns one form of input into adding, revising or retiring a standing direction. Which of them it
 * becomes depends on `retire` and on whether the id is found among the current rows. A revise or
 * retire carries the revision read with the row, and the op later picks the closing words.
 */
import { z } from 'zod';
import {
  knowledgeDirectionAdded,
  knowledgeDirectionRetired,
  knowledgeDirectionRevised,
} from '../i18n/messages.ts';
import { PRIVATE_SCOPE } from '../records/knowledge.ts';
import type { KnowledgeDirections } from '../records/knowledgeView.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/**
 * The keys are the ops that toRequest sends, since done looks its words up by op.
 */
const DONE = {
  add: knowledgeDirectionAdded,
  revise: knowledgeDirectionRevised,
  retire: knowledgeDirectionRetired,
} as const;

export const knowledgeActions = {
  direction: actionLine({
    area: 'intelligence',
    tier: 'judgment',
    line: `Keeps a standing direction: a rule of work that later tasks hear, in the captain's own words where they gave some: a whole sentence of theirs is marked as heard from them. Its scope is a repo_id, or "${PRIVATE_SCOPE}" for all work. With the id of one that stands it gets this text; "retire" ends it.`,
    change: 'amx:knowledge:direction:change',
    current: 'amx:knowledge:directions',
    value: z.strictObject({
      text: z.string().trim().min(1).optional(),
      id: z.string().min(1).optional(),
      scope: z.string().min(1).optional(),
      retire: z.boolean().optional(),
    }),
    toRequest({ text, id, scope, retire = false }, current) {
      // Only the ready state has rows, so this check has to come before the lookup.
      if (current.state === 'unavailable') throw new Error(current.reason);
      const known = id === undefined ? undefined : rowNamed(id, current);
      // Retiring is decided first: a text or scope given along with it is ignored.
      if (retire) {
        if (known) return [{ op: 'retire', id: known.id, revision: known.revision }];
        throw new Error(`There is no direction ${id ?? 'without an id'} that could end.`);
      }
      if (text === undefined) throw new Error('Give the text of the direction.');
      // An id that no row has is not an error here; it goes along with the new direction.
      if (known === undefined) return [{ op: 'add', scope: scope ?? PRIVATE_SCOPE, text, ...(id && { id }) }];
      // Revising can't move a direction: repeating its present scope passes, any other throws.
      if (scope !== undefined && scope !== known.scope) {
        throw new Error(`${id} holds for ${known.scope}. Keep one for ${scope} without that id.`);
      }
      return [{ op: 'revise', id: known.id, revision: known.revision, text }];
    },
    readValue: (current) =>
      current.state === 'unavailable'
        ? { unavailable: current.reason }
        : {
            directions: current.rows.map(({ id, scope, scopeName, revision, heard, text }) => ({
              ...{ id: `d:${id}`, scope, project: scopeName, revision, heard: heard ?? false, text },
            })),
            total: current.total,
          },
    trailOf: ([{ op }], { id, text }) => ({ op, id, text }),
    targetOf: ({ id }) => id,
    done: ({ op, text }) => DONE[op]({ text }),
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/**
 * readValue shows the id 7 as d:7, so both spellings find the row. Revise and retire then send the
 * row's own id, without the prefix.
 */
function rowNamed(id: string, { rows }: Extract<KnowledgeDirections, { readonly state: 'ready' }>) {
  return rows.find((row) => row.id === id || `d:${row.id}` === id);
}
