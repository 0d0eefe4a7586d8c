// Commands load this, and begin anew each time: it stays without what takes long to load.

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
export interface ChannelKey {
  readonly at: string;
  readonly key: string;
  readonly version: string;
}

/** Names the key file of a task in its shell. */
export const CHANNEL_KEY_VARIABLE = 'AMBROVEX_AXI_KEY';
/** The longest request, and the longest answer. */
export const CHANNEL_BYTES = 32 * 1024 * 1024;
