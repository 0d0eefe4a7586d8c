import { randomUUID } from 'node:crypto';
import { coreSignInCancelled, signInTookTooLong } from '../../shared/i18n/messages.ts';
import type { AuthNotice, AuthPromptView } from '../../shared/records/account.ts';
import type { AuthInteractionBridge } from './signIns.ts';

/** How long a sign-in may take, unless its provider says how long its code lasts. */
export const SIGN_IN_LIMIT_MS = 15 * 60_000;

interface OpenQuestion {
  readonly ask: (person: AuthInteractionBridge) => void;
}

/**
 * One sign-in under way, which a backend talks through. Whoever asks for the same one, as a window that was opened anew,
 * joins it: they hear what it has told so far and can answer its open question. Stopping it stops it for all.
 */
export class RunningSignIn implements AuthInteractionBridge {
  readonly signInId = randomUUID();
  readonly #people: AuthInteractionBridge[] = [];
  readonly #told: AuthNotice[] = [];
  readonly #stop = new AbortController();
  readonly #limit: NodeJS.Timeout;
  #question: OpenQuestion | undefined;

  constructor(person: AuthInteractionBridge, limitMs = SIGN_IN_LIMIT_MS) {
    this.#limit = setTimeout(() => this.stop(new Error(signInTookTooLong())), limitMs).unref();
    this.join(person);
  }

  get stopped(): AbortSignal {
    return this.#stop.signal;
  }

  stop(reason: unknown = new Error(coreSignInCancelled())): void {
    this.#stop.abort(reason);
  }

  join(person: AuthInteractionBridge): void {
    const { stopped, signInId } = person;
    if (stopped.aborted) this.stop(stopped.reason);
    stopped.addEventListener('abort', () => this.stop(stopped.reason), { once: true, signal: this.stopped });
    for (const notice of this.#told) person.notify({ ...notice, signInId });
    this.#people.push(person);
    this.#question?.ask(person);
  }

  /** Called when the sign-in has ended, in whatever way: whatever still waits for the person lets go. */
  end(): void {
    clearTimeout(this.#limit);
    this.stop();
  }

  notify(notice: AuthNotice): void {
    this.#told.push(notice);
    // The provider stops waiting when its code expires.
    if (notice.kind === 'device_code' && notice.expiresAt !== undefined) clearTimeout(this.#limit);
    for (const person of this.#people) person.notify({ ...notice, signInId: person.signInId });
  }

  async prompt(question: AuthPromptView, withdrawn?: AbortSignal): Promise<string> {
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const answered = new AbortController();
    const signals = [this.stopped, answered.signal, ...(withdrawn ? [withdrawn] : [])];
    const over = AbortSignal.any(signals);
    over.throwIfAborted();
    const ask = (person: AuthInteractionBridge) => {
      const asked = { ...question, promptId: randomUUID(), signInId: person.signInId };
      person.prompt(asked, over).then(resolve, reject);
    };
    this.#question = { ask };
    for (const person of this.#people) ask(person);
    try {
      return await promise;
    } finally {
      this.#question = undefined;
      answered.abort();
    }
  }

  /** Opens the page for whoever began; those who join later find its address among what was told. */
  async openExternal(...page: Parameters<AuthInteractionBridge['openExternal']>): Promise<void> {
    await this.#people[0]?.openExternal(...page);
  }
}
