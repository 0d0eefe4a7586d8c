/*
 * Derives from the shell state the task and project ids that a panel can mark, with null where a
 * single one is missing.
 */
import type { PanelWindow } from '../../../../shared/panels/contract.ts';
import type { ShellState } from '../../state/shellStore.ts';
import { taskOfEntry } from '../../state/stack/heldEntry.ts';
import { focusedProject } from '../../state/stack/projectHold.ts';
import { isHeldEntry, shownEntry } from '../../state/stack/stack.ts';

/** What a panel marks in its rows of what the window shows. */
export function panelViewOf(state: ShellState): PanelWindow {
  const entry = shownEntry(state);
  const shown = entry && isHeldEntry(entry) ? aimOf(entry) : entry?.taskId;
  // Two records of one task count once, and a record without a task adds nothing.
  return {
    openTaskIds: [...new Set(state.records.flatMap((each) => taskOfEntry(each) ?? []))],
    shownTaskId: shown ?? null,
    litTaskId: state.peekedTask?.taskId ?? null,
    focusedProjectId: focusedProject(state)?.id ?? null,
  };
}

function aimOf(entry: ShellState['records'][number]): string | null | undefined {
  // A panel's card counts as showing the task it is aimed at.
  return entry.held === 'panel-card' ? entry.panelCard.aim : taskOfEntry(entry);
}
