/*
 * Turns the messages a load command sends into calls on one task's `TaskLoad`, and what comes back
 * into a channel answer. A schema parses the input first, so the line gets well-formed claims, ids
 * and receipts. No call here stays open until a run is let in: a waiting run is answered at once
 * with `againMs`, and the caller asks again with `load.read`, which takes a new look and weighs
 * the line anew.
 */
import type { z } from 'zod';
import type { ChannelAnswer } from '../../shared/axi/channel.ts';
import {
  type LoadAnswer,
  type LoadRun,
  type LoadWait,
  loadClaimSchema,
  loadReceiptSchema,
} from '../../shared/records/load.ts';
import { RESOURCE_REFRESH_MS } from '../../shared/records/resources.ts';
import { softHoldWords } from '../../shared/words/holds.ts';
import type { ServesOps } from '../axi/taskChannel.ts';
import { LoadRefusedError, type TaskLoad } from './loadLine.ts';

const readSchema = loadReceiptSchema.pick({ id: true });

/** What the load command asks of the line, every `againMs` while it waits. */
export function loadOps(load: TaskLoad, againMs = RESOURCE_REFRESH_MS): ServesOps {
  const taking = <Input>(schema: z.ZodType<Input>, answer: (input: Input) => Promise<LoadRun>) =>
    answering(schema, async (input): Promise<LoadAnswer> => {
      // `state` decides the extra words: a run let in on this very call carries none, only its
      // record and `againMs`.
      const run = await answer(input);
      return { ...run, againMs, ...(run.state === 'waiting' && { words: loadWaitWords(run) }) };
    });
  const ops: Readonly<Record<string, (input: unknown) => Promise<ChannelAnswer>>> = {
    'load.claim': taking(loadClaimSchema, (claim) => load.claim(claim)),
    'load.read': taking(readSchema, ({ id }) => load.read(id)),
    'load.receipt': taking(loadReceiptSchema, async (receipt) => load.receipt(receipt)),
  };
  return async ({ op, input }) =>
    ops[op]?.(input) ?? { text: 'That is not a load operation.', refused: 'invalid' };
}

const WAIT_WORDS = {
  cpu: 'free processors',
  memory: 'free memory',
  turn: 'a run that has waited longer',
  reading: 'a reading of this computer',
} as const satisfies Readonly<Record<LoadWait, string>>;

/** What a crewmate reads whose run waits. */
function loadWaitWords({ waitsFor = 'turn' }: LoadRun): string {
  // `waitsFor` is optional in a run, so one without it is told to wait its turn.
  return `${softHoldWords('load-line', 'crewmate')} It waits for ${WAIT_WORDS[waitsFor]}, and starts by itself.`;
}

function answering<Input>(schema: z.ZodType<Input>, answer: (input: Input) => Promise<object>) {
  return async (input: unknown): Promise<ChannelAnswer> => {
    const { data } = schema.safeParse(input);
    if (data === undefined) return { text: 'That declares no run.', refused: 'invalid' };
    try {
      return { data: await answer(data) };
    } catch (error) {
      // A refusal carries words meant for the crewmate and becomes an answer; any other error goes
      // on to whoever called.
      if (!(error instanceof LoadRefusedError)) throw error;
      return { text: error.message, refused: 'refused' };
    }
  };
}
