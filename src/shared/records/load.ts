import { z } from 'zod';

/** The command with which a heavy run waits its turn. */
export const LOAD_COMMAND = 'ambrovex-load-axi';

/** What a heavy run will need. */
export const loadDemandSchema = z.strictObject({
  cpu: z.number().positive().max(4_096),
  memoryBytes: z.int().nonnegative(),
});
export type LoadDemand = Readonly<z.infer<typeof loadDemandSchema>>;

/** Asked before a run starts, by the process that will start it. */
export const loadClaimSchema = z.strictObject({ pid: z.int().positive(), demand: loadDemandSchema });
export type LoadClaim = Readonly<z.infer<typeof loadClaimSchema>>;

/** Sent once it has: the run's own process. */
export const loadReceiptSchema = z.strictObject({ id: z.string(), pid: z.int().positive() });
export type LoadReceipt = Readonly<z.infer<typeof loadReceiptSchema>>;

/** What a run waits for: free processors, free memory, an older run, or a reading of the computer. */
export const LOAD_WAITS = ['cpu', 'memory', 'turn', 'reading'] as const;
export type LoadWait = (typeof LOAD_WAITS)[number];

export const loadRunSchema = z.object({
  id: z.string(),
  taskId: z.string(),
  state: z.enum(['waiting', 'running']),
  demand: loadDemandSchema,
  /** When it was declared. */
  at: z.number(),
  waitsFor: z.enum(LOAD_WAITS).optional(),
});
export type LoadRun = Readonly<z.infer<typeof loadRunSchema>>;

/** What the command hears: its place and, while it waits, for what in words, and when it asks again. */
export interface LoadAnswer extends LoadRun {
  readonly againMs: number;
  readonly words?: string;
}
