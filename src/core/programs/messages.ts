import { z } from 'zod';

/** What a script can ask of the app. */
export const PROGRAM_OPS = ['task', 'ask', 'log', 'phase'] as const;
export type ProgramOp = (typeof PROGRAM_OPS)[number];

/** What the process of a program says. A script could send anything in its place, so each message is checked. */
export const programChildMessageSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('call'), id: z.int(), op: z.enum(PROGRAM_OPS), input: z.array(z.unknown()) }),
  z.object({ type: z.literal('done'), value: z.unknown() }),
  z.object({ type: z.literal('failed'), message: z.string() }),
  /** The script waits: all that came of the last answer has been said. */
  z.object({ type: z.literal('waits') }),
  /** Its event loop is free. */
  z.object({ type: z.literal('beat') }),
]);
export type ProgramChildMessage = z.input<typeof programChildMessageSchema>;

export type ProgramParentMessage =
  | { readonly type: 'run'; readonly script: string; readonly args: unknown; readonly beatMs: number }
  | { readonly type: 'answer'; readonly id: number; readonly value: unknown }
  | { readonly type: 'refuse'; readonly id: number; readonly message: string };
