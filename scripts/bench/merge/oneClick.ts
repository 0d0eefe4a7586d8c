import type { TestContext } from 'node:test';
import { mergingHome } from '../../../test/standins/mergingHome.ts';
import { offerMerge } from '../../../test/standins/offerMerge.ts';
import { atMost, type Figure, median } from '../../figures.ts';

const CLICKS = 5;
const MERGE = /\/merge-async$/;

/** How long the app itself takes from the captain's click until the merge leaves, with all that it reads again before. */
export async function* measureClicks(): AsyncGenerator<Figure> {
  const ends: (() => unknown)[] = [];
  const context = { after: (end: () => unknown) => void ends.push(end) };
  try {
    const home = await mergingHome(context as unknown as TestContext);
    const { services, web } = home;
    const times: number[] = [];
    for (let click = 0; click < CLICKS; click += 1) {
      const id = `t${click}`;
      const { head } = await home.delivers(id, { [id]: 'work' });
      web.check(head, { name: 'test', conclusion: 'success' });
      const card = offerMerge(services, id, head);
      times.push(await msUntilMerge(() => services.cardActions.act(card, 'merge')));
      await home.home.until(() => services.tasks.get(id)?.status === 'done');
    }
    yield atMost('merge: from the click to the request, beyond the host', median(times), 'ms', 250);
  } finally {
    // One that an end makes runs last, as in a test.
    for (let end = ends.shift(); end; end = ends.shift()) await end();
  }
}

/** The time until the merge request begins, without what was spent waiting for the host's answers before. */
async function msUntilMerge(click: () => Promise<unknown>): Promise<number> {
  const { fetch } = globalThis;
  const left = Promise.withResolvers<number>();
  let waited = 0;
  const begun = performance.now();
  globalThis.fetch = async (input, init) => {
    const at = performance.now();
    if (MERGE.test(new URL(input instanceof Request ? input.url : input).pathname)) left.resolve(at);
    try {
      return await fetch(input, init);
    } finally {
      waited += performance.now() - at;
    }
  };
  try {
    await click();
    return (await left.promise) - begun - waited;
  } finally {
    globalThis.fetch = fetch;
  }
}
