/*
 * Follows a theme from one window to the next: `keepTheme` writes it, `lastTheme` reads it, and
 * the served page carries it as `data-theme`.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../test/standins/testCore.ts';
import { serveOwnAddresses } from './mainWindow.ts';
import { WINDOW_PAGE } from './pageFiles.ts';
import { keepTheme, lastTheme } from './windowTheme.ts';

test('a window begins in the theme that the last one had', async (t) => {
  const pages = testFolder(t);
  mkdirSync(join(pages, 'window'));
  cpSync(join(import.meta.dirname, '../renderer/index.html'), join(pages, 'window/index.html'));
  const data = join(pages, 'data');
  // Nothing is kept yet, and a failed read counts as dark.
  assert.equal(lastTheme(data), 'dark');
  // Light goes first: dark is also the fallback, so keeping it first would write nothing.
  for (const theme of ['light', 'dark'] as const) {
    keepTheme(data, theme);
    const serve = serveOwnAddresses(pages, new Promise(() => {}), lastTheme(data));
    const page = await serve({ address: `${WINDOW_PAGE}?language=de`, method: 'GET', headers: {} });
    assert.match(String(page?.body), new RegExp(`<html[^>]* data-theme="${theme}"`));
  }
});
