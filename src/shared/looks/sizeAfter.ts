import type { SizeCommandId } from '../keyboard/commands.ts';
import { DEFAULT_APPEARANCE, WINDOW_SIZES } from '../records/appearance.ts';

type WindowSize = (typeof WINDOW_SIZES)[number];

/** The size of everything in the window once a size command has run. */
export function sizeAfter(command: SizeCommandId, size: WindowSize = DEFAULT_APPEARANCE.size): WindowSize {
  const place = WINDOW_SIZES.indexOf(size);
  if (command === 'size.larger') return WINDOW_SIZES[place + 1] ?? size;
  if (command === 'size.smaller') return WINDOW_SIZES[place - 1] ?? size;
  return DEFAULT_APPEARANCE.size;
}
