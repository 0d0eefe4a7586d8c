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

/** What most ops answer: something to print, or why there is nothing. */
export interface ChannelAnswer {
  readonly data?: unknown;
  readonly text?: string | undefined;
  /** "invalid" is a request that could never work; "refused" may work another time. */
  readonly refused?: 'refused' | 'invalid' | undefined;
}

export type ChannelReply<Answer = ChannelAnswer> =
  | { readonly kind: 'answer'; readonly answer: Answer }
  /** It outlives the time that its shell has left. Its answer comes with the next one of its kind. */
  | { readonly kind: 'running'; readonly command: string }
  /** An earlier one has finished: this is its answer, and what was asked now did not run. */
  | { readonly kind: 'earlier'; readonly command: string; readonly answer: Answer }
  | { readonly kind: 'busy'; readonly command: string }
  /** Nothing ran, or nobody can know: these are the words to print. */
  | { readonly kind: 'failed'; readonly text: string; readonly code: string };

/** What a key file holds. */
export const channelKeySchema = z.object({ at: z.string(), key: z.string(), version: z.string() });
export type ChannelKey = Readonly<z.infer<typeof channelKeySchema>>;

/** Names the key file of a task in its shell. */
export const CHANNEL_KEY_VARIABLE = 'AMBROVEX_AXI_KEY';
/** The longest request, and the longest answer. */
export const CHANNEL_BYTES = 32 * 1024 * 1024;
