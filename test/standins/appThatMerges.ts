import { startCore } from '../../src/core/index.ts';
import { testHost } from './testCore.ts';

/**
 * The app as a program of its own: it takes the captain's click to merge on a card, and is killed right after its n-th
 * write of a task. Where the merge needs fewer, it ends by itself once the task has closed.
 */
const [folder = '', cardId = '', taskId = '', last = ''] = process.argv.slice(2);
// The code host of the program that began this one answers here through a proxy.
const { fetch } = globalThis;
const host = testHost(folder);
globalThis.fetch = fetch;
const core = await startCore(host);
const { tasks, cardActions } = core.services;
let writes = 0;
tasks.onChange(() => {
  writes += 1;
  if (writes === Number(last)) process.kill(process.pid, 'SIGKILL');
  if (tasks.get(taskId)?.status === 'done') setTimeout(() => process.exit(), 500);
});
await cardActions.act(cardId, 'merge');
