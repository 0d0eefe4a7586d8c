/*
 * Checks what diagnostics and contribution let out, and when. Most tests run the service on an
 * in-memory settings store with a client that records bodies instead of posting them; the last one
 * runs the real client against a local HTTP server. Sending goes on in the background after a call
 * returns, so tests wait for it with settled before they look at what left.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type TestContext, test } from 'node:test';
import { DEFAULT_SHARING } from '../../shared/records/sharing.ts';
import { openInMemoryDatabase } from '../storage/database.ts';
import { SettingsStore } from '../storage/settings/settingsStore.ts';
import {
  DIAGNOSTICS_PENDING_CAP,
  DIAGNOSTICS_RETRY_MS,
  DIAGNOSTICS_SENT_KEEP,
  SharingService,
  type SharingServiceOptions,
} from './sharingService.ts';
import { resolveTelemetryConfig, telemetryClient } from './telemetryClient.ts';

const CONFIG = { enabled: true, endpoint: 'https://events.example/api/send', websiteId: 'site' };

/**
 * The given options are spread last, so a test can replace any default, such as the null terms.
 * Passing in a store lets two services follow each other on the same saved state.
 */
function sharingHome(
  options: Partial<SharingServiceOptions> = {},
  settings = new SettingsStore(openInMemoryDatabase()),
) {
  const bodies: { payload: { name: string; id: string; data: object } }[] = [];
  // Read anew at each send, so a test can flip it between two attempts.
  const endpoint = { takes: true };
  const ids: string[] = [];
  const sharing = new SharingService({
    ...{ settings, emit: () => {}, config: CONFIG, terms: null, version: '1.2.3', now: () => 5_500 },
    client: {
      send: async (body) => {
        // The JSON round trip keeps a copy in the form that a request would carry, so later
        // changes to the object can't alter the record.
        bodies.push(JSON.parse(JSON.stringify(body)));
        return endpoint.takes;
      },
      close: async () => {},
    },
    // push returns the new length, so the IDs count up: install-1, then install-2. A test can tell
    // from the number how often one was made.
    newInstallId: () => `install-${ids.push('')}`,
    ...options,
  });
  return { sharing, bodies, endpoint, settings, names: () => bodies.map(({ payload }) => payload.name) };
}

/**
 * setImmediate fires after the queued promise callbacks have run. The recording client answers
 * without real I/O, so a whole run of sends is over by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

test('nothing leaves before the captain was told; then everything goes in order, under one ID', async () => {
  const { sharing, bodies, names } = sharingHome();
  sharing.start();
  sharing.reached('ftue_gate_shown');
  // The second call must add nothing, as a milestone is stored when it is first reached.
  sharing.reached('ftue_gate_shown');
  await settled();
  assert.deepEqual(names(), []);
  sharing.markViewed();
  await settled();
  assert.deepEqual(names(), ['ftue_first_launch', 'app_launch', 'ftue_gate_shown']);
  assert.deepEqual(bodies[0], {
    type: 'event',
    payload: {
      website: 'site',
      hostname: 'app',
      title: 'Steerwright 3000',
      url: 'app://steerwright-3000/ftue_first_launch',
      name: 'ftue_first_launch',
      data: { version: '1.2.3' },
      id: 'install-1',
      timestamp: 5,
    },
  });
  const { pending, sent } = sharing.preview().diagnostics;
  // sentAt keeps the clock's milliseconds, 5_500, whereas the event's timestamp above is in whole
  // seconds, 5.
  assert.deepEqual([pending.length, sent.length, sharing.get().diagnostics.sentAt], [0, 3, 5_500]);
});

test('turning it off forgets the ID and all that waits; on again, events go under another one', async () => {
  const { sharing, bodies, names } = sharingHome();
  sharing.start();
  // start has already queued two events under install-1; this drops both along with the ID. That
  // is why the event recorded after switching on again carries install-2.
  sharing.setSwitch('diagnostics', false);
  sharing.markViewed();
  sharing.record('app_launch');
  await settled();
  const { installId, pending } = sharing.get().diagnostics;
  assert.deepEqual([installId, pending, names()], [null, [], []]);
  sharing.setSwitch('diagnostics', true);
  sharing.record('app_launch');
  await settled();
  assert.deepEqual([names(), bodies[0]?.payload.id], [['app_launch'], 'install-2']);
});

test('the first events stay when too many wait, and what no name allows is dropped unsent', async () => {
  const { sharing, settings, names } = sharingHome();
  sharing.start();
  // start has queued two events already, so only the first 198 of these 205 fit under the cap of
  // 200.
  for (let count = 0; count < DIAGNOSTICS_PENDING_CAP + 5; count += 1) sharing.record('app_launch');
  assert.equal(sharing.get().diagnostics.pending.length, DIAGNOSTICS_PENDING_CAP);
  const [first, ...others] = sharing.get().diagnostics.pending;
  assert.equal(first?.name, 'ftue_first_launch');
  const allowed = { at: 1, name: 'main_agent_turn_end', data: { trigger: 'captain' } };
  const planted = [
    { at: 1, name: 'conversation', data: { text: 'SECRET' } },
    { at: 1, name: 'main_agent_turn_end', data: { trigger: 'captain', prompt: 'SECRET' } },
    allowed,
  ];
  const state = settings.getSharing();
  // Written straight to the store, past the checks in record. With 199 others this makes 202
  // waiting; the two that break the field rules are dropped, which leaves the 200 that are
  // expected to go.
  settings.setSharing({ ...state, diagnostics: { ...state.diagnostics, pending: [...planted, ...others] } });
  assert.equal(sharing.preview().diagnostics.pending[0]?.name, allowed.name);
  sharing.markViewed();
  for (let turn = 0; turn < 50; turn += 1) await settled();
  assert.deepEqual([names().length, names()[0]], [others.length + 1, allowed.name]);
  assert.equal(sharing.preview().diagnostics.sent.length, DIAGNOSTICS_SENT_KEEP);
});

test('an event that is not taken stays first in line until a later try', async (t) => {
  // Only setTimeout is mocked. settled relies on setImmediate, which has to stay real.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { sharing, endpoint, names } = sharingHome();
  endpoint.takes = false;
  sharing.markViewed();
  sharing.start();
  await settled();
  // One attempt so far: the refusal ends the run, so app_launch wasn't tried after the first event
  // failed.
  const tried = names().length;
  endpoint.takes = true;
  t.mock.timers.tick(DIAGNOSTICS_RETRY_MS);
  await settled();
  assert.deepEqual(names().slice(tried), ['ftue_first_launch', 'app_launch']);
  await sharing.close(0);
});

test('contribution needs published terms, whatever a row says, and is asked about once', () => {
  const settings = new SettingsStore(openInMemoryDatabase());
  // A saved row that claims contribution is on, although the service below has no terms. Its
  // constructor has to switch that off in the store.
  settings.setSharing({ ...DEFAULT_SHARING, contribution: { enabled: true, pending: [] } });
  const { sharing } = sharingHome({}, settings);
  assert.deepEqual([sharing.get().contribution.enabled, sharing.get().askPending], [false, false]);
  assert.throws(() => sharing.setSwitch('contribution', true), /terms/);
  // The same store under a service that has terms. The question was still waiting there and was
  // merely hidden while terms were null.
  const published = sharingHome({ terms: { version: '1', text: '# Terms' } }, settings).sharing;
  assert.equal(published.get().askPending, true);
  const { contribution, askPending } = published.answerAsk('contribute');
  assert.deepEqual([contribution.enabled, askPending], [true, false]);
});

test('a build without a website id, and an environment that says off, have no endpoint', () => {
  const build = { host: ' https://events.example/umami/ ', websiteId: 'site' };
  const endpoint = (env: Record<string, string>, built?: typeof build) =>
    resolveTelemetryConfig(env, built).endpoint;
  // The spaces around the host and its trailing slash go before the events path is added. A host
  // that already ends in that path, as below, doesn't get it twice.
  assert.equal(endpoint({}, build), 'https://events.example/umami/api/send');
  assert.equal(
    endpoint({}, { ...build, host: 'https://events.example/api/send' }),
    'https://events.example/api/send',
  );
  assert.equal(endpoint({}, { ...build, host: 'events' }), undefined);
  assert.equal(endpoint({}, { ...build, websiteId: '' }), undefined);
  assert.equal(endpoint({}), undefined);
  assert.equal(endpoint({ AMBROVEX_TELEMETRY: 'off' }, build), undefined);
});

/**
 * A local server that notes each request and picks its answer by path prefix: no answer at all, a
 * redirect, a 400 or a 200. Every answer but the redirect sets a cookie, so a later request would
 * show whether the client keeps one.
 */
async function eventServer(t: TestContext) {
  const asked: { path: string; agent: string | undefined; cookie: string | undefined }[] = [];
  const server = createServer((request, response) => {
    const { url = '', headers } = request;
    asked.push({ path: url, agent: headers['user-agent'], cookie: headers.cookie });
    if (url.startsWith('/hangs')) return;
    if (url.startsWith('/moved')) response.writeHead(302, { location: '/api/send' }).end();
    else response.writeHead(url.startsWith('/refuses') ? 400 : 200, { 'set-cookie': 'a=b' }).end('{}');
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await once(server, 'listening');
  t.after(() => {
    // The unanswered request may still hold its connection open, and close alone would wait for
    // it.
    server.closeAllConnections();
    server.close();
  });
  return { asked, host: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test('a request names the build alone, follows no redirect, and holds up no end', async (t) => {
  const { asked, host } = await eventServer(t);
  const client = (path: string) =>
    telemetryClient(resolveTelemetryConfig({}, { host: `${host}${path}`, websiteId: 'site' }), '1.2.3');
  assert.equal(await client('').send({}), true);
  // Sent again because the first answer set a cookie; the second request, checked next, must not
  // return it.
  assert.equal(await client('').send({}), true);
  assert.deepEqual(asked[1], {
    path: '/api/send',
    agent: 'steerwright-3000/1.2.3 telemetry',
    cookie: undefined,
  });
  assert.equal(await client('/refuses').send({}), false);
  assert.equal(await client('/moved').send({}), false);
  // Two plain requests, one refused and one redirected make four; following the redirect would
  // have made a fifth.
  assert.equal(asked.length, 4, 'nobody asked where it pointed');
  const hanging = client('/hangs');
  const sent = hanging.send({});
  // close gives the hanging request 20 ms and then aborts it, so its send resolves to false
  // instead of rejecting or waiting out the full send limit.
  await hanging.close(20);
  assert.equal(await sent, false);
});
