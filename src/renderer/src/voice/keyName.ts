import { voiceSettingsRight } from '../../../shared/i18n/messages.ts';

/** Keys by which no text is written when they are held. */
export const DICTATION_KEYS = ['ControlRight', 'AltRight', 'ShiftRight', 'MetaRight'] as const;

const NAMES: Readonly<Record<string, string>> = { Control: 'Ctrl' };
const MAC_NAMES: Readonly<Record<string, string>> = { Alt: 'Option', Meta: 'Command' };

/** A key by its place, as a person calls it: "right Ctrl". */
export function dictationKeyName(code: string): string {
  const isMac = /Mac/.test(navigator.platform);
  const [, name = code] = /^(\w+)Right$/.exec(code) ?? [];
  return voiceSettingsRight({ key: (isMac ? MAC_NAMES[name] : NAMES[name]) ?? name });
}
