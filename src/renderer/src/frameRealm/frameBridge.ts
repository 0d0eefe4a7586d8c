import type { NetRequest } from '../../../shared/records/netRequest.ts';

/** What the window tells a document without being asked. */
export interface FrameNews {
  /** What a document of the app's draws. */
  readonly state: unknown;
  readonly theme: 'dark' | 'light';
  /** The key of its own store that holds something else than before. */
  readonly store: string;
}

export interface HeldListener {
  onValue(value: unknown): void;
  onError?(error: { readonly code: string; readonly message: string }): void;
}

/** `window.amx`: the one way of a document to the app. What its mount doesn't grant is refused. */
export interface FrameBridge {
  action(action: string, value?: unknown): Promise<unknown>;
  /** The contents of a data file that the body names. */
  data(src: string): Promise<unknown>;
  /** Sets something that goes with the person's choice, like an answer of that name. */
  stage(name: string, value: unknown): void;
  /** Has the part around an element that may fill the window do so, or no longer. Only the person's own press lends it that. */
  expand(element: Element): void;
  subscribe(read: string, args: Record<string, unknown>, listener: HeldListener): () => void;
  /** Asks the document's own store for one thing. */
  store(ask: unknown): Promise<unknown>;
  fetch(alias: string, request: Partial<NetRequest> & Pick<NetRequest, 'path'>): Promise<unknown>;
  on<Type extends keyof FrameNews>(type: Type, listener: (news: FrameNews[Type]) => void): () => void;
}
