import { isSafeCardHref } from '../../shared/cardMarkup/links.ts';
import { contractChange } from '../../shared/contract/contractChanges.ts';
import { corePageClosed, coreSignInPageClosed, coreSignInUpdateThere } from '../../shared/i18n/messages.ts';
import type { WaitingSignIn } from '../accounts/signIns.ts';
import { askedFromAView, askingViewHas } from '../actor.ts';
import type { CoreEventSink } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import { SignInReturns } from './signInReturns.ts';

/** The contract change of a view that can hand a sign-in's answer back to the computer that waits for it. */
const SIGN_IN_RETURN = contractChange('sign-in-return');

/** Opens outside pages where the captain looks, which need not be this computer. */
export interface PageOpener {
  openPage(url: string): Promise<void>;
  openSignInPage(url: string, signIn?: WaitingSignIn): Promise<void>;
  /** The sign-ins whose page opened on another computer. */
  readonly signInReturns: SignInReturns;
}

/** Whether the app may hand an address to the system to open. */
export function isAllowedOpenExternalUrl(address: string): boolean {
  return isSafeCardHref(address);
}

export function createPageOpener(
  host: Pick<HostCapabilities, 'app' | 'openExternal'>,
  emit: CoreEventSink,
): PageOpener {
  const opensHere = () => host.app.ownWindow && !askedFromAView();
  const openPage = async (url: string) => {
    if (!isAllowedOpenExternalUrl(url)) throw new Error(corePageClosed());
    if (opensHere()) await host.openExternal(url);
    else emit('amx:app:open-page', { url });
  };
  const signInReturns = new SignInReturns();
  return {
    openPage,
    signInReturns,
    async openSignInPage(url, signIn) {
      if (!isAllowedOpenExternalUrl(url)) throw new Error(coreSignInPageClosed());
      if (signIn === undefined || opensHere()) return openPage(url);
      if (askedFromAView() && !askingViewHas(SIGN_IN_RETURN)) throw new Error(coreSignInUpdateThere());
      const id = signInReturns.await(signIn, (ended) => emit('amx:app:sign-in-ended', { id: ended }));
      emit('amx:app:sign-in-page', { url, id, port: signIn.port });
    },
  };
}
