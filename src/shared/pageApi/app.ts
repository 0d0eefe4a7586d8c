import type { PageNames } from './pageNames.ts';

export const app = {
  chooseFile: 'amx:app:choose-file',
  chooseFolder: 'amx:app:choose-folder',
  fence: 'amx:app:fence',
  firstRun: 'amx:app:first-run',
  healthcheck: 'amx:app:healthcheck',
  noteCrewWord: 'amx:app:note-crew-word',
  openExternal: 'amx:app:open-external',
  openRunbookFolder: 'amx:app:open-runbook-folder',
  purgeTaskData: 'amx:retention:purge',
  quit: 'amx:app:quit',
  reset: 'amx:reset:start',
  resetScope: 'amx:reset:scope',
  restartCommand: 'amx:app:restart-command',
  startHere: 'amx:app:start-here',
} as const satisfies PageNames;
