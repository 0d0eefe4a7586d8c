import type { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { takesWork } from '../../shared/contract/gates.ts';
import {
  type WorkOrderChannel,
  type WorkOrderRequest,
  type WorkOrderResponse,
  workOrders,
} from '../../shared/link/workOrders.ts';
import { orAborted } from '../common/orAborted.ts';
import { DeviceOutOfReachError, type WorkDevices } from '../connection/workLink.ts';

export type Roster = WorkOrderResponse<'amx:session:roster'>;

export interface WorkComputersOptions {
  readonly work: WorkDevices;
  /** Brings this home and a computer that is back to one state; orders that wait for it go on behind that. */
  readonly met: (deviceId: string, roster: Roster) => Promise<void>;
  /** Both are at one, and that computer takes work. */
  readonly reached: (deviceId: string) => void;
  readonly onProblem: (line: string) => void;
}

/** One contact with a computer, from its connection to its end. */
interface Contact {
  /** Settles once both sides are at one. */
  readonly settled: PromiseWithResolvers<void>;
  isSettled?: true;
}

/** The computers that run work, as the home orders things of them. An answer that doesn't fit is refused whole. */
export class WorkComputers {
  readonly #options: WorkComputersOptions;
  readonly #contacts = new Map<string, Contact>();

  constructor(options: WorkComputersOptions) {
    this.#options = options;
  }

  /** From now on each contact begins with that computer's roster. Answers what ends that. */
  watch(): () => void {
    return this.#options.work.onWorkDevice(({ deviceId, contact }) => {
      const before = this.#contacts.get(deviceId);
      const next: Contact = { settled: Promise.withResolvers() };
      this.#contacts.set(deviceId, next);
      // Whoever waits looks again.
      if (before && !before.isSettled) before.settled.resolve();
      if (contact === 'in-reach') void this.#meet(deviceId, next);
    });
  }

  /** Whether it takes work from this home now: a turn that begins before both are at one could run beside another. */
  ready(deviceId: string): boolean {
    const { work } = this.#options;
    const { protocolVersion } = work.version(deviceId) ?? {};
    const isSettled = work.inReach(deviceId) && this.#contacts.get(deviceId)?.isSettled === true;
    return isSettled && protocolVersion !== undefined && takesWork(protocolVersion);
  }

  inReach(deviceId: string): boolean {
    return this.#options.work.inReach(deviceId);
  }

  /** Settles once the computer is in reach, and all that happened while it wasn't is known on both sides. */
  async settled(deviceId: string, signal?: AbortSignal): Promise<void> {
    for (;;) {
      const contact = this.#contactOf(deviceId);
      if (contact.isSettled && this.inReach(deviceId)) return;
      await orAborted(contact.settled.promise, signal);
      signal?.throwIfAborted();
    }
  }

  /** Asks once. Without an answer the order may have arrived all the same. */
  async ask<Channel extends WorkOrderChannel>(
    deviceId: string,
    channel: Channel,
    ...request: WorkOrderRequest<Channel>
  ): Promise<WorkOrderResponse<Channel>> {
    const answer = await this.#options.work.ask(deviceId, channel, request);
    const response: z.ZodType = workOrders[channel].response;
    const parsed = response.safeParse(answer);
    if (!parsed.success) throw new Error(`That computer gave ${channel} an answer that doesn't fit.`);
    return parsed.data as WorkOrderResponse<Channel>;
  }

  /** Asks again at each contact, until there is an answer or the signal ends that. The order's id stays the same. */
  async askUntilAnswered<Channel extends WorkOrderChannel>(
    deviceId: string,
    channel: Channel,
    signal: AbortSignal,
    ...request: WorkOrderRequest<Channel>
  ): Promise<WorkOrderResponse<Channel>> {
    return this.throughBreaks(deviceId, signal, () => this.ask(deviceId, channel, ...request));
  }

  /** Does something over the line that can be done again from its start, as often as the line breaks in the middle of it. */
  async throughBreaks<Answer>(
    deviceId: string,
    signal: AbortSignal,
    work: () => Promise<Answer>,
  ): Promise<Answer> {
    for (;;) {
      await this.settled(deviceId, signal);
      try {
        return await work();
      } catch (error) {
        if (!(error instanceof DeviceOutOfReachError)) throw error;
        signal.throwIfAborted();
      }
    }
  }

  async #meet(deviceId: string, contact: Contact): Promise<void> {
    const { met, reached, onProblem } = this.#options;
    try {
      await met(deviceId, await this.ask(deviceId, 'amx:session:roster'));
    } catch (error) {
      if (error instanceof DeviceOutOfReachError) return;
      // The next contact tries again. Until then nobody knows what runs there.
      onProblem(`what ${deviceId} holds could not be taken up: ${errorWords(error)}`);
      return;
    }
    if (this.#contacts.get(deviceId) !== contact) return;
    contact.isSettled = true;
    contact.settled.resolve();
    if (this.ready(deviceId)) reached(deviceId);
  }

  #contactOf(deviceId: string): Contact {
    const known = this.#contacts.get(deviceId);
    if (known) return known;
    const first: Contact = { settled: Promise.withResolvers() };
    this.#contacts.set(deviceId, first);
    return first;
  }
}
