import type { AskRecord } from '../../shared/records/ask.ts';
import type { SavedOrigin } from '../../shared/records/taskOrigin.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import { withNotes } from '../wakes/captain.ts';
import { factsOf } from '../wakes/wakeWords.ts';

/**
 * Where work came from that a turn files: the automation that the call names among those whose runs the turn read, else the
 * message that it acts for, else the captain's choice that the turn read, else the one task whose report it read, or the one
 * automation that it runs for. What a card's script chose is its author's doing and no origin.
 */
export function turnOriginOf(
  rows: readonly InboxRow[],
  ask: Pick<AskRecord, 'id'> | undefined,
  automationId?: string,
): SavedOrigin | undefined {
  const rules = rows.flatMap((row) => factsOf(row, 'scheduled')?.rule ?? []);
  const named = rules.find(({ id }) => id === automationId);
  if (named) return ofAutomation(named);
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
  const causes = new Set([...reporters, ...rules.map(({ id }) => id)]);
  // Of several things that a turn read, nobody can tell which one led to the work.
  if (causes.size !== 1) return undefined;
  const [taskId] = reporters;
  if (taskId !== undefined) return { kind: 'report', taskId };
  const [rule] = rules;
  return rule && ofAutomation(rule);
}

function ofAutomation({
  id,
  name,
}: {
  readonly id: string;
  readonly name?: string | undefined;
}): SavedOrigin {
  return { kind: 'automation', ruleId: id, ...(name !== undefined && { name }) };
}
