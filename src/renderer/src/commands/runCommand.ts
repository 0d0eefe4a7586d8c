import { type CommandId, isCommandId, isMoveCommand } from '../../../shared/keyboard/commands.ts';
import { isCardOverlayPage, overlayRunsCommand } from '../common/cardOverlay.ts';
import { panelCommands } from '../panels/commands/panelCommands.ts';
import type { ShellStore } from '../state/shellStore.ts';
import { commandRefusal } from './commandRefusal.ts';
import { readWindowFacts } from './readWindowFacts.ts';
import { SHELL_COMMANDS } from './shellCommands.ts';

/** Runs a command as its key would, unless something refuses it now. */
export function runCommand(id: string, store: ShellStore): void {
  if (isCommandId(id)) {
    if (isCardOverlayPage() && !overlayRunsCommand(id)) return;
    if (mayRun(id, store)) SHELL_COMMANDS[id]?.(store.getState());
    return;
  }
  const command = panelCommands.get(id);
  if (command && commandRefusal(command.id, store.getState(), readWindowFacts()) === undefined) command.run();
}

/** The keys that move work wherever the arrows do, in dialogs too. */
function mayRun(id: CommandId, store: ShellStore): boolean {
  return isMoveCommand(id) || commandRefusal(id, store.getState(), readWindowFacts()) === undefined;
}
