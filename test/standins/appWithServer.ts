import { startCore } from '../../src/core/index.ts';
import { testHost } from './testCore.ts';

/** The app as a program of its own: a task writes through the MCP server at an address, and the captain allows it. */
const [folder = '', address = ''] = process.argv.slice(2);
const { services, dispatch } = await startCore(testHost(folder));
const { tasks, integrations, cards, cardActions } = services;
tasks.create({ id: 't1', title: 'Note the apples', prompt: '', repoId: null });
tasks.starts.claimForDispatch('t1');
await dispatch('amx:integrations:add', [{ name: 'Notes', runs: address }]);
const caller = integrations.for({ kind: 'task', taskId: 't1' });
await caller.call({ integration: 'Notes', action: 'write', input: { text: 'apples' } });
const [card] = cards.about('t1');
const once = card?.actions.find(({ id }) => id.startsWith('once'));
await cardActions.act(card?.id ?? '', once?.id ?? '', 'chrome');
