// Ten other computers, as the bench of the link needs them.

import { HomeLink } from '../../../src/core/connection/homeLink.ts';
import type { DeviceGrant } from '../../../src/shared/records/device.ts';
import { median } from '../../figures.ts';

/**
 * What the parent may ask. Connect has to come first: the other two use the first link and answer
 * 0 when there is none.
 */
export type Asked =
  | { readonly ask: 'connect'; readonly grants: readonly DeviceGrant[] }
  | { readonly ask: 'requests'; readonly count: number }
  | { readonly ask: 'missed'; readonly count: number };
export interface Measured {
  readonly ms: number;
}

const links: HomeLink[] = [];
/**
 * Pushes still to come back in the running round; only the first link counts them down.
 */
let missed = 0;
let welcomedAt = 0;
let allBack = Promise.withResolvers<number>();

process.on('message', (asked: Asked) => {
  void measure(asked).then((ms) => process.send?.({ ms } satisfies Measured));
});

async function measure(asked: Asked): Promise<number> {
  if (asked.ask === 'connect') {
    await Promise.all(asked.grants.map((grant, place) => connected(grant, place === 0)));
    return 0;
  }
  const [link] = links;
  if (!link) return 0;
  if (asked.ask === 'requests') {
    const times: number[] = [];
    for (let request = 0; request < asked.count; request += 1) {
      const began = performance.now();
      await link.invoke('amx:app:healthcheck', []);
      times.push(performance.now() - began);
    }
    return median(times);
  }
  // The count and a fresh promise are in place before the line breaks, so no returning push meets
  // those of an earlier round.
  missed = asked.count;
  allBack = Promise.withResolvers();
  link.breakLine();
  return allBack.promise;
}

function connected(grant: DeviceGrant, isMeasured: boolean): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const link = new HomeLink({
    ...{ grant, as: 'view', now: Date.now, retryMs: [1_000] },
    onPush: ({ isMissed }) => {
      if (!isMeasured || !isMissed) return;
      // With 1,000 asked for, the thousandth push marked as missed ends the round. The time runs
      // from the latest catch-up, so the wait before reconnecting is not in it.
      missed -= 1;
      if (missed === 0) allBack.resolve(performance.now() - welcomedAt);
    },
    onCatchUp: () => {
      welcomedAt = performance.now();
    },
  });
  // This may fire again after later reconnects; resolving a settled promise does nothing.
  link.onState(({ contact }) => contact === 'in-reach' && resolve());
  links.push(link);
  link.start();
  return promise;
}
