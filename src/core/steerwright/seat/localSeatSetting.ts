import { newestAnswer } from '../../../shared/common/newestAnswer.ts';
import { steerwrightLocalSeated } from '../../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { LocalOrchestratorSetting } from '../../../shared/records/steerwrightSeat.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import {
  LOCAL_ORCHESTRATOR,
  type LocalOrchestrator,
  localOrchestratorOf,
  refuseNoAddress,
  refuseNoAnswer,
} from './localSeat.ts';

export interface LocalSeatSettingOptions {
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  /** Where the seat keeps its models file. */
  readonly folder: string;
  readonly seat: (local: LocalOrchestrator | undefined) => Promise<void>;
  readonly emit: (event: ZwEvent) => void;
  /** Readies the program for a first message on such a seat. */
  readonly warmUp?: (() => void) | undefined;
}

/** The person's choice of a local endpoint, which a run from source offers. */
export class LocalSeatSetting {
  readonly #options: LocalSeatSettingOptions;
  readonly #newest = newestAnswer();

  constructor(options: LocalSeatSettingOptions) {
    this.#options = options;
  }

  get(): LocalOrchestratorSetting {
    return this.#options.settings.get(LOCAL_ORCHESTRATOR);
  }

  async set(setting: LocalOrchestratorSetting): Promise<LocalOrchestratorSetting> {
    refuseNoAddress(setting);
    const counts = this.#newest.begin();
    await refuseNoAnswer(setting);
    // Whoever chose again while the server was asked chose otherwise.
    if (!counts()) return this.get();
    this.#options.settings.set(LOCAL_ORCHESTRATOR, setting);
    await this.apply();
    return this.get();
  }

  /** Seats the steerwright where the setting says, and tells Activity where that is. */
  async apply(): Promise<void> {
    const { folder, seat, emit, warmUp } = this.#options;
    const local = localOrchestratorOf(this.get(), folder);
    if (local) {
      warmUp?.();
      const { modelName: model, host } = local;
      emit({ type: 'steerwright_note', text: steerwrightLocalSeated({ model, host }) });
    }
    await seat(local);
  }
}
