import type { AskRecord } from '../../shared/records/ask.ts';
import type { SavedOrigin } from '../../shared/records/taskOrigin.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import { withNotes } from '../wakes/captain.ts';
import { factsOf } from '../wakes/wakeWords.ts';

/**
 * Where work came from that a turn files: the message that the call acts for, else the captain's choice that the turn read,
 * else the one task whose report it read. What a card's script chose is its author's doing and no origin.
 */
export function turnOriginOf(
  rows: readonly InboxRow[],
  ask: Pick<AskRecord, 'id'> | undefined,
): SavedOrigin | undefined {
  if (ask) return { kind: 'asked', askId: ask.id };
  const chosen = rows
    .flatMap((row) => factsOf(row, 'card-choice') ?? [])
    .findLast(({ by }) => by === 'captain');
  if (chosen) {
    const { choice, card, answers = [], notes } = chosen;
    const written = withNotes(answers.join('\n'), notes);
    return { kind: 'chose', choice: choice.label, card: card.title, ...(written !== '' && { written }) };
  }
  const reporters = new Set(rows.flatMap((row) => factsOf(row, 'report')?.task.id ?? []));
  const [taskId] = reporters;
  return taskId !== undefined && reporters.size === 1 ? { kind: 'report', taskId } : undefined;
}
