import type { BrowserKey } from '../../../shared/browser/browserKeys.ts';

interface KeyDefinition {
  readonly key: string;
  readonly code: string;
  readonly windowsVirtualKeyCode: number;
  /** What a key that types a character types. */
  readonly text?: string;
}

const named = (key: string, windowsVirtualKeyCode: number): KeyDefinition => ({
  key,
  code: key,
  windowsVirtualKeyCode,
});

export const KEY_DEFINITIONS: Readonly<Record<BrowserKey, KeyDefinition>> = {
  Enter: { ...named('Enter', 13), text: '\r' },
  Tab: named('Tab', 9),
  Escape: named('Escape', 27),
  Backspace: named('Backspace', 8),
  Delete: named('Delete', 46),
  Space: { key: ' ', code: 'Space', windowsVirtualKeyCode: 32, text: ' ' },
  ArrowUp: named('ArrowUp', 38),
  ArrowDown: named('ArrowDown', 40),
  ArrowLeft: named('ArrowLeft', 37),
  ArrowRight: named('ArrowRight', 39),
  PageUp: named('PageUp', 33),
  PageDown: named('PageDown', 34),
  Home: named('Home', 36),
  End: named('End', 35),
};
