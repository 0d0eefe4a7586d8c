/*
 * Serves the settings calls for the model, account and local seat behind the steerwright. Each
 * setter applies its value first and calls `modelsChanged` after, so that windows told to read
 * again find the new state. The model and account setters answer with the choice read back from
 * the settings, not with the argument they were given.
 */
import { steerwrightLocalOnlyFromSource } from '../../shared/i18n/messages.ts';
import type { SteerwrightSeatChoice } from '../../shared/records/steerwrightSeat.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { SteerwrightAgent } from './agent.ts';
import type { LocalSeatSetting } from './seat/localSeatSetting.ts';

export interface SeatServices {
  readonly settings: Pick<SettingsStore, 'getSteerwrightModel' | 'getSteerwrightAccount'>;
  readonly steerwright: Pick<SteerwrightAgent, 'applyModelSetting' | 'applyAccountSetting'>;
  /** Absent where this build offers no local seat. */
  readonly localSeat: LocalSeatSetting | undefined;
}

/** `modelsChanged` tells the windows to read the models, the seat and the first run again. */
export function seatHandlers({ settings, steerwright, localSeat }: SeatServices, modelsChanged: () => void) {
  const choice = (): SteerwrightSeatChoice => ({
    model: settings.getSteerwrightModel(),
    accountId: settings.getSteerwrightAccount(),
  });
  const changed = () => {
    modelsChanged();
    return choice();
  };
  return handlers({
    'amx:settings:steerwright-seat:get': choice,
    async 'amx:settings:steerwright-model:set'(model) {
      // Without this await the windows would read, and the answer would hold, a model that may not
      // be applied yet. When it rejects, `modelsChanged` isn't called.
      await steerwright.applyModelSetting(model);
      return changed();
    },
    'amx:settings:steerwright-account:set'(accountId) {
      steerwright.applyAccountSetting(accountId);
      return changed();
    },
    'amx:settings:local-orchestrator:get': () => localSeat?.get() ?? null,
    async 'amx:settings:local-orchestrator:set'(setting) {
      // Reading without a local seat answers null, but writing throws, before any window is told
      // of a change.
      if (localSeat === undefined) throw new Error(steerwrightLocalOnlyFromSource());
      const saved = await localSeat.set(setting);
      modelsChanged();
      return saved;
    },
  });
}
