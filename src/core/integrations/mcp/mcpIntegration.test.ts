/*
 * Plays three stories through a whole started home: a server's life from sign-in to removal, the
 * ways a sign-in can fail, and programs with keys of their own. connectedHome stands in for the
 * browser: a page that the app opens is noted in `opened` and answered with the presses last given
 * to pressesIn, which therefore has to be called before the step that opens the page. In the first
 * test every step builds on the keys and files that the earlier ones left. The second runs all its
 * faults against one home, so a fault that left something behind would also spoil the rows after
 * it.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { OAuthServer, OnPage } from '../../../../test/standins/oauthServer.ts';
import { outsideMcp } from '../../../../test/standins/outsideMcp.ts';
import { AskedPerson, SecretStore } from '../../../../test/standins/secretStore.ts';
import { startHome } from '../../../../test/standins/secretsHome.ts';
import { testFolder, testHost } from '../../../../test/standins/testCore.ts';
import { until } from '../../../../test/standins/until.ts';
import { fencedSpans } from '../../../shared/outsideWords.ts';

/**
 * Relative to the working directory, so the tests have to be started in the folder that holds
 * node_modules.
 */
const EVERYTHING = 'node_modules/@modelcontextprotocol/server-everything/dist/index.js';
const TASK = { kind: 'task', taskId: 'T1' } as const;

test('a server is signed in to, used and forgotten, and no key ever lies in a file', async (context) => {
  const home = await connectedHome(context);
  const outside = await outsideMcp(context, { signsIn: true });
  const { oauth } = outside;
  // With signIn false, the server's demand for a sign-in turns into an error. The empty `opened`
  // below shows that no page was opened on the way.
  const refused = home.add(outside.url, false);
  await assert.rejects(refused, {
    message:
      'Notes asks for a sign-in, which you make in your browser from Settings → Integrations → MCP server.',
  });
  assert.deepEqual(home.opened, []);

  home.pressesIn(oauth, ['wrong state']);
  // Left unawaited, because it settles only after the approval further down.
  const adding = home.add(outside.url);
  // The reply to the press with the wrong state has to be in first. Only then does the view prove
  // that such a press leaves the sign-in waiting instead of ending it.
  await until(() => home.shown.length > 0);
  const { signingIn } = await home.core.dispatch('amx:integrations:view', []);
  assert.deepEqual(signingIn, { name: 'Notes', page: home.opened[0] });
  home.pressesIn(oauth, ['approve']);
  await home.core.dispatch('amx:integrations:open-sign-in-page', []);
  const view = await adding;
  // The same page came up twice, so the second opening went on with the waiting sign-in and began
  // no other.
  assert.equal(home.opened[0], home.opened[1]);
  assert.deepEqual(
    view.integrations.map(({ id, health, actions, events }) => [id, health, actions.length, events.length]),
    [['mcp-notes', 'ok', 3, 1]],
  );
  for (const key of oauth.keys.keys()) assert.ok(!home.files().includes(key));

  const { integrations } = home.core.services;
  integrations.setRule('mcp-notes', 'read', true);
  const call = () =>
    integrations.for(TASK).call({ integration: 'Notes', action: 'read', input: { text: 'a' } });
  assert.equal(fencedSpans((await call()).text)[0]?.label, 'mcp-data');
  // What the server asks waits for the captain, and their yes goes with the same call.
  integrations.setRule('mcp-notes', 'delete', true);
  const removal = { integration: 'Notes', action: 'delete', input: { text: 'a' } };
  // The ask's id is read out of the words that the caller gets. The count of one below is the
  // earlier read alone: the deletion isn't counted before its ask is sent.
  const held = /waits as ask ([\w-]+)/.exec((await integrations.for(TASK).call(removal)).text)?.[1];
  assert.equal(outside.calls.length, 1);
  const { answer } = await integrations.calls.sendAsk(TASK, held ?? '', 'once');
  assert.match(answer ?? '', /Deleted\./);

  // Another run has no access key yet, and one that the server ended is renewed once.
  const again = await home.again();
  const renewed = again.core.services.integrations;
  // Looks at the server's keys anew on each use, since the second loop has to drop the key that
  // came with the renewal, not the one that is gone already.
  const ended = () => [...oauth.keys].filter(([, { kind }]) => kind === 'access').map(([key]) => key);
  for (const key of ended()) oauth.keys.delete(key);
  oauth.renewsLasting = true;
  const read = { integration: 'Notes', action: 'read', input: { text: 'b' } };
  assert.match((await renewed.for(TASK).call(read)).text, /The note b/);
  for (const key of ended()) oauth.keys.delete(key);
  assert.match((await renewed.for(TASK).call(read)).text, /The note b/);
  // One read and one confirmed deletion in the first run, then two reads in this one: 1 + 1 + 2 =
  // 4. A call that had to renew its key first was thus still counted once.
  assert.equal(outside.calls.length, 4);

  // Once the server ended the sign-in itself, only the captain can make another.
  oauth.keys.clear();
  const health = () => renewed.view().integrations[0]?.health;
  assert.match((await renewed.for(TASK).call(read)).text, /needs a new sign-in/);
  assert.equal(health(), 'needs_reauth');
  home.pressesIn(oauth, ['decline']);
  const declined = again.core.dispatch('amx:integrations:sign-in', ['mcp-notes']);
  await assert.rejects(declined, /The sign-in was declined on Notes's page/);
  assert.equal(health(), 'needs_reauth');
  home.pressesIn(oauth, ['approve']);
  await again.core.dispatch('amx:integrations:sign-in', ['mcp-notes']);
  assert.equal(health(), 'ok');
  assert.match((await renewed.for(TASK).call(read)).text, /The note b/);

  const write = { integration: 'Notes', action: 'write', input: { text: 'for Notes' } };
  // No rule was set for this action, so it waits as an ask. It stays unsent until the end, when
  // another server bears the same name.
  const forNotes = /waits as ask ([\w-]+)/.exec((await renewed.for(TASK).call(write)).text)?.[1];
  // Copied before the removal, to compare the keys of that moment with what was revoked. The size
  // is checked as well, because `every` holds for an empty set and would prove nothing.
  const live = new Set(oauth.keys.keys());
  await again.core.dispatch('amx:integrations:remove', ['mcp-notes']);
  assert.ok(live.size === 2 && [...live].every((key) => oauth.revoked.includes(key)));
  assert.equal(home.file('mcp-sign-ins.json'), '{"signIns":[]}\n');
  const secrets = again.core.services.secrets.owner.current?.secrets;
  assert.deepEqual(secrets?.vault.entries(), []);
  const reasons = secrets?.journal.history().map(({ reason }) => reason);
  assert.ok(reasons?.includes('Ambrovex tells Notes to forget the sign-in you removed.'));

  // Another server of that name never gets what was meant for the first. Two presses add it once.
  const other = await outsideMcp(context);
  const added = { name: 'Notes', runs: other.url };
  // Both adds start before either is awaited, so the second arrives while the first is still under
  // way. allSettled keeps their order, which is why the first has to be the one that succeeds.
  const presses = [1, 2].map(() => again.core.services.integrations.add(added, false));
  const came = await Promise.allSettled(presses);
  assert.deepEqual(
    came.map(({ status }) => status),
    ['fulfilled', 'rejected'],
  );
  // The removal freed the id mcp-notes, and the new server gets it again. The old ask therefore
  // can't fail for want of a matching id; it has to have been taken back itself.
  await assert.rejects(renewed.calls.sendAsk(TASK, forNotes ?? '', 'once'), /taken back before/);
  assert.deepEqual(other.calls, []);
});

test('a sign-in that fails leaves no row, no key and no file', async (context) => {
  const home = await connectedHome(context);
  // An answer that never comes, so that nothing but the cancel can end the sign-in.
  const never = () => new Promise<Response>(() => {});
  const documents = '/.well-known/oauth-authorization-server';
  // Changes one field of what the server says about itself and keeps the rest. An undefined
  // address is for a server that names no such endpoint.
  const named = (field: string, address: string | undefined) => (oauth: OAuthServer) => {
    oauth.says = (own) => ({ ...own, [field]: address });
  };
  const instead = (path: string, answer: () => Response | Promise<Response>) => (oauth: OAuthServer) => {
    oauth.instead.set(path, answer);
  };
  // A link-local address. It is refused even where only the token or revocation endpoint leads
  // there, and before any page opens, as the zero `opens` of those rows demands.
  const far = /^Error: The server's sign-in leads to 169\.254\.169\.254, .*Nothing was opened\.$/;
  const noRegistration = /^Error: Notes does not let Ambrovex register itself to sign in\. It needs an app/;
  const faults: readonly SignInFault[] = [
    { fault: instead(documents, never), words: /^Error: The sign-in was cancelled\.$/ },
    { fault: instead('/token', never), presses: ['approve'], words: /cancelled/, opens: 1 },
    { fault: () => {}, presses: ['wrong state'], words: /cancelled/, opens: 1 },
    {
      fault: instead(documents, () => Response.redirect('http://127.0.0.1:1/', 302)),
      words: /could not be reached/,
    },
    { fault: named('token_endpoint', 'http://169.254.169.254/token'), words: far },
    { fault: named('revocation_endpoint', 'http://169.254.169.254/revoke'), words: far },
    {
      fault: named('authorization_endpoint', 'no address'),
      words: /names an address that cannot be read\.$/,
    },
    { fault: named('registration_endpoint', undefined), words: noRegistration },
    { fault: instead('/register', () => new Response(null, { status: 403 })), words: noRegistration },
    {
      fault: () => {},
      presses: ['decline'],
      words: /^Error: The sign-in was declined on Notes's page\.$/,
      opens: 1,
    },
    {
      // The captain approves and the sign-in is made, but the first connection with it is refused.
      // This is the one row that gets as far as the proof in #signIn.
      fault: (oauth: OAuthServer) => {
        oauth.keyOf = () => undefined;
      },
      presses: ['approve'],
      words: /^Error: Notes refused the sign-in you just made\. Check that the account/,
      opens: 1,
    },
  ];
  for (const { fault, presses = [], words, opens = 0 } of faults) {
    const outside = await outsideMcp(context, { signsIn: true });
    fault(outside.oauth);
    home.opened.length = 0;
    home.pressesIn(outside.oauth, presses);
    const adding = home.add(outside.url);
    // The rows that speak of a cancel would wait forever, so they are told apart by their expected
    // words and cancelled here.
    if (words.source.includes('cancelled')) {
      // The request that shows the sign-in has got to the stage under test; an earlier cancel
      // would test another one. An approved page leads to POST /token, a page with the wrong state
      // goes no further than POST /register, and without a page the documents are what hangs.
      const reached = presses.includes('approve')
        ? 'POST /token'
        : opens
          ? 'POST /register'
          : `GET ${documents}`;
      // The registration is heard before its page opens, so the number of pages is awaited too.
      await until(() => outside.oauth.heard.includes(reached) && home.opened.length === opens);
      await home.core.dispatch('amx:integrations:cancel-sign-in', []);
    }
    // String(error) puts "Error: " in front of the message, which the patterns count on.
    await assert.rejects(adding, (error) => words.test(String(error)), `${words}`);
    assert.equal(home.opened.length, opens, `${words}`);
    const { integrations, signingIn } = await home.core.dispatch('amx:integrations:view', []);
    assert.deepEqual([integrations, signingIn], [[], undefined]);
    // Where Secrets has no owner yet, nothing can be kept, and that counts as empty.
    assert.deepEqual(home.core.services.secrets.owner.current?.secrets.vault.entries() ?? [], []);
    // Undefined means that the file doesn't exist, so not even an empty list was written.
    assert.deepEqual([home.file('mcp.json'), home.file('mcp-sign-ins.json')], [undefined, undefined]);
  }
});

test('a program gets its own keys from Secrets, and nobody else’s', async (context) => {
  const home = await connectedHome(context);
  const program = `${process.execPath} ${join(process.cwd(), EVERYTHING)} stdio`;
  await home.add(`NOTES_KEY=hidden-key ${program}`, false);
  // Asks for the current owner at each use rather than holding on to the one of the start.
  const secrets = () => home.core.services.secrets.owner.current?.secrets;
  assert.equal(secrets()?.vault.entries().length, 1);
  assert.equal(secrets()?.journal.history().length, 1);
  assert.ok(!home.files().includes('hidden-key'));
  const { integrations } = home.core.services;
  integrations.setRule('mcp-notes', 'get-env', true);
  const env = await integrations.for(TASK).call({ integration: 'Notes', action: 'get-env' });
  // It has the key, and nobody who asks it does.
  assert.match(env.text, /"NOTES_KEY": "\[redacted\]"/);
  // The program prints its key and ends. Its last words become the captain's error, so the key has
  // to be struck out there too.
  const quotes = 'console.error("Error: no such key as", process.env.NOTES_KEY)';
  const quoted = home.add(`NOTES_KEY=hidden-key ${process.execPath} -e '${quotes}'`, false, 'Other');
  await assert.rejects(quoted, /no such key as \[redacted\]/);

  // A real ref that belongs to Notes, so the refusal below can't be owed to an unknown one.
  const ref = secrets()?.vault.entries()[0]?.ref;
  const borrows = home.add(`KEY={secret:${ref}} ${program}`, false, 'Other');
  await assert.rejects(borrows, /^Error: Runs names a key kept in Secrets: write the key itself/);
  const missing = home.add('KEY=other no-such-server', false, 'Other');
  await assert.rejects(missing, { message: 'no-such-server could not be found on this computer.' });
  // It never answers, and the captain waits no longer.
  const silent = integrations.add({ name: 'Other', runs: 'KEY=other cat' }, true);
  // The cancel meant for sign-ins also ends an add that is still waiting for a program.
  await home.core.dispatch('amx:integrations:cancel-sign-in', []);
  await assert.rejects(silent, { message: 'Other was not added.' });
  // Three of the failed adds above brought a key of their own, which is kept before the program
  // starts. One entry left means that each of them was taken back.
  assert.equal(secrets()?.vault.entries().length, 1);
  assert.equal((await home.core.dispatch('amx:integrations:view', [])).integrations.length, 1);
  await home.core.dispatch('amx:integrations:remove', ['mcp-notes']);
  assert.deepEqual(secrets()?.vault.entries(), []);
});

/**
 * One row of the table of failures. Presses left out mean that nobody answers the page.
 */
interface SignInFault {
  readonly fault: (oauth: OAuthServer) => void;
  readonly presses?: readonly OnPage[];
  readonly words: RegExp;
  /**
   * How many pages have to have been opened by the end; left out, none.
   */
  readonly opens?: number;
}

/** A real home whose captain answers each page of a sign-in as the test says. */
async function connectedHome(context: TestContext) {
  const folder = testFolder(context);
  const { app } = testHost(folder);
  const opened: string[] = [];
  const shown: string[] = [];
  // Does nothing until pressesIn replaces it, so a page opened before that stays unanswered.
  let press = async (_: string) => {};
  const instead = {
    app: { ...app, ownWindow: true },
    // Looks `press` up when a page opens, so presses changed in the middle of a sign-in count for
    // the next opening of the same page.
    openExternal: async (page: string) => {
      opened.push(page);
      await press(page);
    },
  };
  const home = await startHome(context, instead, {
    ...{ folder, store: new SecretStore(), person: new AskedPerson() },
  });
  const path = (name: string) => join(folder, 'integrations', name);
  const file = (name: string) => (existsSync(path(name)) ? readFileSync(path(name), 'utf8') : undefined);
  return {
    ...{ ...home, opened, shown, file },
    // A missing file adds an empty string, since join writes undefined as nothing.
    files: () => ['mcp.json', 'mcp-sign-ins.json', 'settings.json'].map(file).join('\n'),
    pressesIn: (oauth: OAuthServer, presses: readonly OnPage[]) => {
      // The fetches aren't awaited, so opening a page never waits for its reply. One that fails is
      // dropped, as it would otherwise count as an unhandled rejection.
      press = async (page) => {
        for (const one of presses) {
          // The browser goes on by itself.
          const response = fetch(oauth.press(page, one)).then((answer) => answer.text());
          response.then((words) => shown.push(words)).catch(() => {});
        }
      };
    },
    add: (runs: string, signIn = true, name = 'Notes') =>
      home.core.dispatch('amx:integrations:add', [{ name, runs }, { signIn }]),
  };
}
