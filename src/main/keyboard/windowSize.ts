import type { AnyCommandId, SizeCommandId } from '../../shared/keyboard/commands.ts';
import { WINDOW_SIZES } from '../../shared/records/appearance.ts';
import type { Shell } from '../shell.ts';

const USUAL_SIZE = 100;

/**
 * Makes everything in the windows larger or smaller. Each press starts from what the one before it made, however fast
 * they come.
 */
export function windowSizeCommands(
  shell: Pick<Shell, 'dispatch'>,
): (command: SizeCommandId) => Promise<void> {
  let last: Promise<void> = Promise.resolve();
  const change = async (command: SizeCommandId) => {
    const look = await shell.dispatch('amx:settings:appearance:get', []);
    const size = sizeAfter(command, look.size ?? USUAL_SIZE);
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

function sizeAfter(command: SizeCommandId, size: (typeof WINDOW_SIZES)[number]) {
  const place = WINDOW_SIZES.indexOf(size);
  if (command === 'size.larger') return WINDOW_SIZES[place + 1] ?? size;
  if (command === 'size.smaller') return WINDOW_SIZES[place - 1] ?? size;
  return USUAL_SIZE;
}
