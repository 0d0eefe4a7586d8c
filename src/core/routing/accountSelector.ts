/*
 * Chooses which of a provider's accounts a task runs on, and gathers the facts behind the choice
 * for the record. Picks go through #pick, which sets aside withheld accounts, prefers those that
 * list the model, scores the rest by their quota row and hands them to selectAccount. A pick
 * writes nothing by itself: it carries the functions record and selected, which the caller runs
 * once the pick is used. The times of selection feed into later picks, through a map filled from
 * the record at first use.
 */
import { allowanceSpent } from '../../shared/allowance/bands.ts';
import type { AccountRecord } from '../../shared/records/account.ts';
import type { QuotaProviderView } from '../../shared/records/quota.ts';
import type { AccountReader, WithheldReason } from '../accounts/accountReader.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import { allowanceOf } from '../quota/modelsCatalog.ts';
import type { Quota } from '../quota/quota.ts';
import type { ModelRef } from '../session/contract.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import { boundsOn, NO_PLACED_WORK, type PlacedWork, type PlacedWorkScores } from './placedWorkScores.ts';
import type { AccountPick, TaskAccounts } from './routing.ts';
import { type AccountCandidate, selectAccount } from './selectAccount.ts';

export interface AccountSelectorOptions {
  readonly pool: Pick<
    AccountReader<unknown>,
    'list' | 'get' | 'connectedSync' | 'withheldReason' | 'pinnedAccount' | 'onChange'
  > &
    Pick<AccountVault, 'modelsOf'>;
  /**
   * While latest answers nothing, candidates go unscored and no account counts as spent by its
   * figures.
   */
  readonly quota: Pick<Quota, 'latest'>;
  /** The account that the steerwright thinks with. */
  readonly flagshipAccountId: () => string | null;
  readonly decisions: Pick<DecisionStore, 'recordAccount' | 'accountsLastChosen' | 'providerServed'>;
  readonly placedWork: Pick<PlacedWorkScores, 'score'>;
  readonly readPlaced: () => Promise<PlacedWork>;
  readonly now: () => number;
}

/** What keeps an account from serving, as a decision's record words it. */
const WITHHELD_WORDS: Readonly<Record<WithheldReason, string>> = {
  signed_out: 'signed out',
  needs_reauth: 'needs sign in',
  refused: 'refused by its provider',
  no_headroom: 'exhausted, as its provider said',
  unreadable: 'its sign-in cannot be read',
  client_missing: 'its client is not installed',
  client_outdated: 'its client is too old',
};

/** A conversation can't go on with these; with any other it waits, or its opening says what is wrong. */
const ENDS_AN_ACCOUNT: ReadonlySet<WithheldReason> = new Set(['signed_out', 'refused', 'needs_reauth']);

/** Picks the account that serves a task among its provider's, and writes down why. */
export class AccountSelector implements TaskAccounts {
  readonly #options: AccountSelectorOptions;
  #lastSelected: Map<string, number> | undefined;
  /**
   * The identity of this object carries the meaning: it is replaced when the described state
   * changes, so holders can compare by reference.
   */
  #serving: { readonly is: string } = { is: '' };
  /** Counts the changes of what the accounts list. */
  #lists = 0;

  constructor(options: AccountSelectorOptions) {
    this.#options = options;
    // A change of the kind cut-off doesn't move the counter, so servingState answers a new object
    // for it only if an account's own entry changed too.
    options.pool.onChange(({ what }) => {
      if (what !== 'cut-off') this.#lists += 1;
    });
  }

  async selectForSpawn(taskId: string, providerId: string, modelId?: string): Promise<string | undefined> {
    const { accountId, record, selected } = await this.pickForSpawn(taskId, providerId, modelId);
    // Both effects run before the answer goes out, so a later pick already finds the time that
    // this one has set.
    record();
    selected();
    return accountId;
  }

  async pickForSpawn(taskId: string, providerId: string, modelId?: string): Promise<AccountPick> {
    const { pool, readPlaced } = this.#options;
    // Placed work is read asynchronously, and not at all for a provider without accounts, where
    // #pick answers no account whatever the figures are.
    const placed = pool.list(providerId).length > 0 ? await readPlaced() : NO_PLACED_WORK;
    return this.#pick(taskId, providerId, modelId, placed);
  }

  /**
   * Answers the account that a task on a model would get now; nothing where the provider leaves no choice. Many models
   * are told apart by nothing that counts here, and then one pick stands for them all.
   */
  accountsFor(placed: PlacedWork): (model: ModelRef) => string | undefined {
    const { pool } = this.#options;
    // Both maps live as long as the returned function, which goes on answering from the offers and
    // picks it made first. After a change of accounts or quota, a new function is needed.
    const offers = new Map<string, readonly ((modelId: string) => string)[]>();
    const picked = new Map<string, string | undefined>();
    return ({ provider, id }) => {
      const offer = offers.get(provider) ?? pool.list(provider).map((account) => this.#offerOf(account));
      offers.set(provider, offer);
      // With no account or a single one there is nothing to choose between, so no pick is made.
      if (offer.length < 2) return undefined;
      // Models that are bound alike on each account share one key. If two models are listed by the
      // first of two accounts with the same bounds and not by the second, both keys end in
      // "unlisted" and the second model reuses the first one's pick.
      const key = JSON.stringify([provider, ...offer.map((boundsOf) => boundsOf(id))]);
      // The test is has rather than get, because a pick without an account is a valid answer that
      // must be kept as well. The pick's record and selected are left uncalled, so the empty task
      // id reaches no record.
      if (!picked.has(key)) picked.set(key, this.#pick('', provider, id, placed).accountId);
      return picked.get(key);
    };
  }

  async reselectForResume(
    taskId: string,
    accountId: string,
    modelId?: string,
  ): Promise<{ readonly accountId?: string; readonly changed: boolean }> {
    const { pool, decisions } = this.#options;
    const account = pool.get(accountId);
    // An account that has been removed is no longer in the pool, so its provider comes from what
    // the decisions noted for this task.
    const providerId = account?.providerId ?? decisions.providerServed(taskId, accountId);
    // Without a provider there is no field to pick from: the old account is given up and none is
    // named in its place.
    if (providerId === undefined) return { changed: true };
    const canGoOn = account !== undefined && this.#canGoOn(account);
    // The usual way out: nothing is picked or recorded while the account can go on and has
    // allowance left for the model.
    if (canGoOn && !this.#isSpent(accountId, modelId)) return { accountId, changed: false };
    const pick = await this.pickForSpawn(taskId, providerId, modelId);
    // A spent account is waited for when there is no other.
    if (canGoOn && pick.accountId === undefined) return { accountId, changed: false };
    // The pick can still land on the account that the task had. It is recorded all the same, and
    // changed is then false.
    pick.record();
    pick.selected();
    return {
      ...(pick.accountId !== undefined && { accountId: pick.accountId }),
      changed: pick.accountId !== accountId,
    };
  }

  /**
   * Answers the same object until something that bears on serving differs, so a caller can keep
   * results by it. Time alone can change it, as a spent window drops out once its reset has
   * passed.
   */
  servingState(): object {
    const { pool, quota, now } = this.#options;
    const rows = new Map(quota.latest()?.providers.map((row) => [row.accountId, row]));
    const accounts = pool.list().map(({ id, enabled }) => {
      const row = rows.get(id);
      return [
        id,
        enabled && pool.connectedSync(id) && pool.withheldReason(id) === undefined,
        row ? spentWindows(row, now()) : [],
      ];
    });
    // The counter stands beside the accounts because a change in the models they list doesn't show
    // in the entries themselves.
    const is = JSON.stringify([this.#lists, accounts]);
    if (is !== this.#serving.is) this.#serving = { is };
    return this.#serving;
  }

  servesNow(accountId: string, model: ModelRef): boolean {
    const { pool } = this.#options;
    // This is stricter than #canGoOn: here any reason for withholding rules the account out, while
    // a conversation under way may outlast some of them.
    const isOn = pool.get(accountId)?.enabled === true && pool.connectedSync(accountId);
    return isOn && pool.withheldReason(accountId) === undefined && !this.#isSpent(accountId, model.id);
  }

  labelOf(accountId: string): string | undefined {
    return this.#options.pool.get(accountId)?.label;
  }

  #pick(taskId: string, providerId: string, modelId: string | undefined, placed: PlacedWork): AccountPick {
    const { pool, flagshipAccountId, decisions } = this.#options;
    const accounts = pool.list(providerId);
    // The two empty functions let callers run record and selected without asking whether there was
    // an account.
    if (accounts.length === 0) return { record: () => {}, selected: () => {} };
    // A disabled account gets no reason here, so it stays among the able ones and reaches
    // selectAccount marked as not enabled.
    const withheld = accounts.flatMap(({ id, label, enabled }) => {
      const reason = enabled ? pool.withheldReason(id) : undefined;
      return reason === undefined
        ? []
        : { accountId: id, label, status: `skipped: ${WITHHELD_WORDS[reason]}` };
    });
    const isWithheld = new Set(withheld.map(({ accountId }) => accountId));
    const able = accounts.filter(({ id }) => !isWithheld.has(id));
    // Without a model id nothing matches, the list is empty, and the able accounts all stay in the
    // field.
    const listing = able.filter(({ id }) => pool.modelsOf(id).some((model) => model.id === modelId));
    // A model asked for by name may stand in no list.
    const offered = listing.length > 0 ? listing : able;
    const scored = offered.map((account) => this.#candidate(account, modelId, placed));
    const flagship = flagshipAccountId();
    const { accountId, reasons, candidates, pinned } = selectAccount({
      candidates: scored.map(({ candidate }) => candidate),
      pinnedAccountId: pool.pinnedAccount(providerId),
      protect: flagship === null ? undefined : { accountId: flagship },
    });
    // This is empty when the field fell back to the able accounts, so no account is then recorded
    // as not listing the model.
    const unlisted = able.filter((account) => !offered.includes(account));
    // Scores are joined to the candidates by position, which relies on selectAccount answering
    // them in the order it was given. The label is taken off the withheld ones, as it serves the
    // wording of the reasons.
    const facts = {
      kind: 'account-candidates',
      candidates: [
        ...candidates.map((fact, place) => ({ ...fact, ...scored[place]?.facts })),
        ...withheld.map(({ label: _, ...fact }) => fact),
      ],
      ...(pinned && { pinned }),
    };
    return {
      ...(accountId !== undefined && { accountId }),
      // Also records a pick that found no account, with null in its place. A status such as
      // "skipped: signed out" for the label Work becomes "skipped Work: signed out".
      record: () =>
        decisions.recordAccount({
          taskId,
          provider: providerId,
          accountId: accountId ?? null,
          reasons: [
            ...reasons,
            ...unlisted.map(({ label }) => `skipped ${label}: does not list ${modelId}`),
            ...withheld.map(({ label, status }) => status.replace('skipped', `skipped ${label}`)),
          ],
          facts,
        }),
      // Takes the time when it is called, not when the pick was made, and does nothing for a pick
      // without an account.
      selected: () => {
        if (accountId !== undefined) this.#selections().set(accountId, this.#options.now());
      },
    };
  }

  /** What bounds a model on an account that lists it. */
  #offerOf({ id }: AccountRecord): (modelId: string) => string {
    // The set and the bounds are worked out once per account, so that asking for many models stays
    // cheap.
    const listed = new Set(this.#options.pool.modelsOf(id).map((model) => model.id));
    const row = this.#rowOf(id);
    const boundsOf = row ? boundsOn(row) : () => '';
    // The prefix keeps a listed model without known bounds, "by ", apart from one that isn't
    // listed.
    return (modelId) => (listed.has(modelId) ? `by ${boundsOf(modelId)}` : 'unlisted');
  }

  #candidate({ id, label, enabled }: AccountRecord, modelId: string | undefined, placed: PlacedWork) {
    const { pool, placedWork, now } = this.#options;
    const row = this.#rowOf(id);
    // An account without a quota row has no score. Its candidate then lacks the figures rather
    // than carrying zeros, which would read as spent.
    const score = row && placedWork.score(row, now(), placed, modelId);
    const lastSelectedAt = this.#selections().get(id);
    // What the score brings is spread first, so the account's own fields win over any of the same
    // name.
    const candidate: AccountCandidate = {
      ...score?.left,
      accountId: id,
      label,
      enabled,
      connected: pool.connectedSync(id),
      ...(score?.lastsThroughReset !== undefined && { lastsThroughReset: score.lastsThroughReset }),
      ...(lastSelectedAt !== undefined && { lastSelectedAt }),
    };
    return {
      candidate,
      facts: { percentRemaining: score?.left.effectivePercentRemaining, charge: score?.charge },
    };
  }

  #canGoOn({ id, enabled }: AccountRecord): boolean {
    const { pool } = this.#options;
    const reason = pool.withheldReason(id);
    // A reason outside ENDS_AN_ACCOUNT, such as no_headroom, still answers true; whether to move
    // away is then for #isSpent to say.
    return enabled && pool.connectedSync(id) && !(reason && ENDS_AN_ACCOUNT.has(reason));
  }

  #isSpent(accountId: string, modelId: string | undefined): boolean {
    const { pool, now } = this.#options;
    const row = this.#rowOf(accountId);
    // Either source is enough: the figures read for this model, or the provider's own word that
    // the account is exhausted.
    const isReadAsSpent = row !== undefined && allowanceSpent(allowanceOf(row, modelId, now()));
    return isReadAsSpent || pool.withheldReason(accountId) === 'no_headroom';
  }

  #rowOf(accountId: string): QuotaProviderView | undefined {
    return this.#options.quota.latest()?.providers.find((row) => row.accountId === accountId);
  }

  /** When each account was last picked; what was picked before the app started is in the record. */
  #selections(): Map<string, number> {
    // Copied into a map at first need and kept from then on; later selections are added here
    // without reading the record again.
    this.#lastSelected ??= new Map(this.#options.decisions.accountsLastChosen());
    return this.#lastSelected;
  }
}

/** The windows that serve nothing now. */
function spentWindows({ windows, keepGoingOnCredits }: QuotaProviderView, now: number): readonly string[] {
  // Where credits carry on after a window is used up, an empty window stops nothing.
  if (keepGoingOnCredits) return [];
  // A window without a reset time counts as never resetting. At 0 percent with a reset at 5000, it
  // is listed when now is 4999 and left out from 5000 on.
  return windows.flatMap(({ id, percentRemaining, resetsAtMs = Number.POSITIVE_INFINITY }) =>
    percentRemaining === 0 && resetsAtMs > now ? id : [],
  );
}
