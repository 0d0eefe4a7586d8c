import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DataName } from '../core/common/dataFolder.ts';
import { writeOwnerOnlyFile } from '../core/common/ownerOnlyFile.ts';
import type { Appearance } from '../shared/records/appearance.ts';

export type Theme = Appearance['theme'];

/** In the data folder: the theme of the window that was open last. A start draws before its core can tell the look. */
const WINDOW_THEME = 'window-theme' satisfies DataName;

export function lastTheme(dataFolder: string): Theme {
  try {
    return readFileSync(join(dataFolder, WINDOW_THEME), 'utf8') === 'light' ? 'light' : 'dark';
  } catch {
    return 'dark';
  }
}

export function keepTheme(dataFolder: string, theme: Theme): void {
  if (theme === lastTheme(dataFolder)) return;
  try {
    writeOwnerOnlyFile(join(dataFolder, WINDOW_THEME), theme);
  } catch (error) {
    console.error('[ambrovex] the next window will begin in another theme:', error);
  }
}
