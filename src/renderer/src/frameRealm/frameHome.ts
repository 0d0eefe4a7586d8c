/*
 * Answers what a frame's documents ask of the home: reads that stay open, requests to the frame's
 * own store, and fetches. Subscriptions, store requests and fetches are checked against the grants
 * as they stand at that moment, and a missing home or grant gives a refusal instead of an
 * exception. Open reads push values through the post callback until they are unsubscribed or letGo
 * ends them between documents. The store listener spans documents: begin starts it and dispose
 * ends it.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  type PersonalStoreChange,
  type PersonalStoreRequest,
  personalStoreRequestSchema,
  type StoreSlice,
} from '../../../shared/panels/panelStore.ts';
import type { ReadGrant } from '../../../shared/reads/namedRead.ts';
import { type ReadSource, ReadSubscriptionError } from '../../../shared/reads/readSource.ts';
import { transferReadValue } from '../../../shared/reads/readTransfer.ts';
import type { NetAnswer, NetRequest } from '../../../shared/records/netRequest.ts';
import { answerWith, type FrameAnswer, refusal } from './frameAnswer.ts';
import type { FrameRequest, WindowMessage } from './messages.ts';

/** The most reads that one document holds. */
export const FRAME_MAX_SUBSCRIPTIONS = 32;

/** What the home gives to documents that are granted some of it. */
export interface FrameHome {
  readonly reads: ReadSource;
  readonly store: {
    readonly request: (request: PersonalStoreRequest) => Promise<{ readonly value?: unknown }>;
    readonly onChange: (listener: (change: PersonalStoreChange) => void) => () => void;
  };
  readonly fetch: (call: {
    readonly pluginId: string;
    readonly alias: string;
    readonly request: NetRequest;
  }) => Promise<NetAnswer>;
}

/** What a mount grants its documents of the home. */
export interface HomeGrants {
  /**
   * Fetches are made under this id; without it they are refused.
   */
  readonly pluginId?: string;
  /** The named reads that it may hold, and what those may reach. */
  readonly reads?: readonly string[];
  readonly grant?: ReadGrant;
  /** Its own values. */
  readonly store?: StoreSlice;
}

type HomeRequest = Extract<FrameRequest, { readonly verb: 'subscribe' | 'unsubscribe' | 'store' | 'fetch' }>;
type RequestOf<Verb extends HomeRequest['verb']> = Extract<HomeRequest, { readonly verb: Verb }>;

/** Serves what the documents of one frame ask of the home. */
export class FrameHomeRequests {
  readonly #home: FrameHome | undefined;
  /**
   * A function, not a value, so changed grants count from the next request on. Reads that are
   * already open are not checked again.
   */
  readonly #grants: () => HomeGrants;
  readonly #post: (message: WindowMessage) => void;
  /**
   * The function that ends each open read, under the sub number that the document chose. Its size
   * is what the limit is measured against.
   */
  readonly #reads = new Map<number, () => void>();
  #endStore: (() => void) | undefined;

  constructor(home: FrameHome | undefined, grants: () => HomeGrants, post: (message: WindowMessage) => void) {
    this.#home = home;
    this.#grants = grants;
    this.#post = post;
  }

  get subscriptionCount(): number {
    return this.#reads.size;
  }

  /** A document has begun: from the first on, the frame hears what changes in its store. */
  begin(): void {
    // A listener that is already set stays, so a second document doesn't make each change arrive
    // twice. If there was no store grant yet, the next begin tries again.
    if (this.#endStore || !this.#home || !this.#grants().store) return;
    this.#endStore = this.#home.store.onChange(({ extensionId, draft, key }) => {
      // The draft must match exactly, so a grant without one ignores changes to a draft. Only the
      // key is posted, and the document has to ask for the new value itself.
      const own = this.#grants().store;
      if (own?.extensionId === extensionId && own.draft === draft) this.#post({ type: 'store', key });
    });
  }

  /** Another document is on its way: it holds nothing yet. */
  letGo(): void {
    for (const end of this.#reads.values()) end();
    this.#reads.clear();
  }

  dispose(): void {
    this.letGo();
    this.#endStore?.();
  }

  subscribe({ sub, read, args }: RequestOf<'subscribe'>): FrameAnswer {
    const { reads = [], grant } = this.#grants();
    if (!this.#home || !reads.includes(read)) {
      return refusal('read_not_declared', `this frame was granted no read "${read}"`);
    }
    // A sub number already in use may pass at the limit because it replaces its own read: with 32
    // held, sub 5 can be subscribed again, but sub 99 can't be added.
    if (this.#reads.size >= FRAME_MAX_SUBSCRIPTIONS && !this.#reads.has(sub)) {
      return refusal('too_many_subscriptions', `a frame holds at most ${FRAME_MAX_SUBSCRIPTIONS} reads`);
    }
    // The last value sent for this subscription, from which the next transfer works out what the
    // document already has. It starts undefined, so the first value goes whole, also when a sub
    // number is used again.
    let held: unknown;
    const listener = {
      onValue: (value: unknown) => {
        this.#post({ type: 'value', sub, ...transferReadValue(held, value) });
        held = value;
      },
      onError: (error: {
        readonly code: 'read_unknown' | 'bad_args' | 'read_failed';
        readonly message: string;
      }) => this.#post({ type: 'read-failed', sub, error }),
    };
    try {
      const end = this.#home.reads.subscribe(read, args, listener, grant);
      // The old read under this number ends only once the new one has opened. If subscribe throws,
      // the old one keeps running and stays in the map.
      this.#reads.get(sub)?.();
      this.#reads.set(sub, end);
      return { ok: true };
    } catch (error) {
      return refusal(error instanceof ReadSubscriptionError ? error.code : 'read_failed', errorWords(error));
    }
  }

  unsubscribe({ sub }: RequestOf<'unsubscribe'>): FrameAnswer {
    // An unknown number ends nothing and is still answered with ok, so unsubscribing twice does no
    // harm.
    this.#reads.get(sub)?.();
    this.#reads.delete(sub);
    return { ok: true };
  }

  /** Whose store it is comes from the mount, so a document can't name another's. */
  async askStore({ ask }: RequestOf<'store'>): Promise<FrameAnswer> {
    const { store } = this.#grants();
    if (!this.#home || !store) return refusal('capability_not_granted', 'this frame has no store');
    // Object turns null or undefined into an empty object, which the schema can then judge. The
    // draft is taken out because a grant without one would not overwrite it, whereas the extension
    // id is replaced by the spread of store below.
    const { draft: _, ...asked } = Object(ask);
    const { success, data, error } = personalStoreRequestSchema.safeParse({ ...asked, ...store });
    if (!success) return refusal('bad_request', error.issues[0]?.message ?? 'malformed store request');
    try {
      return answerWith((await this.#home.store.request(data)).value);
    } catch (failure) {
      return refusal('store_failed', errorWords(failure));
    }
  }

  async fetch({ alias, request }: RequestOf<'fetch'>): Promise<FrameAnswer> {
    const { pluginId } = this.#grants();
    if (!this.#home || pluginId === undefined) {
      return refusal('capability_not_granted', 'this frame fetches nothing');
    }
    try {
      const answer = await this.#home.fetch({ pluginId, alias, request });
      if (answer.ok) return answerWith(answer);
      const { code, message } = answer.error;
      // This code passes through unchanged. Others become fetch_failed, with the original code
      // kept at the front of the message.
      return code === 'capability_not_granted'
        ? refusal(code, message)
        : refusal('fetch_failed', `${code}: ${message}`);
    } catch (error) {
      return refusal('fetch_failed', errorWords(error));
    }
  }
}
