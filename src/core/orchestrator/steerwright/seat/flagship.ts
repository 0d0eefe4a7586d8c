import { CLAUDE_PROVIDER_ID, providerServesRole } from '../../../../shared/providers.ts';
import type { AccountReader, QuotaReader } from '../../../accounts/accountReader.ts';
import type { SessionBinding } from '../../../session/contract.ts';
import type { SettingsStore } from '../../../storage/settings/settingsStore.ts';

/** Opens the words of a turn that no model can serve; whoever sorts failures takes them for a missing sign-in. */
export const NO_SIGNED_IN_MODEL = 'No signed-in model';

export interface FlagshipOptions<Runtime> {
  readonly vault: AccountReader<Runtime>;
  readonly settings: Pick<SettingsStore, 'getSteerwrightAccount' | 'setSteerwrightAccount'>;
  readonly quota: QuotaReader;
  /** The runtime of a provider that has no account. */
  readonly baseRuntime: () => Promise<Runtime>;
}

/** Picks the account that the steerwright's seat stands on. It keeps nothing: every answer is read afresh. */
export class Flagship<Runtime> {
  readonly #options: FlagshipOptions<Runtime>;

  constructor(options: FlagshipOptions<Runtime>) {
    this.#options = options;
  }

  /** What a session on a model of this provider runs on: without an account, the base runtime. */
  async resolveBinding(providerId: string): Promise<SessionBinding<Runtime>> {
    if (providerId === CLAUDE_PROVIDER_ID)
      throw new Error(`${NO_SIGNED_IN_MODEL} can answer your steerwright.`);
    this.#options.settings.setSteerwrightAccount(null);
    return { backend: 'pi', runtime: await this.#options.baseRuntime() };
  }

  /** Whether the account can seat the steerwright now. */
  isEligible(_accountId: string): boolean {
    return false;
  }

  /** Whether a model of this provider can answer the steerwright at all. */
  servesSteerwright(providerId: string): boolean {
    return providerId !== CLAUDE_PROVIDER_ID && providerServesRole(providerId, 'steerwright');
  }

  /** Whether the captain's pick of a model of this provider stands, also while its account only waits. */
  keepsModel(providerId: string): boolean {
    return this.servesSteerwright(providerId);
  }
}
