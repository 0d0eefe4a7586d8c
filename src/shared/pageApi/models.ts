import type { PageNames } from './pageNames.ts';

export const models = {
  slots: {
    get: 'amx:models:slots:get',
    set: 'amx:models:slots:set',
  },
  onChanged: 'amx:models:changed',
} as const satisfies PageNames;
