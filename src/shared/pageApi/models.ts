import type { PageNames } from './pageNames.ts';

export const models = {
  slots: {
    get: 'amx:models:slots:get',
    set: 'amx:models:slots:set',
    reset: 'amx:models:slots:reset',
  },
  setReasoning: 'amx:models:reasoning:set',
  setSpeed: 'amx:models:speed:set',
  pins: {
    get: 'amx:models:pins:get',
    set: 'amx:models:pins:set',
  },
  onChanged: 'amx:models:changed',
} as const satisfies PageNames;
