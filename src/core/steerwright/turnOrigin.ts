import type { AskRecord } from '../../shared/records/ask.ts';
import type { SavedOrigin } from '../../shared/records/taskOrigin.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import { withNotes } from '../wakes/captain.ts';
import { factsOf } from '../wakes/wakeWords.ts';

/**
 * Where work came from that a turn files: the message that the call acts for, else the captain's choice that the turn read,
 * else the one task whose report it read, or the one automation that it runs for. What a card's script chose is its author's doing and no origin.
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
  const reporters = rows.flatMap((row) => factsOf(row, 'report')?.task.id ?? []);
  const rules = rows.flatMap((row) => factsOf(row, 'scheduled')?.rule ?? []);
  const causes = new Set([...reporters, ...rules.map(({ id }) => id)]);
  // Of several things that a turn read, nobody can tell which one led to the work.
  if (causes.size !== 1) return undefined;
  const [taskId] = reporters;
  if (taskId !== undefined) return { kind: 'report', taskId };
  const [rule] = rules;
  return rule && { kind: 'automation', ruleId: rule.id, ...(rule.name !== undefined && { name: rule.name }) };
}
