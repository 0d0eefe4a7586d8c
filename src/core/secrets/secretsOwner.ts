import type { SecretsAvailability } from '../../shared/records/secretsView.ts';
import type { UseReceipt } from '../../shared/records/secretUse.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { ProtectedSecrets, type ProtectedSecretsOptions, type UseInput } from './protectedSecrets.ts';
import { SecretRequests, type UseIntent } from './secretRequests.ts';
import { historyBytes } from './useJournal.ts';

export interface OpenedSecrets {
  readonly secrets: ProtectedSecrets;
  readonly requests: SecretRequests<UseInput>;
}

export interface SecretsOwnerOptions extends Omit<ProtectedSecretsOptions, 'initialize' | 'custody'> {
  /** Absent on a computer that keeps no secrets. */
  readonly custody: ProtectedSecretsOptions['custody'] | undefined;
  readonly changed: (receipt: UseReceipt, intent: UseIntent) => void;
  readonly beforeUse?: (request: string) => Promise<void>;
  readonly began?: (request: string) => void;
  /** Hears of secrets that were just opened, before anybody uses them. */
  readonly opened: (opened: OpenedSecrets) => void;
}

/** What whoever asks for a secret can do then. */
export const NOT_REACHED =
  'Secrets can not be reached now. Ask the user to look at Settings, Secrets; then ask again.';

export type NotReady = Exclude<SecretsAvailability, 'available'>;

/** Opens the secrets when they are first needed, keeps them, and lets them go when the system's store no longer holds their key. */
export class SecretsOwner {
  readonly #options: SecretsOwnerOptions;
  readonly #open: (initialize: boolean) => Promise<OpenedSecrets | NotReady>;
  readonly #turns = new QueueOfOne();
  #kept: OpenedSecrets | undefined;

  constructor(options: SecretsOwnerOptions) {
    this.#options = options;
    // Whoever only looks must neither make a root nor keep one from being made.
    this.#open = singleFlight((initialize) => this.#turns.run(() => this.#openNow(initialize)));
  }

  get isOffered(): boolean {
    return this.#options.custody !== undefined;
  }

  /** Whether anything was ever used here, told without opening it. */
  get hasHistory(): boolean {
    return this.isOffered && historyBytes(this.#options.dir) > 0;
  }

  /** What is open, without asking the system's store. */
  get current(): OpenedSecrets | undefined {
    return this.#kept;
  }

  /** The opened secrets, or why there are none. `initialize` makes them where they were never used. */
  async ready(initialize = false): Promise<OpenedSecrets | NotReady> {
    const kept = this.#kept;
    if (!kept) return this.#open(initialize);
    const status = await kept.secrets.status();
    if (status === 'available') return kept;
    // A locked or silent store says nothing about whether the key is still the same.
    if (status === 'locked' || status === 'unavailable' || status === 'not-enabled') return status;
    if (this.#kept === kept) {
      kept.requests.close({ told: true });
      this.letGo();
    }
    return this.#open(initialize);
  }

  /** Opens the secrets without the saved decisions, which were lost or changed. Only the captain's own word leads here. */
  beginAnew(): Promise<OpenedSecrets | NotReady> {
    return this.#turns.run(() => this.#openNow(false, true));
  }

  letGo(): void {
    this.#kept?.requests.close();
    this.#kept?.secrets.close();
    this.#kept = undefined;
  }

  async #openNow(initialize: boolean, withoutDecisions = false): Promise<OpenedSecrets | NotReady> {
    if (this.#kept) return this.#kept;
    const { custody, changed, beforeUse, began, opened, now } = this.#options;
    if (!custody) return 'not-enabled';
    const secrets = await ProtectedSecrets.open({
      ...{ ...this.#options, custody, initialize, withoutDecisions },
    });
    if (typeof secrets === 'string') return secrets;
    const requests = new SecretRequests({
      ...{ backend: secrets, now, changed },
      ...(beforeUse && { beforeUse }),
      ...(began && { began }),
    });
    const kept = { secrets, requests };
    this.#kept = kept;
    opened(kept);
    return kept;
  }
}
