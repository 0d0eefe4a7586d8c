import type { AnyCommandId, SizeCommandId } from '../../shared/keyboard/commands.ts';
import { sizeAfter } from '../../shared/looks/sizeAfter.ts';
import type { RequestDoor } from '../requestDoor.ts';

/**
 * Makes everything in the windows larger or smaller. Each press starts from what the one before it made, however fast
 * they come.
 */
export function windowSizeCommands(shell: RequestDoor): (command: SizeCommandId) => Promise<void> {
  let last: Promise<void> = Promise.resolve();
  const change = async (command: SizeCommandId) => {
    const look = await shell.dispatch('amx:settings:appearance:get', []);
    const size = sizeAfter(command, look.size);
    if (size !== look.size) await shell.dispatch('amx:settings:appearance:set', [{ ...look, size }]);
  };
  return (command) => {
    last = last.catch(() => {}).then(() => change(command));
    return last;
  };
}

export function isSizeCommand(command: AnyCommandId): command is SizeCommandId {
  return command.startsWith('size.');
}
