import { z } from 'zod';
import { isMoveCommand } from '../../../../shared/keyboard/commands.ts';
import { keep, readKept, type WindowStorage } from '../../common/windowStorage.ts';

const KEY = 'ambrovex.keyReminders';

const keyRemindersSchema = z.object({
  on: z.boolean(),
  /** The commands whose keys the person has pressed: they need no reminder any more. */
  known: z.array(z.string()),
});
export type KeyReminders = Readonly<z.infer<typeof keyRemindersSchema>>;

/** Whether a press on a command's control with the pointer reminds of its key. */
export function remindsOf(command: string, { on, known }: KeyReminders): boolean {
  return on && !known.includes(command) && !isMoveCommand(command);
}

export function savedKeyReminders(storage: WindowStorage): KeyReminders {
  return readKept(storage, KEY, keyRemindersSchema) ?? { on: true, known: [] };
}

export function saveKeyReminders(storage: WindowStorage, reminders: KeyReminders): void {
  keep(storage, KEY, reminders);
}
