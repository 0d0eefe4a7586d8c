/*
 * Turns each new quota snapshot into what people and waiting work notice: sign-in cards, notes
 * about credits, a look at saved resets and a sweep of the gates. The followers are handed out as
 * one object for the caller to run, and the two other methods answer a person's own action between
 * readings. Both paths meet in the account vault, which is told when credits are available, and in
 * the quota service, which is restamped when that may alter how the accounts stand.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import type { QuotaSnapshotView } from '../../shared/records/quota.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { CardService } from '../cards/cardService.ts';
import type { CrewStarting } from '../crew/crewCore.ts';
import type { QuotaFollowers } from '../fanOuts.ts';
import type { SteerwrightAgent } from '../steerwright/agent.ts';
import { CreditsWatch, creditsAnswer } from './creditsWatch.ts';
import type { QuotaService } from './quotaService.ts';
import { needsReauthCardId, syncNeedsReauthCards } from './signInCards.ts';

export interface HomeQuotaGround {
  readonly quota: QuotaService;
  readonly accounts: Pick<AccountVault, 'get' | 'noteCreditsAvailable' | 'setKeepGoingOnCredits'>;
  readonly cards: Pick<CardService, 'snapshot' | 'hostCards'>;
  readonly steerwright: Pick<SteerwrightAgent, 'onQuotaRefreshed'>;
  readonly supervisor: { readonly members: { readonly starting: Pick<CrewStarting, 'sweepGates'> } };
  /** Weighs whether a spent account uses one of its saved resets. */
  readonly resetWeigher: { look(): void };
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What the home makes of the readings: cards, notes, and work that goes on. */
export function createHomeQuota(ground: HomeQuotaGround) {
  const { quota, accounts, cards, steerwright, supervisor, resetWeigher, broadcastEvent } = ground;
  // Starts from the snapshot known at creation, so the first comparison is made against that one,
  // if there is any.
  const credits = new CreditsWatch(quota.latest());
  const labelOf = (accountId: string) => accounts.get(accountId)?.label;
  /** Answers a line for each change. */
  const noteCredits = (snapshot: QuotaSnapshotView): readonly string[] => {
    const { available, lines } = credits.compare(snapshot);
    // The filter also does the work: it tells the vault of each account with credits and keeps
    // those for which the vault answers true. However many remain, one restamp follows.
    const ended = available.filter((accountId) => accounts.noteCreditsAvailable(accountId));
    if (ended.length > 0) quota.restamp();
    return lines;
  };
  const followers: QuotaFollowers<QuotaSnapshotView> = {
    syncNeedsReauthCards: (snapshot) => syncNeedsReauthCards(snapshot, cards, labelOf),
    readCreditCards: (snapshot) => {
      for (const text of noteCredits(snapshot)) broadcastEvent({ type: 'steerwright_note', text });
    },
    readSavedResets: () => resetWeigher.look(),
    onQuotaRefreshed: () => steerwright.onQuotaRefreshed(),
    sweepGates: (now) => supervisor.members.starting.sweepGates(now),
  };
  const homeQuota = {
    followers: () => followers,
    /** What asked for a sign-in has it, whether or not the next reading works. */
    signedIn(accountId: string): void {
      // The card goes at once, without waiting for a read, which might fail for some other reason.
      quota.noteSignedIn(accountId);
      cards.hostCards.clearAuthDecisionCard(needsReauthCardId(accountId));
    },
    setKeepGoingOnCredits(accountId: string, on: boolean): void {
      // Stored first, so that the vault already knows the new choice when it hears of the credits
      // below.
      accounts.setKeepGoingOnCredits(accountId, on);
      // Before the first snapshot there is no row, and then just the switch is stored.
      const row = quota.latest()?.providers.find((one) => one.accountId === accountId);
      // Only the switch was missing.
      if (on && row && creditsAnswer(row)) accounts.noteCreditsAvailable(accountId);
      // Needed for turning the switch off as well, as the snapshot shown was stamped under the
      // former choice.
      quota.restamp();
    },
  };
  return { homeQuota };
}
