import { randomUUID } from 'node:crypto';
import { coreSignInCancelled } from '../../shared/i18n/messages.ts';
import type { AuthNotice, AuthPromptView } from '../../shared/records/account.ts';
import { whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { CoreEventSink } from '../events.ts';

/** A sign-in whose provider answers on a port of this computer. */
export interface WaitingSignIn {
  readonly port: number;
  /** Aborts when the sign-in ends, in whatever way. */
  readonly ended: AbortSignal;
}

/** Opens a provider's page where the captain looks. */
interface SignInPages {
  openSignInPage(url: string, signIn?: WaitingSignIn): Promise<void>;
}

/** The person's side of a sign-in, whichever backend runs it. */
export interface AuthInteractionBridge {
  /** The id under which the person's window hears of this sign-in. */
  readonly signInId: string;
  /** Aborts when the person stops the sign-in. */
  readonly stopped: AbortSignal;
  /** The person's answer; rejects when they cancel, and once the question is withdrawn. */
  prompt(question: AuthPromptView, withdrawn?: AbortSignal): Promise<string>;
  notify(notice: AuthNotice): void;
  openExternal(url: string, signIn?: WaitingSignIn): Promise<void>;
}

interface PendingPrompt {
  readonly answer: (value: string) => void;
  readonly cancel: () => void;
}

/** Runs sign-ins that talk with the person and that the person can stop. */
export class SignIns {
  readonly #emit: CoreEventSink;
  readonly #pages: SignInPages;
  readonly #prompts = new Map<string, PendingPrompt>();
  readonly #running = new Map<string, AbortController>();

  constructor(emit: CoreEventSink, pages: SignInPages) {
    this.#emit = emit;
    this.#pages = pages;
  }

  async run<Result>(
    work: (bridge: AuthInteractionBridge) => Promise<Result>,
    signInId: string = randomUUID(),
  ): Promise<Result> {
    const stop = new AbortController();
    const over = new AbortController();
    this.#running.set(signInId, stop);
    try {
      return await work({
        signInId,
        stopped: stop.signal,
        prompt: (question, withdrawn) => {
          const ended = withdrawn ? AbortSignal.any([stop.signal, withdrawn]) : stop.signal;
          return whilePersonAnswers(() => this.#ask(question, ended));
        },
        notify: (notice) => this.#emit('amx:auth:notice', notice),
        openExternal: (url, signIn) =>
          this.#pages.openSignInPage(
            url,
            signIn && { ...signIn, ended: AbortSignal.any([signIn.ended, over.signal]) },
          ),
      });
    } finally {
      this.#running.delete(signInId);
      over.abort();
    }
  }

  /** Answers a waiting question, or with nothing cancels its sign-in. One that no longer waits changes nothing. */
  reply(promptId: string, value: string | undefined): void {
    const prompt = this.#prompts.get(promptId);
    if (value === undefined) prompt?.cancel();
    else prompt?.answer(value);
  }

  stop(signInId: string): void {
    this.#running.get(signInId)?.abort(new Error(coreSignInCancelled()));
  }

  async #ask(question: AuthPromptView, ended: AbortSignal): Promise<string> {
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    const cancel = () => reject(new Error(coreSignInCancelled()));
    ended.throwIfAborted();
    ended.addEventListener('abort', cancel, { once: true });
    this.#prompts.set(question.promptId, { answer: resolve, cancel });
    this.#emit('amx:auth:prompt', question);
    try {
      return await promise;
    } finally {
      ended.removeEventListener('abort', cancel);
      this.#prompts.delete(question.promptId);
    }
  }
}
