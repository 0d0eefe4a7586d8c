/*
 * Checks that disposing of the web view ends a notice still on display and reports that end
 * through `onClose`.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { ChromiumWebView } from './webView.ts';

test('a notice goes with the windows that it would lead to', async (t) => {
  const folder = testFolder(t);
  // `exec` puts `sleep` in the shell's place, so the signal that closes the notice ends the very
  // process that holds its output open.
  writeFileSync(join(folder, 'notify-send'), '#!/bin/sh\nexec sleep 600\n', { mode: 0o755 });
  const env = { PATH: `${folder}:/usr/bin:/bin` };
  const webView = new ChromiumWebView({ profile: join(folder, 'profile'), env, platform: 'linux' });
  const closed = Promise.withResolvers<void>();
  webView.showNotice({ title: 'Question', body: 'Which port?', onClose: closed.resolve });
  await webView.dispose();
  await closed.promise;
});
