import type { ZwEventOf } from '../../shared/records/event.ts';
import type { ZwUsage } from '../../shared/records/usage.ts';
import { orAborted } from '../common/orAborted.ts';
import type {
  ModelRef,
  ModelSession,
  QuestionSpec,
  SessionBackend,
  SessionBinding,
  SessionFactory,
} from './contract.ts';

export interface Question {
  /** The id that the session's events carry. */
  readonly owner: string;
  readonly binding: SessionBinding;
  readonly model: ModelRef;
  /** Served as the whole system instruction, byte for byte. */
  readonly instruction: string;
  readonly words: string;
  /** Gives the question up; the outcome is then the caller's to decide. */
  readonly signal?: AbortSignal;
}

/** What a question spent, and on whom. */
export interface QuestionBurn {
  readonly accountId?: string;
  readonly model: ModelRef;
  readonly usage: ZwUsage;
}

/**
 * An answer that came, a provider that failed and an answer that nobody can read are three things: only the
 * caller reads the answer.
 */
export interface QuestionOutcome {
  readonly answer?: string;
  readonly failure?: 'provider';
  readonly burn?: QuestionBurn;
}

export interface QuestionTurnsOptions {
  readonly factories: Readonly<Partial<Record<SessionBackend, SessionFactory>>>;
  /** The folder that the sessions name as their working folder. */
  readonly cwd: string;
  /** Hears what a question failed with on an account: it may say something of the account itself. */
  readonly onFailure?: (accountId: string, failure: ZwEventOf<'turn_failed'>) => void;
}

/** Puts single questions to models, each in a session of its own that leaves no record. */
export class QuestionTurns {
  readonly #options: QuestionTurnsOptions;

  constructor(options: QuestionTurnsOptions) {
    this.#options = options;
  }

  /**
   * Asks once. Rejects when no session could be opened or its transport failed, and with the signal's reason
   * when the caller gave the question up; the session is let go either way.
   */
  async ask(question: Question): Promise<QuestionOutcome> {
    const { binding, model, signal } = question;
    const factory = this.#options.factories[binding.backend];
    if (factory === undefined) throw new Error(`No session factory serves the ${binding.backend} backend`);
    signal?.throwIfAborted();
    const session = await this.#open(factory, question);
    const outcome: { answer?: string; failure?: 'provider'; burn?: QuestionBurn } = {};
    const { accountId } = binding;
    session.subscribe((event) => {
      if (event.type === 'turn_closed') {
        const answer = event.text?.trim();
        if (answer) outcome.answer = answer;
      } else if (event.type === 'turn_failed') {
        outcome.failure = 'provider';
        if (accountId !== undefined) this.#options.onFailure?.(accountId, event);
      } else if (event.type === 'turn_end' && event.usage) {
        outcome.burn = { ...(accountId === undefined ? {} : { accountId }), model, usage: event.usage };
      }
    });
    const givenUp = Promise.withResolvers<never>();
    const giveUp = () => givenUp.reject(signal?.reason);
    signal?.addEventListener('abort', giveUp);
    try {
      signal?.throwIfAborted();
      await Promise.race([session.prompt(question.words), givenUp.promise]);
      return outcome;
    } finally {
      signal?.removeEventListener('abort', giveUp);
      session.dispose();
    }
  }

  /** A session can wait long for a login that is being renewed: one that comes too late for its question is let go. */
  async #open(factory: SessionFactory, question: Question): Promise<ModelSession> {
    const opening = factory.open(questionSessionSpec(question, this.#options.cwd));
    try {
      return await orAborted(opening, question.signal);
    } catch (error) {
      opening.then(
        (session) => session.dispose(),
        () => {},
      );
      throw error;
    }
  }
}

export function questionSessionSpec(question: Question, cwd: string): QuestionSpec {
  return {
    role: 'question',
    owner: question.owner,
    binding: question.binding,
    model: question.model,
    instructions: { base: question.instruction },
    cwd,
    tools: [],
  };
}
