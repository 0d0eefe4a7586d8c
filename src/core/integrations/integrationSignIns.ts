import {
  integrationNoSignIn,
  integrationSignInCancelled,
  integrationSignInWaits,
} from '../../shared/i18n/messages.ts';
import type { IntegrationsView } from '../../shared/integrations/integrationsView.ts';
import type { WaitingSignIn } from '../accounts/signIns.ts';
import { orAborted } from '../common/orAborted.ts';

/** Opens a provider's page where the captain looks; `port` is where this computer waits for the way back. */
export type OpensSignInPage = (url: string, port?: number) => Promise<void>;

/** Runs one sign-in, whose page the captain sees. Its signal aborts once they cancel it. */
export type RunsSignIn = <Result>(
  signIn: (signal: AbortSignal, opens: OpensSignInPage) => Promise<Result>,
) => Promise<Result>;

export interface IntegrationSignInsHost {
  readonly openSignInPage: (url: string, signIn?: WaitingSignIn) => Promise<void>;
  readonly changed: () => void;
}

interface Waiting {
  readonly name: string;
  readonly stop: AbortController;
  page?: { readonly url: string; readonly open: () => Promise<void> };
}

/** The one sign-in to an outside service that waits in the captain's browser. */
export class IntegrationSignIns {
  readonly #host: IntegrationSignInsHost;
  #waiting: Waiting | undefined;

  constructor(host: IntegrationSignInsHost) {
    this.#host = host;
  }

  get view(): Pick<IntegrationsView, 'signingIn'> {
    if (this.#waiting === undefined) return {};
    const { name, page } = this.#waiting;
    return { signingIn: { name, ...(page && { page: page.url }) } };
  }

  /** Fails at once when it is cancelled, whatever the work still does. */
  async run<Result>(
    name: string,
    signIn: (signal: AbortSignal, opens: OpensSignInPage) => Promise<Result>,
  ): Promise<Result> {
    if (this.#waiting) throw new Error(integrationSignInWaits({ name: this.#waiting.name }));
    const waiting: Waiting = { name, stop: new AbortController() };
    const over = new AbortController();
    this.#waiting = waiting;
    this.#host.changed();
    const { signal } = waiting.stop;
    const opens: OpensSignInPage = async (url, port) => {
      signal.throwIfAborted();
      const open = () =>
        this.#host.openSignInPage(url, port === undefined ? undefined : { port, ended: over.signal });
      waiting.page = { url, open };
      this.#host.changed();
      await open();
    };
    try {
      return await orAborted(signIn(signal, opens), signal);
    } catch (error) {
      throw signal.aborted ? new Error(integrationSignInCancelled()) : error;
    } finally {
      over.abort();
      this.#waiting = undefined;
      this.#host.changed();
    }
  }

  cancel(): void {
    this.#waiting?.stop.abort();
  }

  /** Opens the page once more, for a captain who closed it. */
  async openPage(): Promise<void> {
    if (this.#waiting?.page === undefined) throw new Error(integrationNoSignIn());
    await this.#waiting.page.open();
  }
}
