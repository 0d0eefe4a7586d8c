import type { Core } from '../../src/core/index.ts';
import { startHome } from '../../src/main/startHome.ts';
import type { Card } from '../../src/shared/cards/card.ts';
import type { ConversationRound } from '../../src/shared/records/conversation.ts';
import type { ZwEvent } from '../../src/shared/records/event.ts';
import { testHost } from './testCore.ts';

/** A home whose steerwright answers on a local endpoint, asked as a window asks it. */
export class TalkingHome {
  readonly core: Core;
  readonly events: ZwEvent[] = [];
  readonly #waiting = new Set<() => void>();

  constructor(core: Core) {
    this.core = core;
    core.events.subscribe((...push) => {
      if (push[0] === 'amx:event') this.events.push(push[1]);
      for (const look of this.#waiting) queueMicrotask(look);
    });
  }

  /** Starts on a folder, which keeps where the seat is once it was given an endpoint. */
  static async start(folder: string, endpoint?: string): Promise<TalkingHome> {
    const home = new TalkingHome(await startHome(testHost(folder)));
    try {
      if (endpoint !== undefined) await home.seatOn(endpoint);
    } catch (error) {
      await home.core.dispose();
      throw error;
    }
    return home;
  }

  async seatOn(endpoint: string, model = 'small:3b'): Promise<void> {
    await this.core.dispatch('amx:settings:local-orchestrator:set', [{ enabled: true, endpoint, model }]);
  }

  async say(words: string): Promise<void> {
    await this.core.dispatch('amx:converse', [words]);
  }

  /** Resolves as soon as it holds, looking again whenever the core tells something. */
  until(holds: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (!holds()) return;
        this.#waiting.delete(look);
        resolve();
      };
      this.#waiting.add(look);
      look();
    });
  }

  /** Resolves once this many turns have ended since the start. */
  async turnsEnded(count: number): Promise<void> {
    await this.until(() => this.events.filter((event) => isRest(event)).length >= count);
  }

  async press(cardId: string, actionId: string): Promise<unknown> {
    return this.core.dispatch('amx:cards:act', [cardId, actionId, 'chrome']);
  }

  get cards(): readonly Card[] {
    return this.core.services.cards.snapshot();
  }

  /** The conversation as it is read page by page, the oldest round first. */
  async rounds(): Promise<readonly ConversationRound[]> {
    return (await this.core.dispatch('amx:conversation:thread', [{ limit: 100 }])).rounds;
  }
}

function isRest(event: ZwEvent): boolean {
  return event.type === 'steerwright_state' && !event.busy;
}

/** As a program of its own: says something to the steerwright, and then runs until it is killed. */
const [folder, endpoint, ...words] = process.argv.slice(2);
if (import.meta.main && folder && endpoint) {
  const home = await TalkingHome.start(folder, endpoint);
  home.core.services.steerwright.notifyOp('[zw-op] the tide turns', 'agent');
  for (const each of words) await home.say(each);
}
