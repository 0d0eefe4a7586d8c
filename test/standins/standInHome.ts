import { createApi } from '../../src/preload/createApi.ts';
import type {
  InvokeArguments,
  InvokeChannel,
  InvokeResponse,
  PushChannel,
  PushPayload,
} from '../../src/shared/ipc.ts';
import type { SteerwrightApi } from '../../src/shared/pageApi.ts';

/** What the home answers, by channel. Every other request fails. */
export type HomeAnswers = {
  [Channel in InvokeChannel]?: (
    ...args: InvokeArguments<Channel>
  ) => InvokeResponse<Channel> | Promise<InvokeResponse<Channel>>;
};

export interface StandInHome {
  readonly api: SteerwrightApi;
  /** What the window has asked, in order, as "channel" and its arguments. */
  readonly asked: readonly (readonly [string, ...unknown[]])[];
  readonly push: <Channel extends PushChannel>(channel: Channel, payload: PushPayload<Channel>) => void;
}

/** A home for code of the window's page: it answers and pushes what the test says, through the real page API. */
export function standInHome(answers: HomeAnswers): StandInHome {
  const asked: [string, ...unknown[]][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const api = createApi({
    async request(channel, args) {
      asked.push([channel, ...args]);
      return answerFrom(answers, channel, args);
    },
    listen(channel, listener) {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      return () => heard.delete(listener);
    },
    pathOf: async () => null,
  });
  return {
    api,
    asked,
    push(channel, payload) {
      for (const listener of listeners.get(channel) ?? []) listener(payload);
    },
  };
}

export function answerFrom(answers: HomeAnswers, channel: string, args: readonly unknown[]): unknown {
  const answer: unknown = Reflect.get(answers, channel);
  if (typeof answer !== 'function') throw new Error('The home does not answer.');
  return Reflect.apply(answer, undefined, args);
}
