import { z } from 'zod';

/** A model as sessions and accounts name it. */
export const servedModelSchema = z.object({ provider: z.string().min(1), id: z.string().min(1) });

/** What the steerwright thinks with; nothing chosen leaves the app to pick from the person's accounts. */
export const steerwrightSeatSchema = z.object({
  model: servedModelSchema.nullable(),
  accountId: z.string().nullable(),
});
export type SteerwrightSeatChoice = z.infer<typeof steerwrightSeatSchema>;

/** A local model that seats the steerwright on a run from source. */
export const localOrchestratorSettingSchema = z.object({
  enabled: z.boolean(),
  /** The address of its chat completions, such as "http://127.0.0.1:11434/v1". */
  endpoint: z.string().max(2048),
  model: z.string().max(256),
});
export type LocalOrchestratorSetting = z.infer<typeof localOrchestratorSettingSchema>;

export const DEFAULT_LOCAL_ORCHESTRATOR_SETTING: LocalOrchestratorSetting = {
  enabled: false,
  endpoint: '',
  model: '',
};
