// Makes sure that a browser is there whose windows the app and its tests can use.

import { findBrowser } from '../src/main/webview/chromium/find.ts';
import { settingFrom } from '../src/shared/common/environment.ts';
import { aptInstall } from './aptInstall.mjs';

if (!isThere() && !(installed() && isThere())) {
  const { webviewBrowserMissing } = await import('../src/shared/i18n/messages.ts');
  console.error(webviewBrowserMissing());
  process.exitCode = 1;
}

function isThere(): boolean {
  return findBrowser(process.env, process.platform) !== null;
}

/** A browser that the person names is theirs to put there. */
function installed(): boolean {
  if (settingFrom(process.env, 'BROWSER')) return false;
  return aptInstall(
    ['chromium', 'fonts-liberation'],
    'Installing Chromium, whose windows Ambrovex uses. This happens once.',
  );
}
