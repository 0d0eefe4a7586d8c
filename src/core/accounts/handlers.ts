/*
 * Turns requests on the accounts and sign-in channels into calls on the vault, the sign-ins, the
 * saved resets and the quota. Where an account's view is the answer, the change is made first and
 * the view read afterwards, so it shows the new state. Work that may need a person can run through
 * signIns.run, which supplies the bridge for prompts under the window's id; replies and stops
 * arrive through the second set of handlers. Model and quota reads are started without being
 * awaited.
 */
import { accountGone, accountNotRegistered } from '../../shared/i18n/messages.ts';
import type { AccountRecord, AccountView } from '../../shared/records/account.ts';
import { currentActor } from '../actor.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import { whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { AccountVault } from './accountVault.ts';
import type { SavedResets } from './savedResets/savedResets.ts';
import type { AuthInteractionBridge, SignIns } from './signIns.ts';

export interface AccountServices {
  readonly accounts: AccountVault;
  readonly signIns: SignIns;
  readonly savedResets: Pick<SavedResets, 'redeem' | 'setUsedAlone' | 'inBackground'>;
  /** Reads which models an account may use, behind the answer. */
  readonly servedModels: { refresh(accountId: string): Promise<void> };
  /** Reads what the accounts have left, behind the answer. */
  readonly quota: { refreshAfter(reason: 'interval'): Promise<unknown> };
  readonly homeQuota: {
    setKeepGoingOnCredits(accountId: string, on: boolean): void;
    signedIn(accountId: string): void;
  };
}

export function accountHandlers(services: AccountServices) {
  const { accounts, signIns, savedResets, servedModels, quota, homeQuota } = services;
  // The account may have no view by the time it is asked for. The caller passes the message as a
  // function, so it is made just when it is needed: accountNotRegistered after adding, accountGone
  // elsewhere.
  const viewOf = async (accountId: string, gone: () => string): Promise<AccountView> => {
    const view = await accounts.view(accountId);
    if (view === undefined) throw new Error(gone());
    return view;
  };
  /** Signs in for the window that asked, which hears of it under the id that it gave. */
  const signedIn = async (
    work: (bridge: AuthInteractionBridge) => Promise<AccountRecord>,
    signInId: string | undefined,
    gone: () => string,
  ) => {
    const { id } = await signIns.run(work, signInId);
    // homeQuota hears of the sign-in before the view is read, so what it changes on the account at
    // once can still show in the answer.
    homeQuota.signedIn(id);
    const view = await viewOf(id, gone);
    void servedModels.refresh(id);
    void quota.refreshAfter('interval');
    return view;
  };
  const changed = (accountId: string, change: () => void) => {
    change();
    return viewOf(accountId, accountGone);
  };
  return handlers({
    'amx:accounts:providers': () => [...accounts.providers()],
    'amx:accounts:list': async () => [...(await accounts.views())],
    'amx:accounts:add': (providerId, type, options) =>
      signedIn((bridge) => accounts.add(providerId, type, bridge), options?.signInId, accountNotRegistered),
    'amx:accounts:sign-in': (accountId, options) =>
      signedIn((bridge) => accounts.signIn(accountId, bridge), options?.signInId, accountGone),
    'amx:accounts:rename': (accountId, label) => changed(accountId, () => accounts.rename(accountId, label)),
    'amx:accounts:enable': (accountId, enabled) =>
      changed(accountId, () => {
        accounts.setEnabled(accountId, enabled);
        void quota.refreshAfter('interval');
      }),
    'amx:accounts:prefer': (accountId) => changed(accountId, () => accounts.setPin(accountId)),
    'amx:accounts:keep-going-on-credits': (accountId, on) =>
      changed(accountId, () => homeQuota.setKeepGoingOnCredits(accountId, on)),
    'amx:accounts:use-saved-reset': async (accountId, options) => {
      // A request from the steerwright is redeemed without a bridge and answered with what
      // inBackground returns; it does not pass through whilePersonAnswers.
      if (currentActor()?.kind === 'steerwright')
        return { outcome: savedResets.inBackground(accountId, () => savedResets.redeem(accountId)) };
      const use = (bridge?: AuthInteractionBridge) => savedResets.redeem(accountId, bridge);
      // Codex takes as long as its service and the person do, which holds up no other change.
      return whilePersonAnswers(() => (options ? signIns.run(use, options.signInId) : use()));
    },
    'amx:accounts:use-saved-resets': async (accountId, on, options) => {
      const save = (bridge?: AuthInteractionBridge) => savedResets.setUsedAlone(accountId, on, bridge);
      // For the steerwright, just switching on goes to the background. Switching off falls through
      // and is awaited below, without a bridge even when options were given.
      if (on && currentActor()?.kind === 'steerwright') {
        return { ok: true, outcome: savedResets.inBackground(accountId, save) };
      }
      await whilePersonAnswers(() => (on && options ? signIns.run(save, options.signInId) : save()));
      return OK;
    },
    'amx:accounts:disconnect': async (accountId) => {
      const outcome = await accounts.remove(accountId);
      void quota.refreshAfter('interval');
      return { ok: true, ...outcome };
    },
  });
}

export function signInHandlers(signIns: SignIns) {
  return handlers({
    'amx:auth:prompt-reply': (promptId, value) => {
      // A null value becomes undefined, while an empty string is passed on as a reply.
      signIns.reply(promptId, value ?? undefined);
      return OK;
    },
    'amx:auth:stop': (signInId) => {
      signIns.stop(signInId);
      return OK;
    },
  });
}
