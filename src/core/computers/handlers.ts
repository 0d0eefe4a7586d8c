import { handlers } from '../dispatcher/handlers.ts';
import { sayOfThisChange, whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { ComputersArea } from './createComputers.ts';

export function computerHandlers({
  computersView,
  keptRunning,
}: Pick<ComputersArea, 'computersView' | 'keptRunning'>) {
  return handlers({
    'amx:computers:resources': () => computersView.read(),
    'amx:automation:kept': () => keptRunning.list(),
    // A command may take its time, and holds up no other change.
    'amx:automation:kept-check': (id) => whilePersonAnswers(() => keptRunning.check(id)),
    'amx:automation:kept-remove': (id) => whilePersonAnswers(() => keptRunning.remove(id, sayOfThisChange)),
    'amx:automation:kept-forget': (id) => keptRunning.forget(id, sayOfThisChange),
  });
}
