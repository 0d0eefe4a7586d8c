import { isReplyEmote, type ReplyEmote } from '../../../shared/words/emotes.ts';

/** Whoever looks again after a while wants no answers to what they asked long ago. */
const FRESH_MS = 12_000;
const MOST = 4;

interface Heard {
  readonly emote: ReplyEmote;
  readonly at: number;
}

let heard: readonly Heard[] = [];

/** Keeps a motion until the steerwright's figure takes it; one that this window doesn't know is left out. */
export function hearEmote(emote: string): void {
  if (isReplyEmote(emote)) heard = [...heard, { emote, at: Date.now() }].slice(-MOST);
}

/** The motions to play now, each handed over once. */
export function takeEmotes(): readonly ReplyEmote[] {
  if (heard.length === 0) return [];
  const fresh = heard.filter(({ at }) => Date.now() - at < FRESH_MS);
  heard = [];
  return fresh.map(({ emote }) => emote);
}
