import type { ActionLine } from '../actions/actionLine.ts';
import { ACTIONS } from '../actions/catalog.ts';
import type { InvokeChannel } from '../ipc.ts';
import { type PanelSettingName, type PanelSettingValues, panelSettingValuesSchema } from './settingNames.ts';

/**
 * What a panel is told of the settings that it names, each read once through `read`. A setting that this build doesn't have
 * is left out.
 */
export async function panelSettingsNow(
  names: readonly PanelSettingName[],
  read: (channel: InvokeChannel) => unknown,
): Promise<PanelSettingValues> {
  const lines: Readonly<Record<string, ActionLine>> = ACTIONS;
  const values = await Promise.all(
    [...new Set(names)].map(async (name) => {
      const line = lines[name];
      return line ? [[name, line.readValue(await read(line.current))]] : [];
    }),
  );
  return panelSettingValuesSchema.parse(Object.fromEntries(values.flat()));
}
