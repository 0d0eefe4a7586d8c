/*
 * Describes two actions on runbooks: switching one on or off, and copying a built-in one under a
 * new id. Both pass the wanted id through runbookIn against the current list, so an unknown id
 * throws before a request is built.
 */
import { z } from 'zod';
import type { RunbookView } from '../records/runbook.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const runbooks = { area: 'panels', tier: 'asked', current: 'amx:settings:runbooks:get' } as const;
const id = z.string().min(1);

export const runbookActions = {
  runbook: actionLine({
    ...runbooks,
    line: 'Turns a runbook on or off: guidance by which the steerwright and its crew work. Its error says why it can not be used.',
    change: 'amx:settings:runbooks:set',
    value: z.strictObject({ id, on: z.boolean() }),
    // The id that comes back equals the one that went in; the lookup is there for its error.
    toRequest: ({ id: wanted, on }, current) => [runbookIn(current, wanted).id, on],
    readValue: (current) =>
      current.map(({ id: of, name, enabled, error }) => ({
        id: of,
        name,
        on: enabled,
        ...(error && { error }),
      })),
    // `current` is here the result of the change. The trail's `id` carries the runbook's name, or
    // the id itself when it isn't in that list, which is why done unpacks it as `name`.
    trailOf: ([of, on], current) => ({ id: current.find((one) => one.id === of)?.name ?? of, on }),
    done: ({ id: name, on }) => `runbook "${name}" ${on ? 'on' : 'off'}`,
  }),

  'runbook-copy': actionLine({
    ...runbooks,
    line: "Copies a built-in runbook into one of the captain's own, under a new id and name, to be changed there. Both are on then: turn off the one that the captain no longer wants.",
    change: 'amx:runbooks:copy',
    value: z.strictObject({
      of: id.describe("The built-in's id."),
      id: id.describe('Small letters, digits and dashes, such as "my-workflows".'),
      name: z.string().min(1),
    }),
    toRequest: (copy, current) => [{ ...copy, of: runbookIn(current, copy.of).id }],
    // Lists the ids of the built-in runbooks alone, the ones that can be copied; the empty arrays
    // vanish in flatMap.
    readValue: (current) => current.flatMap(({ id: of, source }) => (source === 'builtin' ? of : [])),
    done: ({ name }) => `made the runbook "${name}"`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function runbookIn(known: readonly RunbookView[], wanted: string): RunbookView {
  const runbook = known.find((one) => one.id === wanted);
  if (runbook) return runbook;
  // Names the known runbooks in the error, so the caller can choose again without another read.
  throw new Error(
    `No runbook "${wanted}". There are: ${known.map((one) => `${one.id} (${one.name})`).join(', ')}.`,
  );
}
