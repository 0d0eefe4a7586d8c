/*
 * Holds the steerwright's seat setting with what is needed to choose for it. One read gathers the
 * seat, the models, the accounts and the local model, and both the first load and every saved
 * choice use that same read.
 */
import type { AccountView } from '../../../../shared/records/account.ts';
import type { ModelSlotsView } from '../../../../shared/records/modelSlotsView.ts';
import type {
  LocalOrchestratorSetting,
  SteerwrightSeatChoice,
} from '../../../../shared/records/steerwrightSeat.ts';
import { type HeldSetting, useSettingSave } from '../../settingRows/useSettingSave.ts';

/** What the steerwright thinks with, and what it could. */
export interface SteerwrightSeatFacts {
  readonly seat: SteerwrightSeatChoice;
  readonly models: ModelSlotsView;
  readonly accounts: readonly AccountView[];
  /** Null where this build offers no local model. */
  readonly local: LocalOrchestratorSetting | null;
}

export interface HeldSeat extends HeldSetting<SteerwrightSeatFacts> {
  readonly choose: (request: () => Promise<unknown>) => Promise<boolean>;
}

export function useSteerwrightSeat(): HeldSeat {
  // A change to the models reads all four facts again, since the models that can be chosen are
  // among them.
  const setting = useSettingSave(readSeat, {
    follow: ({ refresh }) => ambrovex.models.onChanged(() => void refresh()),
  });
  return {
    ...setting,
    choose: (request) =>
      setting.save(async () => {
        // The request comes first, so the facts read after it include the choice just made.
        await request();
        return readSeat();
      }),
  };
}

async function readSeat(): Promise<SteerwrightSeatFacts> {
  // The four reads run side by side. If one fails the whole read fails, so the facts are never
  // partly filled.
  const [seat, models, accounts, local] = await Promise.all([
    ambrovex.settings.getSteerwrightSeat(),
    ambrovex.models.slots.get(),
    ambrovex.accounts.list(),
    ambrovex.settings.getLocalOrchestrator(),
  ]);
  return { seat, models, accounts, local };
}
