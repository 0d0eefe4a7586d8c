import { randomUUID } from 'node:crypto';
import { CLAUDE_PROVIDER_ID, providerOf } from '../../shared/providers.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { FileModels } from '../accounts/fileModels.ts';
import { type BindingGround, sessionBinding } from '../accounts/sessionBinding.ts';
import type { AuthInteractionBridge } from '../accounts/signIns.ts';
import { singleFlight } from '../common/singleFlight.ts';
import type { ModelRef, SessionBinding } from '../session/contract.ts';

export interface OwnAccountsOptions extends BindingGround {
  readonly accounts: Pick<AccountVault, 'add' | 'binding' | 'list' | 'runtimeFor' | 'servesSync' | 'views'>;
  readonly fileModels: Pick<FileModels, 'list'>;
  /** Whether the person's Claude client is signed in on this computer. */
  readonly hasClaudeLogin: () => Promise<boolean>;
  /** What this computer is called. */
  readonly computer: string;
}

/** What serves a conversation on this computer: its own accounts, and nothing of its home's. */
export class OwnAccounts {
  readonly #options: OwnAccountsOptions;
  readonly #adopted = singleFlight(() => this.#adopt());

  constructor(options: OwnAccountsOptions) {
    this.#options = options;
  }

  /** Rejects in words, which the home shows, where nothing here serves the model's provider. */
  async bind({ model }: { readonly model: ModelRef }): Promise<SessionBinding> {
    const { accounts, fileModels, computer } = this.#options;
    const { provider, id } = model;
    const accountId = (await this.#serving(provider)) ?? (await this.#adoptedFor(provider));
    if (accountId !== undefined) return sessionBinding(this.#options, accountId, provider);
    if (fileModels.list().some((one) => one.provider === provider && one.id === id)) {
      return sessionBinding(this.#options, null, provider);
    }
    const name = providerOf(provider)?.name ?? provider;
    const isHeld = accounts.list(provider).length > 0;
    throw new Error(
      isHeld
        ? `No account for ${name} on ${computer} can work now.`
        : `${computer} has no account for ${name}, so no crewmate can use its models there.`,
    );
  }

  async #serving(provider: string): Promise<string | undefined> {
    const { accounts } = this.#options;
    // How they stand is read at the first look.
    await accounts.views();
    return accounts.list(provider).find(({ id, enabled }) => enabled && accounts.servesSync(id))?.id;
  }

  /** The login of the person's own client is taken over as it is. Nobody is here to sign in. */
  async #adoptedFor(provider: string): Promise<string | undefined> {
    const { accounts, hasClaudeLogin } = this.#options;
    if (provider !== CLAUDE_PROVIDER_ID || accounts.list(provider).length > 0) return undefined;
    return (await hasClaudeLogin()) ? this.#adopted(undefined) : undefined;
  }

  async #adopt(): Promise<string> {
    const nobody = async () => {
      throw new Error('Nobody is at this computer to sign in.');
    };
    const bridge: AuthInteractionBridge = {
      signInId: randomUUID(),
      stopped: new AbortController().signal,
      prompt: nobody,
      notify: () => {},
      openExternal: nobody,
    };
    return (await this.#options.accounts.add(CLAUDE_PROVIDER_ID, 'oauth', bridge)).id;
  }
}
