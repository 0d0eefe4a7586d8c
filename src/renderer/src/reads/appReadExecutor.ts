import { PAGE_API, type SteerwrightApi } from '../../../shared/pageApi.ts';
import type { TaskBoard } from '../../../shared/records/taskBoard.ts';
import { onResync } from '../state/home/resyncReads.ts';
import { shellStore } from '../state/shell.ts';
import { type BoardFacts, followBoard } from './boardWithCards.ts';
import { type ReadApi, ReadExecutor } from './readExecutor.ts';
import { sharedSubscription } from './sharedSubscription.ts';

/** The window's one executor, made when something is first held. */
export function appReadExecutor(): ReadExecutor {
  executor ??= new ReadExecutor(steerwrightReadApi(ambrovex, shellStore));
  return executor;
}

let executor: ReadExecutor | undefined;

/** Whoever holds the board, as the window's store does. */
export interface BoardHolder {
  getState(): BoardFacts;
  subscribe(listener: (now: BoardFacts) => void): () => void;
}

/** Reads over the page API. The board comes from the window's own, which follows every push already. */
export function steerwrightReadApi(api: SteerwrightApi, store: BoardHolder): ReadApi {
  const methods = methodsOf(api);
  const methodOf = (use: string) => {
    const method = methods.get(use);
    if (!method) throw new Error(`The page API has nothing for ${use}.`);
    return method;
  };
  const board = sharedSubscription<TaskBoard, TaskBoard>(
    (listener) => {
      const follow = followBoard(listener);
      follow(store.getState());
      return store.subscribe(follow);
    },
    (value) => value,
  );
  return {
    ask: async (channel, request) => methodOf(`${channel} asked`)(...request),
    on: (listener) => api.on(listener),
    onPush: (channel, listener) => {
      const end = methodOf(`${channel} heard`)(() => listener());
      return () => typeof end === 'function' && end();
    },
    onPushed: (name, listener) => (name === 'tasks.board' ? board(listener) : () => {}),
    onResync,
  };
}

type Method = (...args: readonly unknown[]) => unknown;

/** The page API's methods by their channels. One whose name begins with "on" hears, every other asks. */
function methodsOf(api: object, table: object = PAGE_API): ReadonlyMap<string, Method> {
  return new Map(
    Object.entries(table).flatMap(([name, channel]): readonly (readonly [string, Method])[] => {
      const method: unknown = Reflect.get(api, name);
      if (typeof channel === 'object') return [...methodsOf(Object(method), channel)];
      if (typeof method !== 'function') return [];
      const use = /^on[A-Z]/.test(name) ? 'heard' : 'asked';
      return [[`${channel} ${use}`, (...args) => Reflect.apply(method, api, args)]];
    }),
  );
}
