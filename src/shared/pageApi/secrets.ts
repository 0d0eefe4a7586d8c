import type { PageNames } from './pageNames.ts';

export const secrets = {
  action: 'amx:secrets:action',
  approvals: 'amx:secrets:approvals',
  bring: 'amx:secrets:bring',
  decide: 'amx:secrets:decide',
  enroll: 'amx:secrets:enroll',
  export: 'amx:secrets:export',
  history: 'amx:secrets:history',
  keep: 'amx:secrets:keep',
  put: 'amx:secrets:put',
  view: 'amx:secrets:view',
} as const satisfies PageNames;
