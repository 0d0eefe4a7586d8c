import type { CaptainTurn } from '../../../../shared/records/conversation.ts';
import { taskOfEntry } from './heldEntry.ts';
import { isHeldEntry, type StackFields, shownEntry } from './stack.ts';

/** What the captain's next message is about, going by the entry that is shown while they write it. */
export function messageAim(state: StackFields): Pick<CaptainTurn, 'visibleCardId' | 'taskId' | 'pastCardId'> {
  const shown = shownEntry(state);
  if (!shown) return {};
  if (!isHeldEntry(shown)) return { visibleCardId: shown.id };
  if (shown.held === 'past-card') return { pastCardId: shown.pastCardId };
  const taskId = shown.held === 'panel-card' ? shown.panelCard.aim : taskOfEntry(shown);
  return taskId ? { taskId } : {};
}
