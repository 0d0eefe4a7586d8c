import type { LastTurn } from '../../../shared/records/conversation.ts';
import { sentTurn } from '../state/home/conversationSlice.ts';
import type { ShellState } from '../state/shellStore.ts';

/** The last turn with the messages that are on their way to the home, and the count that it then has. */
export function liveTurn({
  lastTurn,
  lastTurnSeq,
  outgoing,
}: Pick<ShellState, 'lastTurn' | 'lastTurnSeq' | 'outgoing'>): {
  readonly turn: LastTurn | null;
  readonly seq: number;
} {
  const unheard = outgoing.filter(({ seq }) => seq > lastTurnSeq);
  return {
    turn: unheard.reduce((turn, { inputText }) => sentTurn({ text: inputText.trim() }, turn), lastTurn),
    seq: lastTurnSeq + unheard.length,
  };
}
