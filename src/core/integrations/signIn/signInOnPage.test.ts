/*
 * Plays whole sign-ins against a local OAuth server, with `opens` in the place of the browser.
 * `signInWorld` holds what the tests steer and look at: the buttons pressed, the pages shown in
 * return and the address the sign-in waits on. One test takes keys from approval to their end; the
 * other covers a wrong state, a decline and a cancel.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OAuthServer, type OnPage } from '../../../../test/standins/oauthServer.ts';
import { servedFetch } from '../../../../test/standins/servedFetch.ts';
import { checkedFetch } from '../../common/checkedFetch.ts';
import { signInOnPage } from './signInOnPage.ts';
import { renewKeys, revokeKey, SignInRefusedError } from './signInServer.ts';

const fetchHere = checkedFetch({ reach: 'local' });

test('an app that the person registered signs in, renews and ends its keys', async (context) => {
  const world = await signInWorld(context);
  world.oauth.more = { refresh_token_expires_in: 604_799 };
  const { server, keys } = await world.signIn();
  assert.equal(keys.said.refresh_token_expires_in, 604_799);
  assert.deepEqual([keys.scopes, keys.accessMs], [['mail', 'calendar'], 3_600_000]);
  // The service's name holds markup on purpose: the page must show it escaped.
  assert.match(world.shown.at(-1) ?? '', /Signed in to &lt;b&gt;Notes&quot;\./);

  const renewed = await renewKeys(server, keys.lasting ?? '', fetchHere);
  assert.ok(world.oauth.keys.has(renewed.access));
  // The renewal brought no new lasting key, so the first one stays in use and is the one revoked
  // next.
  assert.equal(renewed.lasting, undefined);
  await revokeKey(server, keys.lasting ?? '', fetchHere);
  // Revoking the lasting key ends the renewed access key too, and a further renewal is refused
  // with `invalid_grant`.
  assert.equal(world.oauth.keys.size, 0);
  const refused = renewKeys(server, keys.lasting ?? '', fetchHere);
  await assert.rejects(
    refused,
    (error) => error instanceof SignInRefusedError && error.code === 'invalid_grant',
  );
});

test('whoever doesn’t know the state changes nothing, and a decline ends the sign-in', async (context) => {
  const world = await signInWorld(context);
  // The order matters: the wrong state only gets a page of its own and the sign-in goes on
  // waiting, so the decline after it can still end it.
  world.presses = ['wrong state', 'decline'];
  await assert.rejects(world.signIn(), { message: 'The sign-in was declined on <b>Notes"\'s page.' });
  assert.match(world.shown[0] ?? '', /No sign-in waits for this/);
  assert.match(world.shown[1] ?? '', /Not signed in to &lt;b&gt;Notes&quot;\./);
  assert.deepEqual(world.oauth.heard, []);

  world.presses = [];
  const end = new AbortController();
  const waiting = world.signIn(end.signal);
  await world.opened.promise;
  end.abort(new Error('cancelled'));
  await assert.rejects(waiting, { message: 'cancelled' });
  // `fetch` resolves for any HTTP status, so a rejection shows that nobody answers at the return
  // address after the cancel.
  await assert.rejects(fetch(world.returnsTo));
});

async function signInWorld(context: Parameters<typeof servedFetch>[0]) {
  const oauth = new OAuthServer();
  oauth.clients.set('app', { secret: 'its-own' });
  const { origin } = await servedFetch(
    context,
    async (request) => (await oauth.answer(request)) ?? new Response(null, { status: 404 }),
  );
  const world = {
    oauth,
    presses: ['approve'] as readonly OnPage[],
    shown: [] as string[],
    opened: Promise.withResolvers<void>(),
    returnsTo: '',
    signIn: (signal = new AbortController().signal) =>
      signInOnPage({
        name: '<b>Notes"',
        scopes: ['mail', 'calendar'],
        asks: { access_type: 'offline' },
        signal,
        fetch: fetchHere,
        // Notes the return address, so that a test can try it once the sign-in is over.
        server: (returnsTo) => {
          world.returnsTo = returnsTo;
          return {
            url: origin,
            client: { client_id: 'app', client_secret: 'its-own' },
            endpoints: {
              issuer: origin,
              authorization_endpoint: `${origin}/authorize`,
              token_endpoint: `${origin}/token`,
              revocation_endpoint: `${origin}/revoke`,
              response_types_supported: ['code'],
            },
          };
        },
        // Presses one button after another, each on the same page address, and keeps the text that
        // each ends at. With no presses the sign-in is left waiting.
        opens: async (page) => {
          assert.equal(new URL(page).searchParams.get('access_type'), 'offline');
          for (const press of world.presses) {
            world.shown.push(await (await fetch(oauth.press(page, press))).text());
          }
          world.opened.resolve();
        },
      }),
  };
  return world;
}
