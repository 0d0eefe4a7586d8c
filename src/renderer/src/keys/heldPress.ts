const PRESSED_BY_ENTER = 'button, a[href], summary';

export interface HeldKey {
  readonly key: string;
  readonly repeat: boolean;
  readonly target: EventTarget | null;
}

/** Whether a press only repeats what a held Enter did already: it presses a control once. */
export function heldPress({ key, repeat, target }: HeldKey): boolean {
  return repeat && key === 'Enter' && target instanceof Element && target.closest(PRESSED_BY_ENTER) !== null;
}
