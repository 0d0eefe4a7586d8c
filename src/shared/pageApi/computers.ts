import type { PageNames } from './pageNames.ts';

export const computers = { resources: 'amx:computers:resources' } as const satisfies PageNames;
