import { z } from 'zod';
import type { Setting } from '../storage/settings/setting.ts';

/** Whether a task asks before it spends more than the usual limit, where neither it nor its project has one. */
export const COST_LIMIT: Setting<boolean> = { key: 'cost-limit', schema: z.boolean(), fallback: true };
