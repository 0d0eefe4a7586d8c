import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import { summaryPointSchema } from '../records/summaryPoint.ts';

const enabled = z.object({ enabled: z.boolean() });

/**
 * The app's settings that a panel may read, with what it is told of each. They are lines of the action catalog by their
 * names; this module stands apart from the catalog, so that a request can name them without loading it.
 */
export const panelSettingValuesSchema = z
  .object({
    theme: z.object({ theme: z.string() }),
    font: z.object({
      app: z.string().optional(),
      code: z.string().optional(),
      reading: z.string().optional(),
    }),
    'window-wash': z.object({ strength: z.number() }),
    'window-size': z.object({ size: z.number() }),
    'crew-model-names': z.object({ on: z.boolean() }),
    'ambient-music': z.object({ on: z.boolean(), style: z.string(), volume: z.number() }),
    notifications: enabled,
    'cost-limit': enabled,
    'summary-point': z.object({ point: summaryPointSchema }),
    'personal-resources': enabled,
    'panels-switch': enabled,
  })
  .partial();
export type PanelSettingValues = z.infer<typeof panelSettingValuesSchema>;

export const PANEL_SETTING_NAMES = fieldNames(panelSettingValuesSchema.shape);
export type PanelSettingName = (typeof PANEL_SETTING_NAMES)[number];

export const panelSettingNamesSchema = z
  .array(z.enum(PANEL_SETTING_NAMES))
  .min(1)
  .max(PANEL_SETTING_NAMES.length)
  .refine((names) => new Set(names).size === names.length, 'Name each setting once.');
