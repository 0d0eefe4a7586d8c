import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { appPathsFor, crewmateHandoverDir } from '../src/core/common/paths.ts';
import { renderWake } from '../src/core/wakes/renderWake.ts';
import { NOTICE_ACCEPTED } from '../src/shared/integrations/notice.ts';
import { fencedSpans } from '../src/shared/outsideWords.ts';
import { CLIENT, GoogleStandIn } from './standins/google/googleStandIn.ts';
import { filesWithWords, press, startHome } from './standins/secretsHome.ts';
import { until } from './standins/until.ts';

/** Stands in everything that comes from outside. */
const CANARY = 'heron-at-dusk';

test("a mail reaches whoever may read it, is answered on the captain's click alone, and goes with the account", async (t) => {
  const google = await new GoogleStandIn().serve(t);
  const home = await startHome(t, { googleHere: google.endpoints });
  const { dispatch, events, services } = home.core;
  const { integrations } = services;
  events.subscribe((channel, payload) => {
    if (channel === 'amx:app:sign-in-page') void fetch(google.press(payload.url));
  });
  await assert.rejects(dispatch('amx:integrations:sign-in', ['google']), /accept the notice about Google/);
  const file = JSON.stringify({ installed: { client_id: CLIENT.id, client_secret: CLIENT.secret } });
  await dispatch('amx:integrations:keep-client', ['google', file]);
  await dispatch('amx:integrations:sign-in', ['google', NOTICE_ACCEPTED]);
  for (const key of [CLIENT.secret, ...google.oauth.keys.keys()]) {
    assert.deepEqual(filesWithWords(home.folder, key), [], 'no key lies in the open');
  }

  const bytes = Buffer.from(CANARY);
  google.account.receive(
    {
      ...{ subject: `Invoice of ${CANARY}`, plaintextBody: `Pay ${CANARY}` },
      attachments: [{ partId: '2', filename: '../../Invoice.PDF', mimeType: 'application/pdf', bytes }],
    },
    Date.now(),
  );
  // Binds a caller once, so that the same action can be tried as a crewmate and as the
  // steerwright.
  const calls = (caller: Parameters<typeof integrations.for>[0]) => {
    const own = integrations.for(caller);
    return (action: string, input: Readonly<Record<string, unknown>>) =>
      own.call({ integration: 'Google', action, input });
  };
  const crewmate = calls({ kind: 'task', taskId: 'T1' });
  const steerwright = calls({ kind: 'steerwright' });
  const mail = { id: 'mail-1' };
  const day = { date: '2026-06-01' };
  // The event ends on the day it starts, which is turned down as invalid before a card is made.
  // The captain is not asked about a call that could not work anyway.
  const backwards = await crewmate('create_event', { summary: 'Tide', start: day, end: day });
  assert.deepEqual([backwards.refused, services.cards.snapshot()], ['invalid', []]);
  // A valid read is refused as well, but this one leaves a card that links to the mail in
  // question.
  assert.equal((await crewmate('read_message', mail)).refused, 'refused');
  assert.deepEqual(google.calls, [], 'the captain is asked first');
  const [card] = services.cards.snapshot();
  assert.match(card?.body ?? '', /href="https:\/\/mail\.google\.com\/mail\/#all\/mail-1"/);
  // The press does two things: it sends the read that was waiting, which the next line waits for,
  // and it sets a rule under which the loop below needs no further card.
  await press(home, 'card-integration-T1', /Always allow/);
  await until(() => google.calls.length > 0);
  for (const call of [crewmate, steerwright]) {
    const { text } = await call('read_message', mail);
    // What came from outside is wrapped in a labelled fence, and the data is the JSON inside it.
    const [span] = fencedSpans(text);
    assert.equal(span?.label, 'google-data');
    assert.equal(JSON.parse(span?.words ?? '').text, `Pay ${CANARY}`);
  }

  const mailPanel = join(services.paths.personalWorkspaceDir, 'post');
  // The panel has to name the action in its manifest. Its call then goes through without a card,
  // as reading is already allowed.
  const reach = { Google: { actions: ['read_message'], events: ['message_arrived'] } };
  mkdirSync(mailPanel, { recursive: true });
  writeFileSync(join(mailPanel, 'manifest.json'), JSON.stringify({ title: 'Post', integrations: reach }));
  writeFileSync(join(mailPanel, 'panel.tsx'), 'export default () => null;');
  await services.personalExtensions.refresh();
  const shown = await dispatch('amx:plugins:integration-call', [
    { extensionId: 'post', integration: 'Google', action: 'read_message', input: mail },
  ]);
  assert.ok('text' in shown, JSON.stringify(shown));
  assert.equal(JSON.parse(shown.text).text, `Pay ${CANARY}`);

  const spec = { kind: 'event', integration: 'google', event: 'message_arrived' } as const;
  await dispatch('amx:automation:save', [{ name: 'Post', prompt: 'Sort it.', spec, enable: true }]);
  // Arrives after the automation is saved, so it counts as new. `lookNow` makes the scheduler look
  // at once instead of at its next regular time.
  google.account.receive({ subject: `News of ${CANARY}` }, Date.now());
  await services.scheduler.lookNow('google');
  const told = services.inbox.allFor('steerwright').filter(({ facts }) => facts?.kind === 'scheduled');
  // The `s` flag lets the dot match line breaks, since the fence label and the subject may stand
  // on different lines.
  assert.match(told.map(renderWake).join(), new RegExp(`google-data fence.*News of ${CANARY}`, 's'));

  integrations.setRule('google', 'save_attachment', true);
  const saved = await crewmate('save_attachment', { ...mail, part: '2' });
  const { path } = JSON.parse(fencedSpans(saved.text)[0]?.words ?? '');
  assert.equal(dirname(path), crewmateHandoverDir(appPathsFor(home.folder), 'T1'));
  // The climbing part is gone, the name is in small letters, and 16 hex digits are put before the
  // ending.
  assert.match(path, /\/invoice-[0-9a-f]{16}\.pdf$/);
  // The mask drops the file type bits from `mode`. What remains, 0o600, lets only the owner read
  // and write the file.
  assert.deepEqual([readFileSync(path), statSync(path).mode & 0o777], [bytes, 0o600]);
  assert.match(
    (await steerwright('save_attachment', { ...mail, part: '2' })).text,
    /Only a crewmate has a folder/,
  );

  google.calls.length = 0;
  const letter = { to: ['ada@example.com'], subject: 'Re: Invoice', body: 'Paid.' };
  await crewmate('send_message', letter);
  await press(home, 'card-integration-T1', /Only this time/);
  // Google asks in its own words, and the same card puts that to the captain.
  await until(() =>
    services.tasks.get('T1')?.delivery?.writeAsks?.some((ask) => 'confirming' in ask && !ask.outcome),
  );
  // The first permission alone has sent nothing.
  assert.deepEqual(google.calls, []);
  await press(home, 'card-integration-T1', /Only this time/);
  await until(() => google.calls.length > 0);
  assert.deepEqual(google.calls, [{ tool: 'send_message', input: letter }]);

  // What Google asks waits on cards, and goes as well.
  google.asks.set('get_message', () => `Read "Invoice of ${CANARY}"?`);
  // Each caller's read now meets a question with the planted words in it, so two cards hold them,
  // one for each caller.
  for (const call of [crewmate, steerwright]) await call('read_message', mail);
  assert.equal(services.cards.snapshot().filter(({ body }) => body.includes(CANARY)).length, 2);
  // Makes the empty result after the removal mean something: the words were on disk until then.
  assert.notDeepEqual(filesWithWords(home.folder, CANARY), []);
  await dispatch('amx:integrations:remove', ['google']);
  assert.deepEqual([google.oauth.keys.size, integrations.hasConnections()], [0, false]);
  assert.deepEqual(filesWithWords(home.folder, CANARY), []);
  assert.deepEqual(services.cards.snapshot(), []);
});
