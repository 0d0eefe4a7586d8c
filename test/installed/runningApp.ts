/*
 * Talks to an app through the local door in its data folder, with typed channels over one link.
 * The link goes by the folder and not by a process, so the same object can be used while one app
 * ends and another version takes its place. The constructor starts the link, and close ends it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { HomeLink } from '../../src/core/connection/homeLink.ts';
import { dialLocalDoor } from '../../src/core/connection/localDoor.ts';
import type { CoreInvokeChannel, InvokeRequest, InvokeResponse } from '../../src/shared/ipc.ts';

const GRANT = { deviceId: '', kind: 'view', at: '', homeKey: '', key: '', cert: '' } as const;

/** Whichever app runs on a data folder, asked through the door of its own windows. */
export class RunningApp {
  readonly #link: HomeLink;

  constructor(dataFolder: string) {
    this.#link = new HomeLink({
      ...{ grant: GRANT, as: 'view', now: Date.now, retryMs: [100], onPush: () => {} },
      dial: async () => ({ socket: await dialLocalDoor(`${dataFolder}/local-door`) }),
    });
    this.#link.start();
  }

  ask<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: InvokeRequest<Channel>,
  ): Promise<InvokeResponse<Channel>> {
    return this.#link.invoke(channel, args as readonly unknown[]) as Promise<InvokeResponse<Channel>>;
  }

  /** Resolves once an app of this version answers. */
  async runs(version: string): Promise<void> {
    // A failed request counts as no answer yet, and an answer from another version is passed over.
    // There is no time limit, so a version that never starts keeps the caller here.
    for (;;) {
      const answer = await this.ask('amx:app:healthcheck', []).catch(() => undefined);
      if (answer?.version === version) return;
      await sleep(100);
    }
  }

  async close(): Promise<void> {
    await this.#link.close();
  }
}
