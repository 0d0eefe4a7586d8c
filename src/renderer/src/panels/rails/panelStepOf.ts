import type { PanelStep } from '../../../../shared/panels/arrangement.ts';

const STEPS: Readonly<Record<string, PanelStep>> = {
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
};

interface Pressed {
  readonly key: string;
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}

/** Where a key moves a panel: Alt and an arrow, and nothing else held. */
export function panelStepOf({ key, altKey, ctrlKey, metaKey, shiftKey }: Pressed): PanelStep | undefined {
  return altKey && !ctrlKey && !metaKey && !shiftKey ? STEPS[key] : undefined;
}
