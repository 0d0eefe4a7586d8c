import { refusal } from '../forge/api/apiRequest.ts';
import type { ForgeApi } from '../forge/api/forgeApi.ts';

/** How many raw requests one task may send. */
export const API_CALLS_PER_TASK = 200;
/** After this time whoever isn't a task may send as many again. */
const RENEWED_AFTER_MS = 60 * 60_000;

/** How many requests a caller may send, and whether it may send as many again later. */
export interface Allowance {
  readonly most: number;
  readonly renews: boolean;
}

const OF_A_TASK: Allowance = { most: API_CALLS_PER_TASK, renews: false };

interface Spent {
  calls: number;
  since: number;
}

/** Counts the raw requests of each caller as they leave, and sends none beyond its allowance. */
export class CallBudget {
  readonly #now: () => number;
  readonly #spent = new Map<string, Spent>();

  constructor(now: () => number) {
    this.#now = now;
  }

  /** The same API, whose requests count against the caller's allowance. */
  counted(api: ForgeApi, caller: string, allowance = OF_A_TASK): ForgeApi {
    const { sendFile } = api;
    const spend = () => this.#spend(caller, api.place, allowance);
    return {
      ...api,
      call: async (...request) => {
        spend();
        return api.call(...request);
      },
      ...(sendFile && {
        sendFile: async (route, file) => {
          try {
            spend();
          } catch (error) {
            file.stream.destroy();
            throw error;
          }
          return sendFile.call(api, route, file);
        },
      }),
    };
  }

  #spend(caller: string, place: string, { most, renews }: Allowance): void {
    const now = this.#now();
    const spent = this.#spent.get(caller);
    const isOver = spent === undefined || (renews && now - spent.since >= RENEWED_AFTER_MS);
    const { calls, since } = isOver ? { calls: 0, since: now } : spent;
    if (calls >= most) {
      throw refusal(`the allowance of ${most} ${place} calls is spent. Go on with what you have read`);
    }
    this.#spent.set(caller, { calls: calls + 1, since });
  }
}
