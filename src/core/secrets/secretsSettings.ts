/*
 * Builds the picture of the secrets that the Settings page shows, and carries out what the person
 * does on that page. `put` and `act` both clear the last message, do their work and answer with a
 * fresh `view()`, so the words about how it went travel inside that view. Forgetting an entry,
 * deleting the history, stopping a device and beginning anew take two calls: the first stores a
 * question whose answers carry random passes, and a later `answer` action runs the step stored
 * under its pass. The message and the question stay between calls, while an offered card goes out
 * with one view.
 */
import { randomUUID } from 'node:crypto';
import { type Said, said, wordSaid } from '../../shared/i18n/said.ts';
import type {
  SecretEntry,
  SecretInput,
  SecretsAction,
  SecretsView,
} from '../../shared/records/secretsView.ts';
import { whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { FreshAuthentication, SecretClipboard } from '../host.ts';
import type { SecretApprovers } from './approvers.ts';
import { missingConfirmation } from './missingConfirmation.ts';
import { newReference } from './newReference.ts';
import type { SecretsOwner } from './secretsOwner.ts';
import type { SecretUses } from './secretUses.ts';
import { labelOf } from './useCard.ts';
import { historyBytes } from './useJournal.ts';

/** The page shows the newest; the export has all. */
const SHOWN_USES = 200;
/** How long a copied value stays on the clipboard. */
const COPY_MS = 60_000;

export interface SecretsSettingsHost {
  readonly owner: SecretsOwner;
  readonly uses: SecretUses;
  readonly approvers: SecretApprovers;
  readonly dir: string;
  readonly authentication: FreshAuthentication | undefined;
  readonly clipboard: SecretClipboard | undefined;
  /** Has the system ask the person to open its store. */
  readonly unlock: () => Promise<boolean>;
  readonly recovery: { readonly backUp: () => Promise<Said>; readonly restore: () => Promise<Said> };
}

type Question = NonNullable<SecretsView['question']>;

/** What Settings shows of the secrets, and what can be done there. It never holds a value longer than it takes to seal it. */
export class SecretsSettings {
  readonly #host: SecretsSettingsHost;
  /**
   * Outcome of the last `put` or `act`. `view()` leaves it in place, so reading the page again
   * shows it again until the next action begins.
   */
  #message: Said | undefined;
  /**
   * One question at a time: a new one replaces the old one together with its passes, which then
   * match nothing.
   */
  #question:
    | { readonly asked: Question; readonly answers: ReadonlyMap<string, () => Promise<void>> }
    | undefined;
  #offeredCard: string | undefined;

  constructor(host: SecretsSettingsHost) {
    this.#host = host;
  }

  /**
   * Asks for the secrets without `initialize`, so that looking at the page creates nothing where
   * none were ever used.
   */
  async view(): Promise<SecretsView> {
    const { owner, approvers, dir, clipboard, authentication } = this.#host;
    const opened = await owner.ready();
    const message = this.#message && wordSaid(this.#message);
    const said = {
      ...(message !== undefined && { message }),
      ...(this.#question && { question: this.#question.asked }),
      ...(this.#offeredCard !== undefined && { offeredCard: this.#offeredCard }),
    };
    // Cleared in the same step that copied it, with no await between, so two overlapping views
    // can't both offer the card.
    this.#offeredCard = undefined;
    // The reason takes the place of the empty view's availability. The size of the history is read
    // from the folder, so the page can tell it even while the secrets are closed.
    if (typeof opened === 'string') {
      return { ...NOTHING, ...said, availability: opened, historyBytes: historyBytes(dir) };
    }
    const { secrets } = opened;
    // `undefined` means nothing is missing and copying is offered. Without any authentication the
    // empty string stands in: it isn't `undefined`, so copying shows as `no-confirmation`, and it
    // is falsy, so no help text is sent. Any other text gives `no-confirmation` with that text as
    // help.
    const missing = authentication ? await authentication.missing() : '';
    const recovered = secrets.recoveredFrom();
    return {
      ...said,
      availability: 'available',
      entries: [...secrets.vault.entries()],
      uses: secrets.journal.live().map((row) => ({
        ...row,
        shortReadEligible: secrets.describe(row.request)?.request?.shortReadEligible ?? false,
      })),
      reads: [...secrets.reads.list()],
      rules: [...secrets.authority.decided.rules],
      devices: [...approvers.enrolled()],
      phones: [...approvers.switchedOn()],
      history: [...secrets.journal.newest(SHOWN_USES)],
      historyBytes: historyBytes(dir),
      ...(clipboard && { copy: missing === undefined ? 'offered' : 'no-confirmation' }),
      ...(missing && { confirmationHelp: missing }),
      ...(recovered && { home: recovered }),
    };
  }

  async put(input: SecretInput): Promise<SecretsView> {
    this.#begin();
    this.#message = await this.#put(input);
    return this.view();
  }

  async #put({
    ref,
    label,
    environment,
    value,
    expectedVersion,
    expectedRevision,
  }: SecretInput): Promise<Said> {
    const { owner } = this.#host;
    if (!owner.isOffered) return said('secretsWordsDisabled');
    // `true` lets the very first save create the secrets. After a successful unlock this is tried
    // once more, not in a loop.
    let opened = await owner.ready(true);
    // Saving is the person's own act, so the system may ask them to open its store.
    if (opened === 'locked' && (await this.#host.unlock())) opened = await owner.ready(true);
    if (typeof opened === 'string') return said('secretsWordsUnavailable');
    const { secrets } = opened;
    // Spread into the facts below so that what the form doesn't carry survives an edit. For a new
    // secret it is `undefined` and adds nothing.
    const before = ref === undefined ? undefined : secrets.vault.entry(ref);
    // A function, so the entry is looked up when `put` calls it and not when the form was sent.
    // With an expected version of 3 and an entry that has meanwhile reached 4, it gives
    // `undefined` instead of the reference, and the newer value isn't taken for the one the person
    // saw.
    const place = () => {
      if (ref === undefined) return newReference(label, secrets.takenReferences());
      const now = secrets.vault.entry(ref);
      const isAsSeen = now?.version === expectedVersion && now?.revision === expectedRevision;
      return isAsSeen && now?.keptFor === undefined ? ref : undefined;
    };
    const facts = { ...before, label, environment: environment || undefined, discoverable: true };
    const bytes = Buffer.from(value);
    // The buffer is overwritten once the save has settled, whether it succeeded or failed; doing
    // it earlier could wipe bytes that are still being read.
    const saved = await secrets.put(place, facts, bytes).finally(() => bytes.fill(0));
    if (saved === 'changed') return said('secretsWordsChanged');
    return said(saved === 'unavailable' ? 'secretsWordsUnavailable' : 'secretsWordsSaved');
  }

  async act(action: SecretsAction): Promise<SecretsView> {
    // An answer has to find its question still there; any other action drops the open question, so
    // a later press can't carry it out.
    this.#begin(action.kind === 'answer');
    const { owner } = this.#host;
    if (owner.isOffered) await this.#act(action);
    return this.view();
  }

  async #act(action: SecretsAction): Promise<void> {
    const { owner, uses, approvers, recovery, unlock } = this.#host;
    if (action.kind === 'unlock') {
      // Handled ahead of the general check below, which would turn every closed state into the
      // same words. `tampered` leads to a question, since opening the system's store wouldn't
      // bring back the decisions.
      const found = await owner.ready();
      if (found === 'tampered') this.#askToBeginAnew();
      else if (!(await unlock())) this.#message = said('secretsWordsUnavailable');
      return;
    }
    if (action.kind === 'answer') {
      const answer = this.#question?.answers.get(action.pass);
      // Dropped before the answer runs, so a second press of the same button finds nothing to do.
      // An unknown pass also just closes the question.
      this.#question = undefined;
      await answer?.();
      return;
    }
    // Comes before the secrets are opened, so it can be reached when they can't be.
    if (action.kind === 'restore-recovery') {
      this.#message = await whilePersonAnswers(recovery.restore);
      return;
    }
    const opened = await owner.ready();
    if (typeof opened === 'string') {
      this.#message = said('secretsWordsUnavailable');
      return;
    }
    const { secrets } = opened;
    switch (action.kind) {
      case 'forget':
        return this.#askToForget(secrets.vault.entry(action.ref));
      case 'review-use':
        this.#offeredCard = uses.cardFor(action.request);
        return;
      case 'end-read':
        secrets.reads.end(action.id);
        return;
      case 'save-rules':
        this.#message = await this.#removeRules(action.rules);
        return;
      case 'delete-history':
        return this.#ask(
          said('secretsDeleteHistoryTitle'),
          { kind: 'history' },
          said('secretsDeleteHistory'),
          async () => {
            // Asked for again because the person may answer much later, when the store may have
            // been locked or the secrets opened anew.
            const now = await owner.ready();
            if (typeof now === 'string') return said('secretsWordsUnavailable');
            const isBusy = now.secrets.clearHistory() === 'busy';
            return said(isBusy ? 'secretsWordsHistoryBusy' : 'secretsWordsHistoryDeleted');
          },
        );
      case 'ask-phone':
        return approvers.switchOn(action.paired);
      case 'cancel-phone':
        return approvers.switchOff(action.paired);
      case 'forget-device': {
        // A device that is no longer enrolled is passed over without a message, and the fresh view
        // shows the list as it is.
        const device = approvers.enrolled().find((one) => one.device === action.device);
        if (!device) return;
        const title = said('secretsStopTitle', { device: device.label });
        const about = { kind: 'device', device: device.device } as const;
        return this.#ask(title, about, said('secretsStop'), () => approvers.stop(device.device));
      }
      case 'backup-recovery':
        this.#message = await whilePersonAnswers(recovery.backUp);
        return;
      case 'copy':
        this.#message = await this.#copy(action);
    }
  }

  #begin(keepsQuestion = false): void {
    this.#message = undefined;
    if (!keepsQuestion) this.#question = undefined;
  }

  #askToForget(entry: SecretEntry | undefined): void {
    // What is kept for a service of the app's own is forgotten where it was given.
    if (!entry || entry.keptFor) return;
    // The version and revision at the time of the question. The check handed to `forget` compares
    // them with the entry it gets, so a yes given to version 2 doesn't remove version 3.
    const { ref, version, revision } = entry;
    const title = said('secretsForgetTitle', { secret: labelOf(entry) });
    this.#ask(title, { kind: 'entry', ref, version, revision }, said('secretsForget'), async () => {
      const opened = await this.#host.owner.ready();
      if (typeof opened === 'string') return said('secretsWordsUnavailable');
      const isForgotten = await opened.secrets.forget(
        ref,
        (now) => now.version === version && now.revision === revision,
      );
      return said(isForgotten ? 'secretsWordsForgotten' : 'secretsWordsNotForgotten');
    });
  }

  /** The values are whole where only what was decided about them is gone: whoever deleted that must not cost the person all. */
  #askToBeginAnew(): void {
    const { authentication, owner } = this.#host;
    const beginAnew = async () => {
      const missing = await missingConfirmation(authentication);
      if (missing) return missing;
      const reason = 'Go on with your secrets, and without what was decided about them.';
      // A confirmation that fails with an error and an absent authentication both count as not
      // confirmed, and nothing is opened anew.
      const isConfirmed = await whilePersonAnswers(
        async () => (await authentication?.confirm('decisions', reason).catch(() => false)) ?? false,
      );
      if (!isConfirmed) return said('secretsWordsUnchanged');
      const opened = await owner.beginAnew();
      return said(typeof opened === 'string' ? 'secretsWordsUnavailable' : 'secretsWordsBegunAnew');
    };
    const [title, yes, no] = [
      said('secretsBeginAnewTitle'),
      said('secretsBeginAnew'),
      said('secretsBeginAnewLater'),
    ];
    this.#ask(title, { kind: 'decisions' }, yes, beginAnew, no);
  }

  #ask(
    title: Said,
    about: Question['about'],
    yes: Said,
    act: () => Promise<Said | undefined>,
    no: Said = said('secretsKeep'),
  ): void {
    // Fresh passes for each question tie an answer to the question it was shown with; a press on
    // an older page doesn't match this one.
    const [keep, go] = [randomUUID(), randomUUID()];
    const asked: Question = {
      about,
      title: wordSaid(title) ?? '',
      answers: [
        { pass: keep, label: wordSaid(no) ?? '' },
        { pass: go, label: wordSaid(yes) ?? '', danger: true },
      ],
    };
    // Whatever the step returns becomes the message of the view that follows. `undefined` leaves
    // the page without one.
    const carryOut = async () => {
      this.#message = await act();
    };
    this.#question = {
      asked,
      answers: new Map([
        [keep, async () => {}],
        [go, carryOut],
      ]),
    };
  }

  /** Decisions are made on cards. Here they can only go, and only as the person saw them. */
  async #removeRules(left: SecretsView['rules']): Promise<Said> {
    const opened = this.#host.owner.current;
    if (!opened) return said('secretsWordsUnavailable');
    const { authority } = opened.secrets;
    const { rules } = authority.decided;
    // Rules are compared whole, as JSON text, so an edited rule is refused just like an unknown
    // one, and the order of fields counts too.
    const known = new Map(rules.map((rule) => [rule.id, JSON.stringify(rule)]));
    if (!left.every((rule) => known.get(rule.id) === JSON.stringify(rule)))
      return said('secretsWordsOnlyRemove');
    const ids = new Set(left.map(({ id }) => id));
    // Picked from the saved rules, not from what the page sent, which keeps their order. With A, B
    // and C saved and A and C sent, B goes; an empty list removes all three.
    const kept = rules.filter(({ id }) => ids.has(id));
    // Nothing would go, so the person isn't asked to confirm.
    if (kept.length === rules.length) return said('secretsWordsUnchanged');
    const reason = 'Confirm the exact change to your saved Secrets decisions shown in Ambrovex.';
    const isConfirmed = await whilePersonAnswers(() => opened.secrets.confirmed('decisions', reason));
    if (!isConfirmed) return said('secretsWordsUnchanged');
    // Others of the captain's decisions, and values that are saved, change nothing about these.
    const saved = await authority.save((now) =>
      JSON.stringify(now.rules) === JSON.stringify(rules) ? { rules: kept } : undefined,
    );
    return said(saved === 'saved' ? 'secretsWordsRulesSaved' : 'secretsWordsUnchanged');
  }

  async #copy({ ref, version, revision }: Extract<SecretsAction, { kind: 'copy' }>): Promise<Said> {
    const { clipboard, owner } = this.#host;
    const opened = owner.current;
    // Called before the confirmation and again after it, because the entry can change while the
    // person is answering.
    const isSame = () => {
      const entry = opened?.secrets.vault.entry(ref);
      return entry?.version === version && entry.revision === revision;
    };
    if (!clipboard || !opened || !isSame()) return said('secretsWordsChanged');
    const reason = 'Copy the value of a secret to the clipboard.';
    if (!(await whilePersonAnswers(() => opened.secrets.confirmed('copy', reason))) || !isSame()) {
      return said('secretsWordsNotCopied');
    }
    const secret = opened.secrets.vault.open(ref);
    if (!secret) return said('secretsWordsNotCopied');
    // The `finally` wipes the opened value on every way out, also when the clipboard refuses it.
    try {
      if (!clipboard.write(secret.value)) return said('secretsWordsNotCopied');
      // Each copy starts the wait afresh. With copies at 0 and 40 seconds the clipboard is cleared
      // at 100, where the first timer would have cut the second copy short at 60.
      clearTimeout(this.#clearsCopy);
      this.#clearsCopy = setTimeout(() => clipboard.clear(), COPY_MS);
    } finally {
      secret.value.fill(0);
    }
    opened.secrets.noteCopy(ref);
    return said('secretsWordsCopied');
  }

  /**
   * Stays `undefined` until the first copy, by which `close()` knows whether the clipboard
   * concerns it at all.
   */
  #clearsCopy: NodeJS.Timeout | undefined;

  /** What was copied doesn't outlive the app on the clipboard. */
  close(): void {
    if (this.#clearsCopy === undefined) return;
    clearTimeout(this.#clearsCopy);
    this.#host.clipboard?.clear();
  }

  /** Everything that happened, as text to save; nothing where this computer keeps no secrets. */
  async exportHistory(): Promise<string | null> {
    const opened = await this.#host.owner.ready();
    // Any reason for not being open gives `null`, a locked store too.
    if (typeof opened === 'string') return null;
    return `${JSON.stringify(opened.secrets.journal.history(), null, 2)}\n`;
  }
}

/**
 * Base of the view while the secrets aren't open; `view()` lays the message, the real availability
 * and the history size over it.
 */
const NOTHING: SecretsView = {
  availability: 'not-enabled',
  entries: [],
  uses: [],
  reads: [],
  rules: [],
  devices: [],
  phones: [],
  history: [],
  historyBytes: 0,
};
