/*
 * Binds each amx:decisions channel to one method of a DecisionModels instance, passing the
 * arguments straight on and answering with what the method returns.
 */
import { handlers } from '../dispatcher/handlers.ts';
import type { DecisionModels } from './decisionModels.ts';

export function decisionHandlers(models: DecisionModels) {
  return handlers({
    'amx:decisions:get': () => models.view(),
    'amx:decisions:set': (chosen) => models.choose(chosen),
    'amx:decisions:use': (change) => models.setUse(change),
    'amx:decisions:key:set': (id, key) => models.setKey(id, key),
    'amx:decisions:key:remove': (id) => models.removeKey(id),
  });
}
