import { z } from 'zod';
import type { Setting } from '../storage/settings/setting.ts';

/** Whether the system shows a notice when a card comes up. */
export const NOTIFICATIONS: Setting<boolean> = { key: 'notifications', schema: z.boolean(), fallback: true };
