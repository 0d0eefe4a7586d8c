/*
 * Answers the app's requests to list, switch, copy and open runbooks. Switching returns the whole
 * list again, because one switch can change other entries too, as with naming rules.
 */
import { handlers } from '../dispatcher/handlers.ts';
import type { PersonalWorkspace } from '../personal/workspace/personalWorkspace.ts';
import type { Runbooks } from './runbooks.ts';
import { viewingCopy } from './viewingCopy.ts';

export interface RunbookServices {
  readonly runbooks: Pick<Runbooks, 'copy' | 'folderOf' | 'list' | 'ownFolder' | 'set'>;
  /** The person's own runbooks lie in it. */
  readonly personalWorkspace: Pick<PersonalWorkspace, 'commitOnly' | 'seed'>;
}

export function runbookHandlers({ runbooks, personalWorkspace }: RunbookServices) {
  return handlers({
    'amx:settings:runbooks:get': () => [...runbooks.list()],
    'amx:settings:runbooks:set': (id, on) => {
      runbooks.set(id, on);
      return [...runbooks.list()];
    },
    'amx:runbooks:copy': async (asked) => {
      // The copy is written into the personal workspace, so that has to be there first.
      await personalWorkspace.seed();
      const copy = runbooks.copy(asked);
      // The copy is there and holds, whatever git makes of it.
      await personalWorkspace
        .commitOnly(`copy the runbook ${asked.of}`, `runbooks/${copy.id}`)
        .catch((error: unknown) => console.error(`[runbooks] The copy ${copy.id} has no commit:`, error));
      return copy;
    },
    'amx:runbooks:folder': async (id) => {
      // Without an id the person gets the real folder of their own runbooks; with one, only a copy
      // for viewing, so edits there can't reach the runbook.
      if (id == null) {
        await personalWorkspace.seed();
        return runbooks.ownFolder();
      }
      const folder = runbooks.folderOf(id);
      if (folder === undefined) throw new Error(`The runbook "${id}" is not available.`);
      return viewingCopy(folder);
    },
  });
}
