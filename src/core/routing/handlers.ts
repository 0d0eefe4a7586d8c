/*
 * Binds the channels for the crew's slots, reasoning, speed and pins to CrewModels, passing
 * arguments and answers through unchanged, so checks and refusals are left to the methods behind
 * them.
 */
import { handlers } from '../dispatcher/handlers.ts';
import type { CrewModels } from './crewModels.ts';

export function crewModelHandlers(crewModels: CrewModels) {
  return handlers({
    'amx:models:slots:get': () => crewModels.view(),
    'amx:models:slots:set': (key, slot, isIn) => crewModels.place(key, slot, isIn),
    'amx:models:slots:reset': () => crewModels.reset(),
    'amx:models:reasoning:set': (key, slot, level) => crewModels.think(key, slot, level),
    'amx:models:speed:set': (key, slot, speed) => crewModels.hurry(key, slot, speed),
    'amx:models:pins:get': () => crewModels.pins(),
    'amx:models:pins:set': (pins) => crewModels.pin(pins),
  });
}
