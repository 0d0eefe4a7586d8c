import type { KeyboardEvent } from 'react';
import { isComposing } from '../design/index.ts';

/** Lets Escape close only the innermost thing that is open. */
export function closingOnEscape(close: () => void): (event: KeyboardEvent) => void {
  return (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  };
}
