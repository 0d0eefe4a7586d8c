import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { type WriteAsk, type WriteOutcome, writeAskSchema } from '../../shared/records/taskDelivery.ts';
import { integrationAskSchema } from '../integrations/integrationAsk.ts';
import type { TaskService } from '../tasks/taskService.ts';

const held = {
  id: z.string(),
  /** What it would send, such as "POST /repos/acme/web/issues/1/comments". */
  call: z.string(),
  /** Where it goes, as a person calls it. */
  place: z.string(),
};

/** A call that waits for the captain, as its task's record keeps it. */
const heldCallSchema = z.discriminatedUnion('kind', [
  z.object({
    ...held,
    kind: z.literal('write'),
    method: z.string(),
    path: z.string(),
    /** As the crewmate gave it. */
    input: z.string().optional(),
    file: z.string().optional(),
  }),
  z.object({
    ...held,
    kind: z.literal('feedback'),
    path: z.string(),
    input: z.string(),
    what: z.enum(['problem', 'idea', 'comment']),
    issue: z.number().optional(),
  }),
  z.object({ ...held, kind: z.literal('web'), url: z.string() }),
  z.object({
    ...held,
    kind: z.literal('build'),
    issue: z.number(),
    issueUrl: z.string(),
    start: z.enum(['plan', 'reproduce']),
    title: z.string(),
    goal: z.string(),
    why: z.string(),
  }),
  z.object({ ...held, ...integrationAskSchema.shape, kind: z.literal('integration') }),
]);
export type HeldCall = z.infer<typeof heldCallSchema>;
export type HeldOf<Kind extends HeldCall['kind']> = Extract<HeldCall, { kind: Kind }>;

/** What sending a held call came to. */
export interface WriteAskSent {
  readonly ok: boolean;
  readonly call: string;
  readonly place: string;
  readonly outcome: WriteOutcome;
  /** Words from outside, fenced. */
  readonly answer?: string;
}

/** The most calls that wait on one task. Older ones give way to a new one. */
const WAITING_MAX = 20;
const GAVE_WAY = 'Newer calls of the task took its place on the card. Nothing was sent.';

type Kept = Pick<TaskService, 'atomic' | 'delivery' | 'get'>;

/** The calls of a task that wait for the captain's choice, oldest first. */
export function waitingCalls(tasks: Pick<Kept, 'get'>, taskId: string): readonly HeldCall[] {
  return (tasks.get(taskId)?.delivery?.writeAsks ?? []).flatMap((ask) => {
    const isWaiting = ask.takenAt === undefined && ask.outcome === undefined && ask.choice === undefined;
    return (isWaiting && heldCallOf(ask)) || [];
  });
}

/** The calls that haven't left, also those that the captain has chosen to send. */
export function unsentCalls(tasks: Pick<Kept, 'get'>, taskId: string): readonly HeldCall[] {
  return (tasks.get(taskId)?.delivery?.writeAsks ?? []).flatMap((ask) =>
    ask.takenAt === undefined && ask.outcome === undefined ? (heldCallOf(ask) ?? []) : [],
  );
}

/** Sends one call after the other. One that fails holds up none of the others that the captain chose with it. */
export async function sendEach<Call>(
  calls: readonly Call[],
  send: (call: Call) => Promise<void>,
): Promise<void> {
  const failures: unknown[] = [];
  for (const call of calls) await send(call).catch((error: unknown) => failures.push(error));
  if (failures.length > 0) throw new AggregateError(failures, errorWords(failures[0]));
}

/** The call that an ask keeps; nothing for one that this build can't read. */
export function heldCallOf(ask: WriteAsk | undefined): HeldCall | undefined {
  return heldCallSchema.safeParse(ask).data;
}

/** Keeps a call, and answers it with its id. The same call isn't kept twice while it waits. */
export function holdCall(tasks: Kept, taskId: string, call: NewHeldCall): HeldCall {
  return tasks.atomic(() => {
    const waiting = waitingCalls(tasks, taskId);
    const same = waiting.find((one) => isSame(one, call));
    if (same) return same;
    for (const { id } of waiting.slice(0, Math.max(0, waiting.length + 1 - WAITING_MAX))) {
      tasks.delivery.recordWriteAskOutcome(taskId, id, { kind: 'refused', why: GAVE_WAY });
    }
    const kept = heldCallSchema.parse({ ...call, id: randomUUID() });
    tasks.delivery.keepWriteAsk(taskId, writeAskSchema.parse(kept));
    return kept;
  });
}

export type NewHeldCall = {
  [Kind in HeldCall['kind']]: Omit<HeldOf<Kind>, 'id'>;
}[HeldCall['kind']];

function isSame({ id: _, ...one }: HeldCall, call: NewHeldCall): boolean {
  return isDeepStrictEqual(one, call);
}
