/*
 * Brings one marked mail into a home by several routes, has everything taken from outside deleted,
 * and searches the saved files for the mark. The steerwright gets it as an event and through an
 * approved search, and two crewmates read it, one of them also as an attachment. One crewmate is
 * kept in the middle of its turn during the deletion, so its words may go only after that turn
 * ends. The checks that the words were there come first, since their absence would otherwise prove
 * nothing.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { REMOVED_WORDS_NOTE } from '../src/core/session/outsideWords/scrub.ts';
import { STEERWRIGHT_RECIPIENT } from '../src/core/storage/inbox/recipients.ts';
import { NOTICE_ACCEPTED } from '../src/shared/integrations/notice.ts';
import { CrewHome, ON_NO_MODEL, serveModels } from './standins/crewHome.ts';
import { filesWith } from './standins/filesWith.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { CLIENT, GoogleStandIn } from './standins/google/googleStandIn.ts';
import { type ModelAnswer, type ModelRequest, ModelServer } from './standins/modelServer.ts';
import { AskedPerson, SecretStore } from './standins/secretStore.ts';
import { testFolder } from './standins/testCore.ts';
import { until } from './standins/until.ts';

/** Stands in the mail's subject, in its words and in its attachment. */
const CANARY = 'heron-at-dusk';
/**
 * The input stands as JSON between single quotes in a shell command, so it must not hold an
 * apostrophe itself.
 */
const call = (action: string, input: object): ModelAnswer => {
  const command = `ambrovex-integrations-axi call Google ${action} '${JSON.stringify(input)}'`;
  return { calls: [{ name: 'bash', args: { command } }] };
};

test("a mail goes from all that is saved at the captain's word, but for a conversation that is under way", async (t) => {
  const google = await new GoogleStandIn().serve(t);
  const server = await ModelServer.start();
  const folder = testFolder(t);
  serveModels(folder, server);
  const store = new SecretStore();
  const home = await CrewHome.start(folder, {
    googleHere: google.endpoints,
    secretCustody: () => store,
    freshAuthentication: new AskedPerson(),
  });
  t.after(async () => {
    await home.stop();
    await server.close();
  });
  const { services, dispatch, events } = home.core;
  const { integrations, scheduler, inbox, steerwright, savedOutsideData, cards } = services;
  // This has to listen before the sign-in is dispatched, or nobody would press the page that it
  // opens.
  events.subscribe((...push) => {
    if (push[0] === 'amx:app:sign-in-page') void fetch(google.press(push[1].url));
  });
  const client = JSON.stringify({ installed: { client_id: CLIENT.id, client_secret: CLIENT.secret } });
  await dispatch('amx:integrations:keep-client', ['google', client]);
  await dispatch('amx:integrations:sign-in', ['google', NOTICE_ACCEPTED]);
  // The search action gets no rule here, and its call further down is the one that asks by a card.
  for (const action of ['read_message', 'save_attachment']) integrations.setRule('google', action, true);
  await dispatch('amx:settings:local-orchestrator:set', [
    { enabled: true, endpoint: server.url, model: 'small:3b' },
  ]);

  // Told as an event.
  const event = { kind: 'event', integration: 'google', event: 'message_arrived' } as const;
  // The order is armed before the mail comes in, so that the mail counts as having arrived after
  // it.
  await scheduler.armed(scheduler.create(event, 'Look: {{events}}'));
  google.account.receive(
    {
      ...{ subject: `A ${CANARY}`, plaintextBody: `It stands there, ${CANARY}.` },
      attachments: [
        { partId: '1', filename: 'heron.txt', mimeType: 'text/plain', bytes: Buffer.from(`Seen: ${CANARY}`) },
      ],
    },
    Date.now(),
  );
  await scheduler.lookNow('google');
  await home.until(() => inbox.allFor(STEERWRIGHT_RECIPIENT).length === 0 && !steerwright.isBusy());

  // Read by two crewmates, attached as a file, and answered after a click.
  const goesOn = Promise.withResolvers<ModelAnswer>();
  // Each brief has a queue of answers, and each request takes the next one. A request with no
  // known brief, or with an empty queue, gets "Done."
  const steps: Readonly<Record<string, ((request: ModelRequest) => ModelAnswer | Promise<ModelAnswer>)[]>> = {
    'Read all': [
      () => call('read_message', { id: 'mail-1' }),
      () => call('save_attachment', { id: 'mail-1', part: '1' }),
      ({ turns }) => {
        // The saved file's name carries an added part, as in heron-ab1.txt, so its path is read
        // from the tool's answer.
        const [path = ''] = /\/\S+heron-\w+\.txt/.exec(turns.at(-1)?.text ?? '') ?? [];
        return { calls: [{ name: 'read', args: { path } }] };
      },
      () => call('search_mail', { terms: 'heron' }),
    ],
    'Read slowly': [() => call('read_message', { id: 'mail-1' }), () => goesOn.promise],
  };
  server.otherwise = async (request) => {
    const brief = Object.keys(steps).find((one) => request.turns.some(({ text }) => text.includes(one)));
    return (await steps[brief ?? '']?.shift()?.(request)) ?? 'Done.';
  };
  const project = repository(join(repositoriesFolder('', t), 'shop'), { 'a.txt': 'a' });
  await home.commission('t1', 'Read all', project, ON_NO_MODEL);
  await home.commission('t2', 'Read slowly', project, ON_NO_MODEL);
  // An empty queue for the slow reader means that its second request is already waiting on goesOn,
  // so it has the mail in its conversation and its turn is open.
  await home.until(() => home.activity('t1') === 'idle' && steps['Read slowly']?.length === 0);
  const card = cards.snapshot().find(({ taskId }) => taskId === 't1') ?? assert.fail('no card asks');
  const once = card.actions.find(({ id }) => id.startsWith('once-')) ?? assert.fail('no choice');
  await dispatch('amx:cards:act', [card.id, once.id, 'chrome']);
  /** The last request that tells the words, as the model reads it. */
  const readBy = (words: string) =>
    server.requests
      .findLast(({ turns }) => turns.some(({ text }) => text.includes(words)))
      ?.turns.map(({ text }) => text)
      .join('\n') ?? '';
  // The search result must have reached a model request with the mail's words in it before the
  // deletion is tried.
  await home.until(
    () => readBy('(search_mail), and it was answered').includes(CANARY) && !steerwright.isBusy(),
  );

  const holding = () => filesWith(folder, CANARY).map((path) => path.slice(folder.length + 1));
  assert.ok(holding().some((path) => path.startsWith('crewmates/t1/temp/handed-over/heron-')));
  const { conversations, waiting } = await dispatch('amx:integrations:delete-outside', []);
  // News can have the steerwright at work as well.
  assert.ok(conversations + waiting === 3 && waiting >= 1);
  const isOf = (agent: string) => (path: string) => path.startsWith(agent);
  assert.ok(holding().some(isOf('crewmates/t2/sessions/')));
  // An idle crewmate's files are free of the words as soon as the call returns, the handed-over
  // attachment included.
  assert.deepEqual(holding().filter(isOf('crewmates/t1/')), []);
  goesOn.resolve('Done.');
  // Each round sweeps again, because t2's words can go only after its turn has really ended.
  await until(async () => {
    await savedOutsideData.sweep();
    return holding().length === 0;
  });

  await services.supervisor.members.steer.steerCrewmate('t1', 'Go on', 'captain');
  // The conversation of t1 itself survives: it can still be steered, and the model reads a note
  // where the words were.
  await home.until(() => readBy('Go on').includes(REMOVED_WORDS_NOTE));
  assert.ok(!readBy('Go on').includes(CANARY));
});
