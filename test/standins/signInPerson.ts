/*
 * Answers sign-in questions from a list given in advance, and records the questions, notices and
 * opened pages for the test to check. Answers are used up in order, whatever is asked.
 */
import type { AuthInteractionBridge } from '../../src/core/accounts/signIns.ts';
import type { AuthNotice, AuthPromptView } from '../../src/shared/records/account.ts';

type Answer = string | Error | ((question: AuthPromptView) => string | Promise<string>);

/** Somebody at a window who signs in: each question gets the next answer, and an error cancels in its place. */
export class SignInPerson implements AuthInteractionBridge {
  readonly signInId = 'window-1';
  readonly questions: AuthPromptView[] = [];
  readonly notices: AuthNotice[] = [];
  readonly opened: string[] = [];
  readonly #answers: Answer[];
  readonly #stop = new AbortController();
  readonly stopped = this.#stop.signal;
  /** Called with each notice. */
  onNotice: (notice: AuthNotice) => void = () => {};
  /** What opening a page fails with. */
  noBrowser: Error | undefined;

  constructor(...answers: readonly Answer[]) {
    this.#answers = [...answers];
  }

  stop(): void {
    // Aborts the stopped signal alone; a waiting prompt ends through the signal it was given
    // itself.
    this.#stop.abort(new Error('Sign in cancelled'));
  }

  async prompt(question: AuthPromptView, withdrawn?: AbortSignal): Promise<string> {
    this.questions.push(question);
    const answer = this.#answers.shift();
    if (answer instanceof Error) throw answer;
    // Compared with undefined, so an empty string still counts as an answer.
    if (answer !== undefined) return typeof answer === 'function' ? answer(question) : answer;
    // With no answer left, the question stays open until it is withdrawn; without a signal it
    // never settles.
    return new Promise((_, reject) => {
      withdrawn?.addEventListener('abort', () => reject(new Error('Sign in cancelled')), { once: true });
    });
  }

  notify(notice: AuthNotice): void {
    this.notices.push(notice);
    this.onNotice(notice);
  }

  async openExternal(url: string): Promise<void> {
    if (this.noBrowser) throw this.noBrowser;
    this.opened.push(url);
  }
}
