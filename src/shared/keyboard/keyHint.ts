import type { KeySystem } from './chords.ts';
import type { CommandId } from './commands.ts';
import { type Bindings, DEFAULT_BINDINGS } from './keymap.ts';
import { bindingLabel } from './keyWords.ts';

/** The words of a command's first key, for a hint beside what the command does; undefined where it has none. */
export function keyHint(
  command: CommandId,
  bindings: Bindings = DEFAULT_BINDINGS,
  system: KeySystem = 'mac',
): string | undefined {
  const [first] = bindings[command];
  return first && bindingLabel(first, system);
}
