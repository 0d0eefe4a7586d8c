import type { CoreInvokeChannel, InvokeRequest, InvokeResponse } from '../../../shared/ipc.ts';
import type { HandlersFor } from '../../dispatcher/handlers.ts';
import type { Setting } from './setting.ts';
import type { SettingsStore } from './settingsStore.ts';

type GetChannel<Name extends string> = Extract<CoreInvokeChannel, `amx:settings:${Name}:get`>;
type SetChannel<Name extends string> = Extract<CoreInvokeChannel, `amx:settings:${Name}:set`>;

/** The names whose two channels take and answer the setting's value and nothing else. */
type SettingName = {
  [Channel in CoreInvokeChannel]: Channel extends `amx:settings:${infer Name}:get`
    ? InvokeRequest<SetChannel<Name>> extends [InvokeResponse<Channel> & InvokeResponse<SetChannel<Name>>]
      ? Name
      : never
    : never;
}[CoreInvokeChannel];

/**
 * Answers `amx:settings:<name>:get` and `amx:settings:<name>:set` for a setting, as a part of its owner's handlers:
 * `handlers({ ...settingHandlers(settings, 'notifications', NOTIFICATIONS), … })`.
 */
export function settingHandlers<Name extends SettingName>(
  settings: Pick<SettingsStore, 'get' | 'set'>,
  name: Name,
  setting: Setting<InvokeResponse<GetChannel<Name>>>,
): HandlersFor<GetChannel<Name> | SetChannel<Name>>;
export function settingHandlers<Value>(
  settings: Pick<SettingsStore, 'get' | 'set'>,
  name: string,
  setting: Setting<Value>,
): unknown {
  return {
    [`amx:settings:${name}:get`]: () => settings.get(setting),
    [`amx:settings:${name}:set`]: (value: Value) => {
      settings.set(setting, value);
      return settings.get(setting);
    },
  };
}
