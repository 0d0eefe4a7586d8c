import { z } from 'zod';

/** What a task's command asks of the running app. Fields that are missing are read as empty by whoever serves the op. */
export const channelRequestSchema = z.object({
  /** Proves which task the command belongs to. */
  key: z.string().max(256),
  /** The word that was typed, such as "click". */
  command: z.string().max(256),
  op: z.string().max(128),
  input: z.record(z.string(), z.unknown()).default({}),
  /** The folder that the command's shell stood in. */
  cwd: z.string().max(4096),
  /** The command's own process. */
  pid: z.int().optional(),
  /** When its shell started, and how long that waits for an answer. */
  startedAt: z.number().optional(),
  capMs: z.number().optional(),
});
export type ChannelRequest = Readonly<z.infer<typeof channelRequestSchema>>;
