import { runbookFolderElsewhere, runbookFolderNotOpened } from '../../shared/i18n/messages.ts';
import { type OpenPage, openOutside } from '../openOutside.ts';
import type { Shell } from '../shell.ts';
import { hostHandlers, OK } from './hostHandlers.ts';

export interface AppHandlersOptions {
  readonly shell: Shell;
  readonly openPage: OpenPage;
  /** Opens a folder or file of this computer; rejects when the system could not. */
  readonly openPath: (path: string) => Promise<void>;
  /** Sends the events that still collect. */
  readonly flushEvents: () => void;
  readonly quit: () => void;
}

export function appHandlers(options: AppHandlersOptions) {
  const { shell, openPage, openPath, flushEvents, quit } = options;
  return hostHandlers({
    // Answers and pushes reach a page in the order they were sent.
    'amx:app:fence': async () => {
      await shell.heard();
      flushEvents();
      return OK;
    },
    'amx:app:open-external': async (_window, address) => {
      await openOutside(address, openPage);
      return OK;
    },
    'amx:app:open-runbook-folder': async (_window, runbookId) => {
      if (shell.thisMac().role === 'view') throw new Error(runbookFolderElsewhere());
      const folder = await shell.dispatch('amx:runbooks:folder', [runbookId]);
      await openPath(folder).catch(() => {
        throw new Error(runbookFolderNotOpened());
      });
      return OK;
    },
    'amx:app:quit': () => {
      // The answer leaves before the windows go.
      setImmediate(quit);
      return OK;
    },
    'amx:app:restart-command': () => shell.restartCommand(),
    'amx:app:start-here': () => shell.startHere(),
    'amx:devices:join': (_window, link) => shell.join(link),
    'amx:devices:leave': async () => {
      await shell.leave();
      return OK;
    },
    'amx:devices:this-mac': () => shell.thisMac(),
  });
}
