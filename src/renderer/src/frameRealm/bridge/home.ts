import { receiveReadValue } from '../../../../shared/reads/readTransfer.ts';
import type { FrameBridge, FrameNews, HeldListener } from '../frameBridge.ts';
import { hear } from './channel.ts';
import { ask } from './requests.ts';

interface Holding {
  value: unknown;
  readonly listener: HeldListener;
}

const held = new Map<number, Holding>();
let last = 0;

/** Holds a value of the app by its name, until the returned function is called. */
export const subscribe: FrameBridge['subscribe'] = (read, args, listener) => {
  last += 1;
  const sub = last;
  held.set(sub, { value: undefined, listener });
  ask({ verb: 'subscribe', sub, read, args }).catch((error: Error) => {
    if (held.delete(sub)) listener.onError?.({ code: error.name, message: error.message });
  });
  return () => {
    if (held.delete(sub)) void ask({ verb: 'unsubscribe', sub });
  };
};

hear('value', ({ sub, ...message }) => {
  const holding = held.get(sub);
  if (!holding) return;
  holding.value = receiveReadValue(holding.value, message);
  holding.listener.onValue(holding.value);
});
hear('read-failed', ({ sub, error }) => held.get(sub)?.listener.onError?.(error));

/** Hears what the window tells of the document's place, or of its store, until the returned function is called. */
export function on<Type extends keyof FrameNews>(
  type: Type,
  listener: (news: FrameNews[Type]) => void,
): () => void {
  const listeners = news[type];
  const own = (told: FrameNews[Type]) => listener(told);
  listeners.add(own);
  return () => listeners.delete(own);
}

const news: { readonly [Type in keyof FrameNews]: Set<(told: FrameNews[Type]) => void> } = {
  state: new Set(),
  theme: new Set(),
  store: new Set(),
};
hear('state', ({ state }) => tellAll(news.state, state));
hear('theme', ({ theme }) => tellAll(news.theme, theme));
hear('store', ({ key }) => tellAll(news.store, key));

/** One that throws stops none of the others. */
function tellAll<News>(listeners: ReadonlySet<(told: News) => void>, told: News): void {
  for (const listener of [...listeners]) {
    try {
      listener(told);
    } catch (error) {
      reportError(error);
    }
  }
}
