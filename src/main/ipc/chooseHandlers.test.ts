/*
 * Puts the dialog handlers between a recording web view, which plays the person, and a home that
 * answers with `history`. The test changes `webView.person` and `history` step by step, so the
 * order matters: each check relies on the answers set before it. It looks at what comes back, at
 * what the dialogs were asked, and at the exported file on disk.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { homeThat } from '../../../test/standins/homeThat.ts';
import { RecordingWebView } from '../../../test/standins/recordingWebView.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { CHOSEN_FILES_MAX } from '../../shared/records/attachment.ts';
import type { OpenDialog } from '../webview/webview.ts';
import { chooseHandlers } from './chooseHandlers.ts';

test('what the person chooses in a dialog comes back, and nothing when they choose nothing', async (t) => {
  const folder = testFolder(t);
  const webView = new RecordingWebView();
  const window = await webView.openWindow({ address: 'app-page://window/', title: 'x' });
  // Read through the closure at each request, so a later assignment changes what the home answers.
  let history: string | null = null;
  const handlers = chooseHandlers(
    homeThat(() => history),
    webView,
  );
  // Nobody has set an answer yet, so the dialogs count as dismissed.
  assert.equal(await handlers['amx:app:choose-folder'](window, folder), null);
  assert.equal(await handlers['amx:files:choose'](window), null);

  const asked: OpenDialog[] = [];
  // Two more than may be chosen, so that the cut shows.
  const files = Array.from({ length: CHOSEN_FILES_MAX + 2 }, (_, place) => join(folder, `${place}.txt`));
  for (const file of files) writeFileSync(file, 'words');
  webView.person.files = (dialog) => {
    asked.push(dialog);
    return files;
  };
  assert.equal(await handlers['amx:app:choose-file'](window, null), files[0]);
  assert.equal(await handlers['amx:app:choose-folder'](window, folder), files[0]);
  const chosen = await handlers['amx:files:choose'](window);
  assert.deepEqual(
    chosen?.map(({ kind, name }) => [kind, name]),
    files.slice(0, CHOSEN_FILES_MAX).map((_, place) => ['text', `${place}.txt`]),
  );
  // No starting place reaches the dialog as `undefined`, though the page sent `null`.
  assert.deepEqual(
    asked.map(({ kind, startAt, owner }) => [kind, startAt, owner === window]),
    [
      ['file', undefined, true],
      ['folder', folder, true],
      ['files', undefined, true],
    ],
  );

  const exported = join(folder, 'history.json');
  const save = handlers['amx:secrets:export'];
  webView.person.savePath = () => exported;
  // A path was chosen, but the home answered `null`.
  assert.deepEqual(await save(window), { saved: false }, 'there is nothing to export');
  history = '[]';
  assert.deepEqual(await save(window), { saved: true });
  // The mask drops the bits for the kind of file. What remains lets only the owner read and write
  // the export.
  assert.deepEqual([readFileSync(exported, 'utf8'), statSync(exported).mode & 0o777], ['[]', 0o600]);
  webView.person.savePath = () => null;
  assert.deepEqual(await save(window), { saved: false });

  // Something without a path is an answer of its own and not an error.
  assert.deepEqual(await handlers['amx:files:place'](window, null), { kind: 'no-path' });
  assert.deepEqual(await handlers['amx:files:place'](window, folder), { kind: 'folder', path: folder });
});
