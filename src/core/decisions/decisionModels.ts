/*
 * Decides for each group of questions who may answer: nobody while the use is off, the chosen
 * outside model where consent and key allow it, and otherwise the person's own. Questions that the
 * outside model fails are put once more to the person's own model, and both sets of answers are
 * merged. Settings and keys are read anew at each call, so a change holds from the next question
 * on. Methods that save a change end in #changed, which announces it and returns a fresh view.
 * Only the last answers and the refused keys are kept in memory.
 */
import { decisionKeyRejected, decisionNeedsYes } from '../../shared/i18n/messages.ts';
import {
  type Answerer,
  DEFAULT_DECISIONS,
  type DecisionsSettings,
  egressOf,
} from '../../shared/records/decisions.ts';
import type {
  DecisionsView,
  DecisionUseChange,
  NativeDecisionView,
} from '../../shared/records/decisionsView.ts';
import {
  consentedVersion,
  DECISION_APPROVAL_VERSION,
  DECISION_FIRST_APPROVAL_VERSION,
  type DecisionUseId,
  decisionUse,
  decisionUseSwitchedOn,
  decisionUsesView,
  needsApproval,
} from '../../shared/words/decisionUses.ts';
import { orAborted } from '../common/orAborted.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { NativeDecisionRow } from './classifiers.ts';
import type {
  DecisionAnswer,
  DecisionCaller,
  DecisionQuestion,
  DecisionState,
  Decisions,
} from './decision.ts';
import type { DecisionKeyStore } from './decisionKeys.ts';
import { answersBy, type DecisionBurn, type DecisionModel, type ModelDecisions } from './decisionModel.ts';
import type { Questions } from './renderQuestion.ts';

/** How long one model may take for its answers. */
export const DECIDE_TIMEOUT_MS = 20_000;

export interface DecisionModelsOptions {
  readonly settings: Pick<
    SettingsStore,
    'getDecisions' | 'setDecisions' | 'getDecisionUses' | 'setDecisionUses'
  >;
  readonly adapted: DecisionModel;
  /** The model that one of the person's providers lists. */
  readonly provided: (provider: string, model: string) => DecisionModel;
  readonly natives: readonly NativeDecisionRow[];
  readonly createNative: (row: NativeDecisionRow, key: string) => DecisionModel;
  readonly keys: Pick<DecisionKeyStore, 'has' | 'read' | 'set' | 'remove'>;
  readonly offerings: () => Promise<DecisionsView['offerings']>;
  readonly changed: () => void;
  readonly onNote?: (line: string) => void;
  readonly recordUsage?: (owner: string, burn: DecisionBurn) => void;
}

/**
 * Puts the app's small closed questions to whoever the person chose. No outside endpoint is reached without their
 * consent, and every failure is an answer.
 */
export class DecisionModels implements Decisions {
  readonly #options: DecisionModelsOptions;
  /**
   * By native model id, the latest answer that didn't fail. It is lost with the instance, and
   * removeKey clears it.
   */
  readonly #last = new Map<string, NonNullable<NativeDecisionView['last']>>();
  /** The keys that their vendors refused, each told of once. */
  readonly #refused = new Map<string, string>();

  constructor(options: DecisionModelsOptions) {
    this.#options = options;
  }

  /**
   * Callers see this signature, which ties the names of the answers to those of the questions; the
   * one below does the work with plain string names.
   */
  async decide<Name extends string>(
    caller: DecisionCaller,
    state: DecisionState,
    questions: Readonly<Record<Name, DecisionQuestion>>,
    signal?: AbortSignal,
  ): Promise<Readonly<Record<Name, DecisionAnswer>>>;
  async decide(
    caller: DecisionCaller,
    state: DecisionState,
    questions: Questions,
    signal?: AbortSignal,
  ): Promise<ModelDecisions['answers']> {
    const { adapted } = this.#options;
    // A chooser that yields undefined makes answersBy give every question its abstention, marked
    // as failed with this reason.
    const off = () => answersBy({ source: adapted.id, served: '' }, questions, () => undefined, 'use-off');
    if (!this.allowsUse(caller.use)) return off();
    const outside = this.#outside(caller.use);
    if (!outside) return this.#ask(adapted, caller, state, questions, signal);
    const answers = await this.#ask(outside, caller, state, questions, signal);
    const failed = Object.entries(answers).filter(([, { outcome }]) => outcome === 'failed');
    // Looks at the caller's signal alone. An outside model that ran out of its own 20 seconds
    // still leads to the fallback, which gets 20 more, so one call can take about 40.
    if (failed.length === 0 || signal?.aborted) return answers;
    // Asked again because the person may have switched the use off during the wait; nothing more
    // may be sent then.
    if (!this.allowsUse(caller.use)) return off();
    // Keeps only the failed questions. If "kind" was answered and "size" failed, the person's own
    // model is served "size" alone.
    const again = Object.fromEntries(
      failed.flatMap(([name]) => Object.entries(questions).filter(([one]) => one === name)),
    );
    const instead = await this.#ask(adapted, caller, state, again, signal);
    // Each second answer carries the reason of the first failure, even when it has failed as well,
    // so a reader can tell that the chosen model was passed over.
    const told = Object.entries(instead).map(([name, answer]): [string, DecisionAnswer] => {
      const reason = answers[name]?.reason;
      const detail = `decision model ${outside.id} failed: ${reason}; answered by adapted:${answer.source}`;
      return [name, { ...answer, detail }];
    });
    // The later spread wins: the failed names take their second answers, and the others keep what
    // the outside model said.
    return { ...answers, ...Object.fromEntries(told) };
  }

  allowsUse(use: DecisionUseId): boolean {
    const { settings } = this.#options;
    return decisionUseSwitchedOn(use, settings.getDecisions(), settings.getDecisionUses());
  }

  /** The name of the outside model that answers under a use; nothing while the person's own models do. */
  outsideName(use: DecisionUseId): string | undefined {
    // Goes through the same check as a question, so a model without consent or key isn't named. A
    // provider's model has no native row and is named by its id.
    const outside = this.#outside(use);
    return this.#options.natives.find(({ id }) => id === outside?.id)?.name ?? outside?.id;
  }

  async view(): Promise<DecisionsView> {
    const { settings, natives, keys, offerings } = this.#options;
    const saved = settings.getDecisions();
    return {
      settings: saved,
      stateVersion: consentedVersion(saved),
      approvalVersion: DECISION_APPROVAL_VERSION,
      natives: natives.map(({ id, name, vendor }) => {
        // The key goes no further than this function: the view tells only whether there is one. It
        // is compared with the refused key, so a replaced key shows as "ready" at once, before any
        // question has tried it.
        const key = keys.read(id);
        const egress = saved.egress[id];
        const last = this.#last.get(id);
        return {
          ...{ id, name, vendor, keyStored: key !== undefined },
          state: key === undefined ? 'absent' : this.#refused.get(id) === key ? 'key-rejected' : 'ready',
          consented: egress?.enabled === true && egress.consentedVersion !== undefined,
          ...(last && { last }),
        };
      }),
      offerings: await offerings(),
      uses: [...decisionUsesView(saved, settings.getDecisionUses())],
    };
  }

  /** The whole choice, with the consents that the person gave beside it. */
  choose(chosen: DecisionsSettings): Promise<DecisionsView> {
    this.#options.settings.setDecisions(chosen);
    return this.#changed();
  }

  /** A key that is given is the consent to use it. */
  setKey(id: string, key: string): Promise<DecisionsView> {
    const { settings, keys } = this.#options;
    // Called for its throw: an unknown id must fail before a key is written for it.
    this.#row(id);
    keys.set(id, key);
    const saved = settings.getDecisions();
    // A version that the person already agreed to is kept. With 2 saved, a new key leaves 2; with
    // none, it gives the first version and no more.
    const consented = saved.egress[id]?.consentedVersion ?? DECISION_FIRST_APPROVAL_VERSION;
    const egress = { ...saved.egress, [id]: { enabled: true, consentedVersion: consented } };
    settings.setDecisions({ ...saved, egress });
    return this.#changed();
  }

  /** Takes the consent with it, and the choice of that model. */
  removeKey(id: string): Promise<DecisionsView> {
    const { settings, keys } = this.#options;
    this.#row(id);
    keys.remove(id);
    this.#last.delete(id);
    const saved = settings.getDecisions();
    const { [id]: _, ...egress } = saved.egress;
    // The answerer goes back to the default only if it was this model; removing the key of one
    // that isn't chosen leaves the choice alone.
    const { answerer } = egressOf(saved.answerer) === id ? DEFAULT_DECISIONS : saved;
    settings.setDecisions({ ...saved, answerer, egress });
    return this.#changed();
  }

  async setUse({ id, on, approve, agreed }: DecisionUseChange): Promise<DecisionsView> {
    const { settings } = this.#options;
    const use = decisionUse(id);
    if (!use) throw new Error(`There is no decision use "${id}".`);
    if (use.kind === 'always-on') {
      if (!on) throw new Error(`"${use.name()}" is always on.`);
      // There is nothing to save for a use that can't be switched, so no change is announced.
      return this.view();
    }
    const saved = settings.getDecisions();
    const lacks = needsApproval(use, saved);
    // Switching off needs no yes. Switching on needs approve where the saved consent falls short
    // and agreed where the use has a disclosure, and both are checked before anything is saved.
    if (on && ((lacks && !approve) || (use.disclosure && !agreed))) throw new Error(decisionNeedsYes());
    const outside = egressOf(saved.answerer);
    // The approval raises the consent of the chosen outside model only. While the person's own
    // models answer there is none to raise, and just the switch is saved.
    if (on && lacks && outside !== undefined) {
      const consent = { enabled: true, consentedVersion: DECISION_APPROVAL_VERSION };
      settings.setDecisions({ ...saved, egress: { ...saved.egress, [outside]: consent } });
    }
    settings.setDecisionUses({ ...settings.getDecisionUses(), [id]: { on } });
    return this.#changed();
  }

  /**
   * Callers save first, so that listeners who read the settings on this event find the new ones.
   */
  #changed(): Promise<DecisionsView> {
    this.#options.changed();
    return this.view();
  }

  #row(id: string): NativeDecisionRow {
    const row = this.#options.natives.find((native) => native.id === id);
    if (!row) throw new Error(`There is no decision model "${id}".`);
    return row;
  }

  /** The model outside that the person chose, where their consent covers the use. */
  #outside(id: DecisionUseId): DecisionModel | undefined {
    const { settings, natives, keys, createNative, provided } = this.#options;
    const saved = settings.getDecisions();
    const use = decisionUse(id);
    // The first version is the least that any outside model needs, and a use may need a later one.
    // Undefined isn't an error here: decide then asks the person's own models.
    if (!use || consentedVersion(saved) < DECISION_FIRST_APPROVAL_VERSION || needsApproval(use, saved)) {
      return undefined;
    }
    return outsideOf(saved.answerer);

    function outsideOf(answerer: Answerer): DecisionModel | undefined {
      switch (answerer.kind) {
        case 'adapted':
          return undefined;
        case 'openrouter':
          return provided('openrouter', answerer.model);
        case 'provider':
          return provided(answerer.provider, answerer.model);
        case 'native': {
          const row = natives.find((native) => native.id === answerer.id);
          const key = keys.read(answerer.id);
          // Built anew for each question with the key as it is stored now. Without a row or a key
          // the question stays with the person's own models.
          return row && key !== undefined ? createNative(row, key) : undefined;
        }
      }
    }
  }

  async #ask(
    model: DecisionModel,
    { purpose, taskId }: DecisionCaller,
    state: DecisionState,
    questions: Questions,
    given?: AbortSignal,
  ): Promise<ModelDecisions['answers']> {
    const owner = taskId ?? purpose;
    // The time starts anew with each model that is asked, so a slow outside model takes nothing
    // from the fallback's share.
    const limit = AbortSignal.timeout(DECIDE_TIMEOUT_MS);
    const signal = given ? AbortSignal.any([given, limit]) : limit;
    // Read before the wait, so that a refusal is held against the key that was sent and not
    // against one given meanwhile. Other models have none, and #heard is skipped for them.
    const key = model.native ? this.#options.keys.read(model.id) : undefined;
    try {
      // An account's sign-in can take longer to be read than anybody waits for an answer.
      const { answers, usage } = await orAborted(model.decide({ owner, questions, state, signal }), signal);
      // What was spent is recorded even when the returned answers failed; a call that throws or
      // runs out of time returns no usage to record.
      for (const burn of usage) this.#options.recordUsage?.(owner, burn);
      if (key !== undefined) this.#heard(model.id, key, answers, usage);
      return answers;
    } catch {
      // What was thrown may hold a provider's own words.
      const reason = signal.aborted ? 'timeout' : 'error';
      // The time limit and a caller who gave up both abort the joined signal, so both are told as
      // "timeout".
      return answersBy({ source: model.id, served: '' }, questions, () => undefined, reason);
    }
  }

  #heard(id: string, key: string, answers: ModelDecisions['answers'], usage: ModelDecisions['usage']): void {
    const { onNote, changed } = this.#options;
    // The first answer speaks for the whole call, both for the state of the key and for what the
    // view shows as last.
    const [answer] = Object.values(answers);
    if (answer?.reason === 'key-rejected') {
      // The note and the event come once for each refused key. Another key that is refused
      // replaces this one and is told of in turn.
      if (this.#refused.get(id) === key) return;
      this.#refused.set(id, key);
      const { name, vendor } = this.#row(id);
      onNote?.(decisionKeyRejected({ model: name, vendor }));
      changed();
    } else if (answer && answer.outcome !== 'failed') {
      // Delete is true only if a refusal was on record, so listeners hear of a recovery and not of
      // every good answer. Failures for other reasons touch neither map.
      if (this.#refused.delete(id)) changed();
      const [burn] = usage;
      // A count that is missing adds 0, so 30 of input and 1 of output give 31. With no usage at
      // all, tokens stays undefined and is left out below.
      const tokens = burn && (burn.usage.input ?? 0) + (burn.usage.output ?? 0);
      this.#last.set(id, { value: answer.value, ...(tokens !== undefined && { tokens }) });
    }
  }
}
