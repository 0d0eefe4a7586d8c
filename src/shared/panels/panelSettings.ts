import { ACTIONS } from '../actions/catalog.ts';
import type { InvokeChannel } from '../ipc.ts';
import { type PanelSettingName, type PanelSettingValues, panelSettingValuesSchema } from './settingNames.ts';

/** What a panel is told of the settings that it names, each read once through `read`. */
export async function panelSettingsNow(
  names: readonly PanelSettingName[],
  read: (channel: InvokeChannel) => unknown,
): Promise<PanelSettingValues> {
  const values = await Promise.all(
    [...new Set(names)].map(async (name) => {
      const { current, readValue } = ACTIONS[name];
      return [name, readValue(await read(current))];
    }),
  );
  return panelSettingValuesSchema.parse(Object.fromEntries(values));
}
