import type { ForgeKind } from '../../../shared/forge/forgeKinds.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { AuthNotice, AuthPromptView, SignInType } from '../../../shared/records/account.ts';
import { failureWords } from '../common/failureWords.ts';

/** What is signed in to: a new account of a provider, one that is there already, or a code host. */
export interface SignInTarget {
  /** A code host goes by its name. */
  readonly providerId: string;
  readonly type: SignInType | 'code-host';
  readonly accountId?: string;
  /** Of a code host that isn't known yet. */
  readonly kind?: ForgeKind | undefined;
  /** Uses a saved reset of the account, or has the app do so from now on: Codex may need a sign-in of its own for that. */
  readonly savedReset?: 'now' | 'on-their-own';
}

/** One sign-in as this window shows it. */
export interface SignInView {
  readonly target: SignInTarget;
  /** "expired": the code ran out before the person had typed it. */
  readonly state: 'running' | 'failed' | 'expired';
  /** What the person was told last: a page, a code, or how it goes on. */
  readonly notice: AuthNotice | null;
  /** What waits for their answer. */
  readonly question: AuthPromptView | null;
  /** Why it failed. */
  readonly failure: string | null;
}

export interface SignInApi {
  readonly accounts: Pick<
    SteerwrightApi['accounts'],
    'add' | 'signIn' | 'redeemSavedReset' | 'setUseSavedResets'
  >;
  readonly auth: Pick<SteerwrightApi['auth'], 'onNotice' | 'onPrompt' | 'promptReply' | 'stop'>;
  readonly forges: Pick<SteerwrightApi['forges'], 'signIn'>;
}

export interface SignInOptions {
  readonly api: SignInApi;
  /** Hears how the sign-in stands; null once there is none. */
  readonly show: (view: SignInView | null) => void;
  readonly newId?: () => string;
  readonly now?: () => number;
}

/**
 * The one sign-in of a window. Each has an id of its own, by which the window knows what is asked and told for it; what
 * belongs to any other id is another window's. An answer is handed on and kept nowhere.
 */
export class SignIn {
  readonly #options: SignInOptions;
  #view: SignInView | null = null;
  #id: string | null = null;
  #endHearing = () => {};
  #expiry: ReturnType<typeof setTimeout> | undefined;

  constructor(options: SignInOptions) {
    this.#options = options;
  }

  /** Signs in, in place of whatever was under way. Resolves once it has ended, in whatever way. */
  async begin(target: SignInTarget): Promise<void> {
    this.cancel();
    const { newId = () => crypto.randomUUID() } = this.#options;
    const signInId = newId();
    this.#id = signInId;
    this.#show({ target, state: 'running', notice: null, question: null, failure: null });
    this.#hear(signInId);
    try {
      await this.#ask(target, signInId);
      if (this.#id === signInId) this.#forget();
    } catch (error) {
      if (this.#id === signInId) this.#fail(failureWords(error));
    }
  }

  /** Begins the same sign-in anew, as for another code. */
  async again(): Promise<void> {
    if (this.#view) await this.begin(this.#view.target);
  }

  async answer(words: string): Promise<void> {
    const question = this.#view?.question;
    if (!question) return;
    this.#change({ question: null });
    try {
      await this.#options.api.auth.promptReply(question.promptId, words);
    } catch (error) {
      if (this.#id === question.signInId) this.#fail(failureWords(error));
    }
  }

  /** Ends the sign-in at the home, which leaves nothing of it, and here at once. */
  cancel(): void {
    const id = this.#id;
    if (id !== null && this.#view?.state === 'running') this.#stop(id);
    this.#forget();
  }

  #ask({ accountId, providerId, type, kind, savedReset }: SignInTarget, signInId: string): Promise<unknown> {
    const { accounts, forges } = this.#options.api;
    if (type === 'code-host') return forges.signIn(providerId, { signInId, ...(kind && { kind }) });
    if (accountId === undefined) return accounts.add(providerId, type, { signInId });
    if (savedReset === 'on-their-own') return accounts.setUseSavedResets(accountId, true, { signInId });
    if (savedReset) return accounts.redeemSavedReset(accountId, { signInId });
    return accounts.signIn(accountId, { signInId });
  }

  #hear(signInId: string): void {
    const { auth } = this.#options.api;
    const isOwn = (said: { readonly signInId: string }) => said.signInId === signInId;
    const ends = [
      auth.onNotice((notice) => {
        if (!isOwn(notice)) return;
        this.#change({ notice });
        if (notice.kind === 'device_code' && notice.expiresAt !== undefined) this.#expireAt(notice.expiresAt);
      }),
      auth.onPrompt((question) => {
        if (isOwn(question)) this.#change({ question });
      }),
    ];
    this.#endHearing = () => {
      for (const end of ends) end();
    };
  }

  #expireAt(time: number): void {
    const { now = Date.now } = this.#options;
    clearTimeout(this.#expiry);
    this.#expiry = setTimeout(() => {
      if (this.#id !== null) this.#stop(this.#id);
      this.#end({ state: 'expired' });
    }, time - now());
  }

  #fail(failure: string): void {
    this.#end({ state: 'failed', failure });
  }

  /** It has ended, and the person has yet to say how to go on. */
  #end(change: Partial<SignInView>): void {
    this.#letGo();
    this.#change({ question: null, ...change });
  }

  #forget(): void {
    this.#letGo();
    if (this.#view) this.#show(null);
  }

  #letGo(): void {
    this.#endHearing();
    this.#endHearing = () => {};
    clearTimeout(this.#expiry);
    this.#id = null;
  }

  /** Whoever stops a sign-in need not wait for it, and one that has ended meanwhile needs no stopping. */
  #stop(id: string): void {
    this.#options.api.auth.stop(id).catch(() => {});
  }

  #change(change: Partial<SignInView>): void {
    if (this.#view) this.#show({ ...this.#view, ...change });
  }

  #show(view: SignInView | null): void {
    this.#view = view;
    this.#options.show(view);
  }
}
