/*
 * Answers the requests of pages that need a path from the person, or facts about one. The paths
 * come from the web view's dialogs; a single file or folder goes back as its path, while files to
 * add are imported first. The export of secrets joins two sources: its text comes from the shell,
 * its place from a save dialog.
 */
import { importChosenFile, inspectPath } from '../../core/attachments/chosenFiles.ts';
import { writeOwnerOnlyFile } from '../../core/common/ownerOnlyFile.ts';
import {
  chooseFile,
  chooseFilesToAdd,
  chooseFolder,
  chooseSecretsExport,
} from '../../shared/i18n/messages.ts';
import { CHOSEN_FILES_MAX, type ChosenFile } from '../../shared/records/attachment.ts';
import type { RequestDoor } from '../requestDoor.ts';
import type { WebView } from '../webview/webview.ts';
import { hostHandlers } from './hostHandlers.ts';

/** What needs a dialog of the system, owned by the window that asks. */
export function chooseHandlers(shell: RequestDoor, webView: Pick<WebView, 'chooseFiles' | 'chooseSavePath'>) {
  return hostHandlers({
    'amx:app:choose-file': async (owner, startAt) => {
      // Without a startAt the key is left out altogether, not passed as undefined.
      const start = startAt ? { startAt } : {};
      const paths = await webView.chooseFiles({ kind: 'file', title: chooseFile(), ...start, owner });
      return paths?.[0] ?? null;
    },
    'amx:app:choose-folder': async (owner, startAt) => {
      const start = startAt ? { startAt } : {};
      const paths = await webView.chooseFiles({ kind: 'folder', title: chooseFolder(), ...start, owner });
      return paths?.[0] ?? null;
    },
    'amx:files:choose': async (owner) => {
      const paths = await webView.chooseFiles({ kind: 'files', title: chooseFilesToAdd(), owner });
      // No list and an empty one both count as nothing chosen.
      if (!paths?.length) return null;
      const files: ChosenFile[] = [];
      // One import at a time keeps the records in the order of the paths; one that fails rejects
      // the whole request.
      for (const path of paths.slice(0, CHOSEN_FILES_MAX)) files.push(await importChosenFile(path));
      return files;
    },
    'amx:files:place': (_window, path) => (path === null ? { kind: 'no-path' } : inspectPath(path)),
    'amx:secrets:export': async () => {
      // Asked before the dialog opens, so nobody picks a place when there is no history to write.
      const history = await shell.dispatch('amx:secrets:history', []);
      if (history === null) return { saved: false };
      const path = await webView.chooseSavePath({
        title: chooseSecretsExport(),
        name: 'secrets-history.json',
        filter: { name: 'JSON', extensions: ['json'] },
      });
      if (path === null) return { saved: false };
      writeOwnerOnlyFile(path, history);
      return { saved: true };
    },
  });
}
