/*
 * Keeps a Google client, signs in, renews and removes sign-ins, and checks what remains after each
 * success or failure. Apart from the first test, each builds its own home with googleHere and
 * steers it through shared state: home.now is the clock, home.keys the keyring and
 * home.standIn.oauth Google's side. The usual order is keepClient, signIn, then a moved clock or
 * one broken part. Results are read from google.json, the kept keys and the row, and restart()
 * shows what outlives the running app.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { googleHere } from '../../../../test/standins/google/googleHere.ts';
import { CLIENT } from '../../../../test/standins/google/googleStandIn.ts';
import { until } from '../../../../test/standins/until.ts';
import { GOOGLE_ENDPOINTS, googleSetup } from './googleSetup.ts';

/**
 * Moving home.now on by this much makes the access key run out, so the next call has to renew it
 * at /token.
 */
const HOUR_MS = 60 * 60_000;
/**
 * The id has the form that readGoogleClientFile accepts, digits first and then a dash, so it is
 * kept like a real one and differs only in whose client it is.
 */
const OTHER_CLIENT = { id: '99-other.apps.googleusercontent.com', secret: 'other' };
/**
 * Expected both when Google answers invalid_grant and when the sign-in belongs to a client that is
 * no longer kept.
 */
const AGAIN = /Sign in again in Settings -> Integrations/;

test('only a run from source takes a client from its environment', () => {
  const named = { AMBROVEX_GOOGLE_CLIENT_ID: 'id', AMBROVEX_GOOGLE_CLIENT_SECRET: 'secret' };
  const { AMBROVEX_GOOGLE_CLIENT_SECRET: _, ...half } = named;
  const plain = { endpoints: GOOGLE_ENDPOINTS };
  assert.deepEqual(googleSetup(false, named), { ...plain, runClient: { id: 'id', secret: 'secret' } });
  // An id without its secret counts as no client at all. The strict comparison also demands that
  // runClient is absent, not merely undefined.
  assert.deepEqual([googleSetup(true, named), googleSetup(false, half)], [plain, plain]);
});

test('a file that is no client of the captain keeps nothing', async (t) => {
  const home = await googleHere(t);
  // The spread comes last, so a case overrides one field of an otherwise good client.
  const installed = (more: object) =>
    JSON.stringify({ installed: { client_id: CLIENT.id, client_secret: CLIENT.secret, ...more } });
  // The id '1234' is not empty, so it passes that check and fails at the pattern. The empty secret
  // is told before the pattern is tried, hence its other message.
  const cases: readonly (readonly [file: string, words: string])[] = [
    ['not JSON', "That isn't a Google client file."],
    ['{"other":1}', "That isn't a Google client file."],
    [installed({ client_id: '1234' }), "That isn't a Google client file."],
    [installed({ client_secret: '' }), 'That client file has no client ID or secret.'],
    [
      JSON.stringify({ web: { client_id: CLIENT.id } }),
      "That file is for a web application client. Make a Desktop app client on Google's page, then drop its file here.",
    ],
  ];
  for (const [file, message] of cases) {
    // If keepClient were undefined, the optional call would resolve and assert.rejects would fail,
    // so the case cannot pass unnoticed.
    await assert.rejects(async () => home.google.keepClient?.(file), { message });
  }
  // From here the client itself is good, and the refusals come from the keyring alone: first not
  // offered, then offered but locked.
  home.keys.isOffered = false;
  await assert.rejects(async () => home.keepClient(), /Secrets/);
  home.keys.isOffered = true;
  home.keys.isLocked = true;
  await assert.rejects(async () => home.keepClient(), /keyring is locked/);
  assert.deepEqual(home.google.addable(), { client: { kept: false } });
  assert.equal(home.keys.values.size, 0);
});

test('a sign-in that fails in any way keeps nothing, and leaves an earlier one as it was', async (t) => {
  type Home = Awaited<ReturnType<typeof googleHere>>;
  const cases: readonly {
    readonly name: string;
    readonly words: RegExp;
    /**
     * Runs after any earlier sign-in and after the state was noted, so it disturbs only the
     * attempt under test.
     */
    readonly set: (home: Home) => void;
    /** Google had issued keys, which nobody gives back to it. */
    readonly leavesKeys?: true;
  }[] = [
    {
      name: 'declined',
      words: /declined on Google's page/,
      set: (home) => {
        home.onPage = (page) => fetch(home.standIn.press(page, 'decline'));
      },
    },
    {
      name: 'a permission left out',
      words: /every Gmail and Calendar permission/,
      set: ({ standIn }) => {
        // Cuts one scope out of the space-separated list. The lookahead for a space spares a
        // longer scope that merely begins with the same name.
        standIn.oauth.allows = (scope) => scope.replace(/\S+calendar\.events(?= )/, '');
      },
    },
    {
      name: 'cancelled on the page',
      words: /aborted/,
      set: (home) => {
        home.onPage = async () => home.stop.abort();
      },
    },
    {
      name: 'cancelled while the code is traded',
      words: /aborted/,
      leavesKeys: true,
      set: (home) => {
        const { standIn } = home;
        const { answer } = standIn.oauth;
        standIn.oauth.answer = async (request) => {
          const isTrade = new URL(request.url).pathname === '/token';
          // Google answers before the abort, so the keys exist on its side while the sign-in is
          // already cancelled. Aborting first would test a trade that never happened.
          const answered = await answer.call(standIn.oauth, request);
          if (isTrade) home.stop.abort();
          return answered;
        };
      },
    },
    {
      name: 'refused by Google',
      words: /not complete/,
      set: ({ standIn }) => {
        standIn.oauth.instead.set('/token', () => Response.json({ error: 'invalid_grant' }, { status: 400 }));
      },
    },
    {
      name: 'a line that breaks',
      words: /could not be reached/,
      set: ({ standIn }) => {
        standIn.oauth.instead.set('/token', () => {
          throw new Error('cut');
        });
      },
    },
    {
      name: 'an answer without the account',
      words: /not complete/,
      set: ({ standIn }) => {
        standIn.oauth.more = {};
      },
    },
    {
      name: 'a keyring that locks meanwhile',
      words: /keyring is locked/,
      set: (home) => {
        home.onPage = (page) => {
          // The lock must fall while the page is open: a keyring locked from the start stops the
          // sign-in before any page is shown.
          home.keys.isLocked = true;
          return fetch(home.standIn.press(page));
        };
      },
    },
  ];
  for (const { name, words, set, leavesKeys } of cases) {
    // Each failure is tried as a first sign-in and on top of a working one, which must survive it.
    for (const hasEarlier of [false, true]) {
      const home = await googleHere(t);
      await home.keepClient();
      if (hasEarlier) await home.signIn();
      const before = [home.file('google.json'), [...home.keys.values], home.google.connections()];
      // Only the keys of an earlier sign-in are in here; without one the set is empty and the
      // subset check below holds by itself.
      const issued = new Set(home.standIn.oauth.keys.keys());
      set(home);
      await assert.rejects(async () => home.signIn(), words, name);
      home.keys.isLocked = false;
      const after = [home.file('google.json'), [...home.keys.values], home.google.connections()];
      assert.deepEqual(after, before, name);
      const left = new Set(home.standIn.oauth.keys.keys());
      assert.ok(issued.isSubsetOf(left), `${name}: the earlier keys still work`);
      // An exact count is possible only for a first sign-in, since otherwise the earlier keys
      // rightly remain.
      if (!hasEarlier && !leavesKeys) assert.equal(left.size, 0, `${name}: Google forgot what it issued`);
    }
  }
});

test('nobody is sent to Google for a sign-in that could not be made', async (t) => {
  const home = await googleHere(t);
  await assert.rejects(async () => home.signIn(), {
    message: 'Set up your own Google client first, in Settings → Integrations → Google.',
  });
  await home.keepClient();
  home.keys.isLocked = true;
  await assert.rejects(async () => home.signIn(), /keyring is locked/);
  home.keys.isLocked = false;
  writeFileSync(join(home.folder, 'google.json'), 'damaged');
  await assert.rejects(async () => home.signIn(), /can't be read/);
  // No page was opened, no request reached Google, and the damaged file was left as it stood.
  assert.deepEqual([home.pages, home.standIn.oauth.heard, home.file('google.json')], [[], [], 'damaged']);
  // A file that can't be read lists no connection but still counts as having some.
  assert.deepEqual([home.google.connections(), home.google.hasConnections()], [[], true]);
});

test('a client that Google knows under the same id renews a sign-in, and any other has the captain sign in again', async (t) => {
  const home = await googleHere(t);
  const standing = () => [home.row()?.health, home.row()?.client] as const;
  await home.keepClient();
  await home.signIn();
  const { oauth } = home.standIn;
  oauth.clients.set(CLIENT.id, { secret: 'newer' });
  await home.keepClient({ ...CLIENT, secret: 'newer' });
  // The two values are the client's secret and the lasting key; the newer secret took the place of
  // the old one instead of adding a third.
  assert.equal(home.keys.values.size, 2);
  home.now += HOUR_MS;
  await home.call('search_mail', { terms: 'x' });
  assert.deepEqual(standing(), ['ok', { kept: true }]);

  await home.keepClient(OTHER_CLIENT);
  assert.deepEqual(standing(), ['needs_reauth', { kept: true }]);
  // The access key outlives that, and says nothing of the sign-in.
  await home.call('search_mail', { terms: 'x' });
  assert.equal(standing()[0], 'needs_reauth');
  home.now += HOUR_MS;
  const heard = oauth.heard.length;
  await assert.rejects(async () => home.call('search_mail', { terms: 'x' }), AGAIN);
  assert.equal(oauth.heard.length, heard, 'Google was asked nothing');

  await home.keepClient({ ...CLIENT, secret: 'newer' });
  // This error concerns the client and not the sign-in, so the row also carries it as
  // client.refused.
  oauth.instead.set('/token', () => Response.json({ error: 'deleted_client' }, { status: 401 }));
  await home.google.check('google');
  assert.deepEqual(standing(), ['needs_reauth', { kept: true, refused: 'deleted_client' }]);
  oauth.instead.clear();
  await home.keepClient({ ...CLIENT, secret: 'newer' });
  await home.google.check('google');
  assert.deepEqual(standing(), ['ok', { kept: true }]);
});

test('a sign-in with the client of the run is renewed by it, and one of the earlier built-in client by nothing else', async (t) => {
  const home = await googleHere(t);
  home.runClient = CLIENT;
  await home.restart();
  assert.deepEqual(home.google.addable(), { client: { kept: false, runClient: true } });
  await home.signIn();
  home.now += HOUR_MS;
  await home.call('search_mail', { terms: 'x' });
  home.runClient = undefined;
  await home.restart();
  home.now += HOUR_MS;
  await assert.rejects(async () => home.call('search_mail', { terms: 'x' }), AGAIN);

  // Rebuilds the earlier form on disk: google.json names neither client nor key, and the lasting
  // key lies in a plain file. The restart must move that key into the keyring and delete the file.
  const { client: _, key: __, ...earlier } = JSON.parse(home.file('google.json') ?? '');
  writeFileSync(join(home.folder, 'google.json'), JSON.stringify(earlier));
  const old = join(home.folder, 'secrets', 'google');
  mkdirSync(old, { recursive: true });
  writeFileSync(join(old, 'secrets.json'), JSON.stringify({ access_token: 'a', refresh_token: 'lasting' }));
  await home.restart();
  assert.equal(home.file('secrets/google/secrets.json'), undefined);
  assert.ok([...home.keys.values.values()].includes('lasting'));
  assert.deepEqual([home.row()?.health, home.row()?.client], ['needs_reauth', { kept: false }]);
});

test('a renewal that fails says why, and the row is well again once it works', async (t) => {
  const home = await googleHere(t);
  await home.keepClient();
  home.standIn.oauth.more = { ...home.standIn.oauth.more, refresh_token_expires_in: 604_799 };
  await home.signIn();
  // Google counts in seconds and the row in milliseconds: 604,799 seconds, one short of seven
  // days, become 604,799,000.
  assert.equal(home.row()?.client?.endsAt, home.now + 604_799_000);
  const { instead } = home.standIn.oauth;
  const cases = [
    {
      words: /could not be reached/,
      health: 'unavailable',
      set: () => instead.set('/token', () => new Response(null, { status: 503 })),
    },
    {
      words: /keyring, which is locked/,
      health: 'unavailable',
      set: () => {
        home.keys.isLocked = true;
      },
    },
    {
      words: AGAIN,
      health: 'needs_reauth',
      set: () => instead.set('/token', () => Response.json({ error: 'invalid_grant' }, { status: 400 })),
    },
  ];
  for (const { words, health, set } of cases) {
    // The check that ends each round fetches a fresh access key, so each round needs its own hour
    // before a renewal is due again.
    home.now += HOUR_MS;
    set();
    await assert.rejects(async () => home.call('search_mail', { terms: 'x' }), words);
    assert.equal(home.row()?.health, health);
    instead.clear();
    home.keys.isLocked = false;
    await home.google.check('google');
    assert.deepEqual([home.row()?.health, home.row()?.problem], ['ok', undefined]);
  }
  // Google may end an access key before its time.
  for (const [value, { kind }] of home.standIn.oauth.keys) {
    // Only Google forgets the key. The clock has not moved, so the app still takes its copy for
    // valid and learns otherwise from the refused call.
    if (kind === 'access') home.standIn.oauth.keys.delete(value);
  }
  assert.equal((await home.call('search_mail', { terms: 'x' })).refused, undefined);

  // The captain signs in anew while Google is still asked about the earlier sign-in.
  home.now += HOUR_MS;
  const [asked, answers] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  instead.set('/token', async () => {
    // Cleared before waiting, so that only this first request is held back and the new sign-in can
    // trade its code normally.
    instead.clear();
    asked.resolve();
    await answers.promise;
    return Response.json({ error: 'invalid_grant' }, { status: 400 });
  });
  const searched = home.call('search_mail', { terms: 'x' });
  await asked.promise;
  await home.signIn();
  answers.resolve();
  // The late invalid_grant is about the replaced sign-in: it must neither fail the waiting search
  // nor mark the new row.
  assert.equal((await searched).refused, undefined);
  assert.equal(home.row()?.health, 'ok');
});

test('a removed sign-in ends at Google too, also when the app ended in between', async (t) => {
  const home = await googleHere(t);
  const { keys } = home.standIn.oauth;
  // One kept value is the client's secret, and no google-leaving.json means that no key still
  // waits to be revoked.
  const clientAlone = () =>
    assert.deepEqual([home.keys.values.size, home.file('google-leaving.json')], [1, undefined]);
  await home.keepClient();
  await home.signIn();
  await home.google.remove('google');
  assert.deepEqual([home.google.connections(), home.file('google.json'), keys.size], [[], undefined, 0]);
  assert.deepEqual(home.google.addable(), { client: { kept: true } });
  clientAlone();

  // Without an access key the lasting one has to come out of Secrets, which can wait.
  await home.signIn();
  await home.restart();
  home.keys.isLocked = true;
  // The removal takes effect here at once, while the key is revoked only after the restart with an
  // open keyring.
  await home.google.remove('google');
  assert.equal(home.file('google.json'), undefined);
  home.keys.isLocked = false;
  await home.restart();
  assert.equal(keys.size, 0);
  clientAlone();

  // What is revoked late would take a later sign-in along.
  await home.signIn();
  home.now += HOUR_MS;
  home.keys.isLocked = true;
  await home.google.remove('google');
  home.keys.isLocked = false;
  await home.signIn();
  await home.restart();
  await home.google.check('google');
  assert.equal(home.row()?.health, 'ok');

  // A kill between keeping the lasting key and naming it.
  const { keepHidden } = home.keys;
  const before = home.file('google.json');
  home.keys.keepHidden = async (...kept) => {
    await keepHidden.apply(home.keys, kept);
    // The key is stored but the promise never settles, which freezes the sign-in just before
    // google.json would name it.
    return new Promise(() => {});
  };
  void home.signIn();
  // Three values are the client's secret, the earlier lasting key and the new one. The restart
  // drops the last, which no file names.
  await until(() => home.keys.values.size === 3);
  home.keys.keepHidden = keepHidden;
  await home.restart();
  assert.deepEqual([home.keys.values.size, home.file('google.json')], [2, before]);

  // What a kill leaves of a removal, and of a new sign-in that was not saved yet.
  for (const [why, isLeft] of [
    ['replaced', true],
    ['removed', false],
  ] as const) {
    if (home.row() === undefined) await home.signIn();
    const { key } = JSON.parse(home.file('google.json') ?? '');
    // Both rounds list the very key that google.json still names. As 'replaced' it is in use and
    // stays; as 'removed' the restart completes the removal, here and at Google.
    writeFileSync(join(home.folder, 'google-leaving.json'), JSON.stringify([{ key, why }]));
    await home.restart();
    assert.deepEqual([home.row() !== undefined, keys.size > 0], [isLeft, isLeft], why);
  }
  clientAlone();
});
