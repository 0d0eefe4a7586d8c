import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { runSettingsNoList, runSettingsNotJson, runSettingsUnreadable } from '../../shared/i18n/messages.ts';

/** The exit code of a run whose settings file can't be used. */
export const RUN_SETTINGS_EXIT = 78;

const settingsSchema = z.object({ path: z.array(z.string().min(1)).min(1) });

export type RunSettings =
  /** `folders` are where programs are looked for, in this order. */
  | { readonly ok: true; readonly file: string; readonly folders: readonly string[] }
  | { readonly ok: false; readonly file: string; readonly reason: string };

/** Reads the settings file of a run; a relative name starts at the current folder. */
export function readRunSettings(file: string, currentFolder: string): RunSettings {
  const path = resolve(currentFolder, file);
  const refuse = (reason: string) => ({ ok: false, file: path, reason }) as const;
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    return refuse(runSettingsUnreadable({ problem: errorWords(error) }));
  }
  try {
    const settings = settingsSchema.safeParse(JSON.parse(text));
    return settings.success
      ? { ok: true, file: path, folders: settings.data.path }
      : refuse(runSettingsNoList());
  } catch {
    return refuse(runSettingsNotJson());
  }
}
