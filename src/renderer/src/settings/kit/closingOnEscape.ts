import type { KeyboardEvent } from 'react';

/** Lets Escape close only the innermost thing that is open. */
export function closingOnEscape(close: () => void): (event: KeyboardEvent) => void {
  return (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  };
}
