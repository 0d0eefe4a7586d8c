import { randomUUID } from 'node:crypto';
import { contractChange } from '../../shared/contract/contractChanges.ts';
import type { InvokeChannel } from '../../shared/ipc.ts';
import {
  isWindowValueChannel,
  type WindowAnswer,
  type WindowAsked,
  type WindowReadChannel,
} from '../../shared/records/windowAsk.ts';
import { WINDOW_ANSWER_WAIT_MS } from './keyReminders.ts';

/** A change that a window made in a setting it keeps as its own. */
export interface WindowChange {
  readonly result: unknown;
  /** What the setting's read answered in that window just before the change, and after it. */
  readonly from: unknown;
  readonly to: unknown;
}

/** The windows that other computers, and this one, show this home in. */
export interface ViewWindows {
  /** What a window of that computer keeps as its own. Nothing when none answers in time. */
  read(deviceId: string, channel: WindowReadChannel): Promise<{ readonly result: unknown } | undefined>;
  /**
   * Has a window of that computer make a change in its own look, layout or keys, of these fields alone where some are
   * named. Nothing when no window answers in time.
   */
  change(
    deviceId: string,
    channel: InvokeChannel,
    args: readonly unknown[],
    fields?: readonly string[],
  ): Promise<WindowChange | undefined>;
}

/** Sends something to one window of a computer that speaks a change of the contract. Answers whether there is one. */
type SendToWindow = (
  deviceId: string,
  channel: 'amx:window:ask',
  payload: WindowAsked,
  to: { readonly change: string; readonly one: true },
) => boolean;

const WINDOW_ASKS = contractChange('window-asks');

/** Asks the windows over the link, and waits for their answers. */
export class AskedWindows implements ViewWindows {
  readonly #send: SendToWindow;
  readonly #waitMs: number;
  readonly #waiting = new Map<string, (answer: WindowAnswer) => void>();

  constructor(send: SendToWindow, waitMs = WINDOW_ANSWER_WAIT_MS) {
    this.#send = send;
    this.#waitMs = waitMs;
  }

  read(deviceId: string, channel: WindowReadChannel): Promise<WindowChange | undefined> {
    return this.#ask(deviceId, { channel, args: [] });
  }

  async change(
    deviceId: string,
    channel: InvokeChannel,
    args: readonly unknown[],
    fields?: readonly string[],
  ): Promise<WindowChange | undefined> {
    if (!isWindowValueChannel(channel)) return undefined;
    return this.#ask(deviceId, { channel, args: [...args], ...(fields && { fields: [...fields] }) });
  }

  answer(id: string, answer: WindowAnswer): void {
    this.#waiting.get(id)?.(answer);
  }

  async #ask(deviceId: string, ask: Omit<WindowAsked, 'id'>): Promise<WindowChange | undefined> {
    const id = randomUUID();
    const answered = Promise.withResolvers<WindowAnswer | undefined>();
    this.#waiting.set(id, answered.resolve);
    const patience = setTimeout(answered.resolve, this.#waitMs, undefined);
    try {
      const isSent = this.#send(
        deviceId,
        'amx:window:ask',
        { id, ...ask },
        { change: WINDOW_ASKS, one: true },
      );
      const answer = isSent ? await answered.promise : undefined;
      if (answer?.ok === false) throw new Error(answer.error);
      return answer;
    } finally {
      clearTimeout(patience);
      this.#waiting.delete(id);
    }
  }
}
