import { modelOfKey, offeringKey } from '../../shared/modelNames.ts';
import { SLOTS, type Slot } from '../../shared/records/modelSlotsView.ts';
import type { ModelRef, SessionBinding } from '../session/contract.ts';
import type { QuestionTurns } from '../session/questionTurns.ts';
import { answersBy, type DecisionCall, type DecisionModel, type ModelDecisions } from './decisionModel.ts';
import { instructionOf, readAnswer, stateWords } from './renderQuestion.ts';

const AUTO = 'auto';

export interface AdaptedModelOptions {
  /** The model that the person named for decisions, or "auto". */
  readonly offering: () => string;
  /** What the signed-in accounts serve now. */
  readonly available: () => readonly ModelRef[];
  /** The levels of work at which the person placed each of them. */
  readonly levelsOf: (model: ModelRef) => readonly Slot[];
  /** The account that answers, and how a session is opened on it. */
  readonly bind: (model: ModelRef, owner: string) => Promise<SessionBinding>;
  readonly turns: Pick<QuestionTurns, 'ask'>;
}

/** The person's own models, in a session that lasts for one answer. */
export class AdaptedDecisionModel implements DecisionModel {
  readonly id = 'adapted/v1';
  readonly native = false;
  readonly #options: AdaptedModelOptions;

  constructor(options: AdaptedModelOptions) {
    this.#options = options;
  }

  async decide({ owner, questions, state, signal }: DecisionCall): Promise<ModelDecisions> {
    const instruction = instructionOf(questions);
    const model = this.#model();
    const by = { source: this.id, served: instruction, ...(model && { model: offeringKey(model) }) };
    const failed = (reason: string) => answersBy(by, questions, () => undefined, reason);
    if (!model) return { answers: failed('no-model'), usage: [] };
    try {
      const binding = await this.#options.bind(model, owner);
      const words = stateWords(state);
      const question = { owner, binding, model, instruction, words, signal };
      const { answer = '', failure, burn } = await this.#options.turns.ask(question);
      const said = readAnswer(questions, answer);
      const answers = failure
        ? failed(failure)
        : answersBy(by, questions, (name) => said.get(name), 'unparsed');
      return { answers, usage: burn ? [burn] : [] };
    } catch {
      // What was thrown may hold a provider's own words.
      return { answers: failed(signal.aborted ? 'timeout' : 'error'), usage: [] };
    }
  }

  /** The one that the person named, wherever it stands; else the first of the lowest level that has any. */
  #model(): ModelRef | undefined {
    const { offering, available, levelsOf } = this.#options;
    const models = available();
    const named = offering();
    const chosen = named === AUTO ? undefined : modelOfKey(named);
    const isThere = models.some(({ provider, id }) => provider === chosen?.provider && id === chosen.id);
    if (chosen && isThere) return chosen;
    const lowest = SLOTS.map((slot) => models.find((model) => levelsOf(model).includes(slot)));
    return lowest.find((model) => model !== undefined);
  }
}
