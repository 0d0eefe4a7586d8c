/** Where a key moves in a row of things that share one Tab stop. */
export type Step = 'next' | 'previous' | 'first' | 'last';

const KEY_STEPS: Readonly<Record<string, Step>> = {
  ArrowDown: 'next',
  ArrowRight: 'next',
  ArrowUp: 'previous',
  ArrowLeft: 'previous',
  Home: 'first',
  End: 'last',
};

interface Pressed {
  readonly key: string;
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
}

/** The step that a key takes, or undefined. In a right-to-left row the key on the left goes on. */
export function stepOfKey({ key, altKey, ctrlKey, metaKey }: Pressed, rightToLeft = false): Step | undefined {
  if (altKey || ctrlKey || metaKey) return undefined;
  const step = KEY_STEPS[key];
  if (!rightToLeft || !/^Arrow(?:Left|Right)$/.test(key)) return step;
  return step === 'next' ? 'previous' : 'next';
}

/** The place that a step reaches among `count`, round either end; -1 stands for none yet. */
export function stepTo(step: Step, place: number, count: number): number {
  if (count === 0) return -1;
  if (step === 'first' || (step === 'next' && place < 0)) return 0;
  if (step === 'last' || (step === 'previous' && place < 0)) return count - 1;
  return (place + (step === 'next' ? 1 : -1) + count) % count;
}

/** Whether an element's row runs from right to left. */
export function runsRightToLeft(element: Element): boolean {
  return getComputedStyle(element).direction === 'rtl';
}
