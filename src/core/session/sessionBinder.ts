// Waits for crewmates on accounts of their own.

import type { SessionBinding } from './contract.ts';

export interface SessionBinderOptions<Runtime> {
  /** The runtime built from one account's store; rejects when that store can't be read. */
  readonly runtimeFor: (accountId: string) => Promise<Runtime>;
  /** The runtime of no account. */
  readonly baseRuntime: Runtime;
}

/** Binds in-process sessions to the accounts that serve them. */
export class SessionBinder<Runtime> {
  readonly #options: SessionBinderOptions<Runtime>;

  constructor(options: SessionBinderOptions<Runtime>) {
    this.#options = options;
  }

  /** Without an account the binding carries the base runtime. */
  async bind(accountId?: string): Promise<SessionBinding<Runtime>> {
    if (accountId === undefined) return { backend: 'pi', runtime: this.#options.baseRuntime };
    return { backend: 'pi', runtime: await this.#options.runtimeFor(accountId), accountId };
  }
}
