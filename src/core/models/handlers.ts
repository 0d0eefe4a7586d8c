/*
 * Answers requests to read the levels or change a model's place in them; a change is announced
 * before the new view is returned.
 */
import { accountNoModel } from '../../shared/i18n/messages.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { ModelSlots } from './modelSlots.ts';

export interface ModelServices {
  readonly modelSlots: ModelSlots;
}

/** `modelsChanged` tells the windows to read the levels again. */
export function modelHandlers({ modelSlots }: ModelServices, modelsChanged: () => void) {
  return handlers({
    'amx:models:slots:get': () => modelSlots.view(),
    'amx:models:slots:set'(key, slot, isIn) {
      // Only adding needs a listed model, so one no longer listed can still be removed.
      if (isIn && !modelSlots.lists(key)) throw new Error(accountNoModel({ model: key }));
      modelSlots.setSlotMembership(key, slot, isIn);
      modelsChanged();
      return modelSlots.view();
    },
  });
}
