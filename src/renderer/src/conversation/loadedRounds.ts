import type { ConversationPage } from '../../../shared/records/conversation.ts';
import type { ReadRounds } from '../../../shared/stripRounds.ts';

/** What the conversation's page has read so far. */
export interface LoadedRounds extends ReadRounds {
  /** Older rounds remain to be read. */
  readonly more: boolean;
}

/** What was read with the newest rounds as they are now. A gap between the two is read again from its newer end. */
export function withNewest(
  loaded: LoadedRounds | undefined,
  { rounds, more }: ConversationPage,
  seq: number,
): LoadedRounds {
  const place = loaded?.rounds.findIndex(({ id }) => id === rounds[0]?.id) ?? -1;
  if (!loaded || place <= 0) return { rounds, more, seq };
  return { rounds: [...loaded.rounds.slice(0, place), ...rounds], more: loaded.more, seq };
}

export function withOlder(loaded: LoadedRounds, { rounds, more }: ConversationPage): LoadedRounds {
  return { ...loaded, rounds: [...rounds, ...loaded.rounds], more };
}
