import { z } from 'zod';

export const POSTURE_STATES = ['active', 'idle', 'paused', 'unknown'] as const;
export const POSTURE_REASONS = [
  'turn',
  'job',
  'checks',
  'guidance',
  'settlement',
  'timed-wait',
  'captain',
  'inactive',
  'dependency',
  'access',
  'unobserved',
] as const;

/** Whether anything moves on a task, and when nothing does, whom or what it waits for. */
export const workPostureSchema = z.looseObject({
  state: z.enum(POSTURE_STATES),
  reason: z.enum(POSTURE_REASONS),
  /** The change waits for the check of its project's batch. */
  batch: z.enum(['waiting', 'in-batch', 'paused']).optional(),
  /** A contribution waits for the people of another project. */
  maintainers: z.literal(true).optional(),
  atProvider: z.enum(['retrying', 'stuck']).optional(),
  /** The account that can't serve the work. */
  hold: z.looseObject({ accountId: z.string().optional(), provider: z.string().optional() }).optional(),
});
export type WorkPosture = z.infer<typeof workPostureSchema>;
