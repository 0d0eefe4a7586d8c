import { z } from 'zod';
import { type ActionLine, actionLine } from './actionLine.ts';

export const secretActions = {
  'secret-end-read': actionLine({
    area: 'secrets',
    tier: 'own-words',
    line: 'Ends a permission to read something with secrets without a question, by its id. Whoever reads there next has to ask.',
    change: 'amx:secrets:action',
    fields: ['kind=end-read', 'id'],
    current: 'amx:secrets:view',
    value: z.strictObject({ id: z.string().min(1).max(128).describe('As app_state lists it.') }),
    toRequest: ({ id }) => [{ kind: 'end-read', id }],
    readValue: ({ reads }) =>
      reads.map(({ id, label, destination, expires }) => ({ id, label, destination, expires })),
    trailOf: ([action], { reads: left }, { reads }) => {
      if (action.kind !== 'end-read' || left.some(({ id }) => id === action.id)) return undefined;
      const read = reads.find(({ id }) => id === action.id);
      return read && { label: read.label };
    },
    done: ({ label }) => `ended the permission to read ${label}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
