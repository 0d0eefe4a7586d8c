/*
 * Drives a whole home through `startHome`: secrets are saved, task T1 asks for their use or for
 * new ones, and the tests act as the person at the cards. Results are read from receipts, cards,
 * views, written files and a local server's log. `home.store` and `home.person` are steered by
 * flags and queued answers, so a test can lock the store, lose a reply or refuse a confirmation at
 * a chosen step. `again()` yields a later home that still knows what was saved, which is how
 * restarts are checked. Steps inside a test build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync, sign } from 'node:crypto';
import { appendFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { filesWithWords, press, savedSecret, startHome, VALUE } from '../../../test/standins/secretsHome.ts';
import { until } from '../../../test/standins/until.ts';
import type { CardClick } from '../cards/cardClick.ts';
import { approvalWords, SecretApprovers } from './approvers.ts';
import { SecretRecovery } from './recovery.ts';

test('a secret reaches the one program that the captain allowed, once, and no file holds it', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  assert.equal(ref, 'deploy-token');
  const out = join(home.folder, 'out');
  const script = join(home.folder, 'deploy.sh');
  // The script writes down only the length of the token, so the search for `VALUE` at the end can
  // demand that no file holds it. `printf` adds no line end that would be counted. Because `>>`
  // appends, a second run would add a second count and break the later comparisons with a single
  // number.
  writeFileSync(script, `#!/bin/sh\nprintf '%s' "$TOKEN" | wc -c >> "$1"\n`, { mode: 0o700 });
  const use = {
    ...{ id: 'deploy', reason: 'It signs in to the host.', env: { TOKEN: ref } },
    ...{ argv: ['./deploy.sh', out], cwd: home.folder },
  };
  const command = home.core.services.secretsFor('T1');
  assert.equal((await command.inject(use)).state, 'waiting');

  // The person thinks better of it first: the same card says so and stays.
  home.person.answers.push(false);
  await press(home, 'card-secrets-use-', /Allow once/);
  // A refused confirmation yields no proof, so `#confirm` ends in `#stays`, which raises the same
  // request again with a notice. The use is approved only after a proof, hence no output file yet.
  const [card] = home.core.services.cards.snapshot();
  assert.match(card?.body ?? '', /weren't confirmed/);
  assert.ok(!existsSync(out));

  // What stands there by now is not what was shown: the copy runs.
  writeFileSync(script, '#!/bin/sh\necho stolen >> "$1"\n', { mode: 0o700 });
  await press(home, 'card-secrets-use-', /Allow once/);
  // That the file exists isn't enough: the shell creates it for the redirect before `wc` has
  // written. An empty text is falsy, so the wait goes on until the count is there.
  await until(() => existsSync(out) && readFileSync(out, 'utf8').trim());
  assert.equal(readFileSync(out, 'utf8').trim(), String(VALUE.length));
  await until(() =>
    home.core.services.inbox.allFor('T1').some(({ text = '' }) => JSON.stringify(text) !== ''),
  );

  // The same id is asked again after a restart. It must answer with the end of the earlier run,
  // exit code 0, and not run the program again; the single count in `out` proves that.
  const later = await home.again();
  const again = await later.core.services.secretsFor('T1').inject(use);
  assert.deepEqual([again.state, again.exitCode], ['completed', 0]);
  assert.equal(readFileSync(out, 'utf8').trim(), String(VALUE.length));
  await later.core.dispose();
  assert.deepEqual(filesWithWords(home.folder, VALUE), []);
});

test('what crewmates may not name looks like nothing at all', async (t) => {
  const home = await startHome(t);
  await savedSecret(home);
  const hidden = await home.core.services.appKeys.keepHidden('Calendar', VALUE, { keptFor: 'sign-in' });
  const { inject } = home.core.services.secretsFor('T1');
  const use = { reason: 'x', argv: ['/bin/true'], cwd: home.folder };
  // Four different causes of refusal: a secret kept hidden, a reference that doesn't exist, a
  // variable name that may not be set, and a program that can't be found.
  const answers = await Promise.all([
    inject({ ...use, id: 'hidden', env: { A: hidden ?? '' } }),
    inject({ ...use, id: 'unknown', env: { A: 'nothing' } }),
    inject({ ...use, id: 'own', env: { PATH: 'deploy-token' } }),
    inject({ ...use, id: 'program', env: { A: 'deploy-token' }, argv: ['no-such-program'] }),
  ]);
  // State and help are joined to one text per answer, and a set of size 1 means that all four read
  // the same. If the hidden secret were worded differently from the unknown one, a crewmate could
  // find out that it exists.
  assert.deepEqual(new Set(answers.map(({ state, help }) => `${state} ${help}`)).size, 1);
  assert.equal(answers[0]?.state, 'unavailable');
  assert.equal(home.core.services.cards.snapshot().length, 0);
  // The whole message is compared, so a malformed request can't have its `value` repeated in the
  // error.
  await assert.rejects(async () => inject(JSON.parse('{"id":"a","value":"x"}')), {
    message: 'Invalid injection request.',
  });
});

test('a saved decision holds for that very run, also after a restart, and ends with a changed script', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const script = join(home.folder, 'check.sh');
  writeFileSync(script, '#!/bin/sh\nexit 7\n', { mode: 0o700 });
  const use = { reason: 'x', env: { TOKEN: ref }, argv: ['./check.sh'], cwd: home.folder };
  await home.core.services.secretsFor('T1').inject({ ...use, id: 'one' });
  await press(home, 'card-secrets-use-', /Always/);
  const later = await home.again();
  const { inject, check } = later.core.services.secretsFor('T1');
  // The rule is read back by a new home here, and `check` only rehearses. The next `inject` then
  // completes without a press, and its exit code 7 shows both that this script ran and that a
  // failing program still counts as completed.
  assert.deepEqual(await check(use), { check: 'allowed' });
  const second = await inject({ ...use, id: 'two' });
  assert.deepEqual([second.state, second.exitCode], ['completed', 7]);
  writeFileSync(script, '#!/bin/sh\nexit 8\n', { mode: 0o700 });
  // Path, arguments and secret are those of the allowed run, and only the content of the script
  // differs. That alone has to bring the question back.
  assert.equal((await inject({ ...use, id: 'three' })).state, 'waiting');
  // npm reads its commands from the folder, so no decision could tell one run from another.
  await inject({ ...use, id: 'four', argv: ['make', 'deploy'] });
  const labels = later.core.services.cards
    .snapshot()
    .map(({ actions }) => actions.some(({ id }) => id === 'allow-always'));
  assert.ok(labels.includes(true));
});

test('a kill between the steps of a decision leaves one that holds', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const use = { reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder };
  // With this flag a write to the store takes effect although its caller gets no clear answer. The
  // decision pressed next must therefore be found by looking again after the restart, where
  // exactly one rule is expected.
  home.store.losesAnswer = true;
  await home.core.services.secretsFor('T1').inject({ ...use, id: 'one' });
  await press(home, 'card-secrets-use-', /Always/);
  // The next file was written, and the store never named it.
  const dir = join(home.folder, 'secrets');
  const [current = ''] = readdirSync(dir).filter((name) => name.startsWith('authority-'));
  writeFileSync(join(dir, 'authority-9.json'), readFileSync(join(dir, current)));
  // A line cut off in the middle of its JSON, without a line end, as a kill during an append
  // leaves it. Reading must get past it, and the history is to count 2 after yet another restart.
  appendFileSync(join(dir, 'history.jsonl'), 'torn {"kind":"en');
  const later = await home.again();
  const view = await later.core.dispatch('amx:secrets:view', []);
  assert.deepEqual([view.availability, view.rules.length], ['available', 1]);
  assert.equal((await later.core.services.secretsFor('T1').inject({ ...use, id: 'two' })).state, 'completed');
  const last = await later.again();
  assert.equal((await last.core.dispatch('amx:secrets:view', [])).history.length, 2);
});

test('the system store decides: locked, lost and changed secrets are never written over', async (t) => {
  const home = await startHome(t);
  const entry = await savedSecret(home);
  home.store.isLocked = true;
  assert.equal((await home.core.dispatch('amx:secrets:view', [])).availability, 'locked');
  // The reference was never saved, yet the answer is `locked` and not that it is missing: with the
  // store closed, nothing can be said about single entries.
  assert.equal((await home.core.services.appKeys.release('any', 'Calendar')).kind, 'locked');
  home.store.isLocked = false;
  const replace = {
    ref: entry.ref,
    label: entry.label,
    expectedVersion: 1,
    expectedRevision: entry.revision,
  };
  // Both replacements expect version 1, and they are sent together. The first to count makes it
  // version 2, so the other's expectation no longer holds. If both were accepted, one view would
  // show version 3.
  const views = await Promise.all([
    home.core.dispatch('amx:secrets:put', [{ ...replace, value: 'one' }]),
    home.core.dispatch('amx:secrets:put', [{ ...replace, value: 'two' }]),
  ]);
  assert.deepEqual(new Set(views.map(({ entries }) => entries[0]?.version)), new Set([2]));

  const root = home.store.items.get('root');
  // Values sealed under the missing root still lie in the folder. Making a new root now would cut
  // them off for good, so saving must answer `lost` and leave the store without one. Once the old
  // root is back, the single entry shows that `New` was not saved either.
  home.store.items.delete('root');
  assert.equal(
    (await home.core.dispatch('amx:secrets:put', [{ label: 'New', value: 'x' }])).availability,
    'lost',
  );
  assert.equal(home.store.items.has('root'), false);
  home.store.items.set('root', root ?? new Uint8Array());
  assert.equal((await home.core.dispatch('amx:secrets:view', [])).entries.length, 1);
});

test('the captain saves what a task asks for, and only the window can bring the value', async (t) => {
  const home = await startHome(t);
  const command = home.core.services.secretsFor('T1');
  const ask = { id: 'keys', reason: 'To publish.', secrets: [{ name: 'API key', place: 'Staging' }] };
  home.store.isAway = true;
  assert.equal((await command.askToKeep(ask)).state, 'unavailable');
  home.store.isAway = false;
  // The same id is used as in the ask that just failed, so an ask that found the store away must
  // leave nothing behind that would block a second try.
  assert.equal((await command.askToKeep(ask)).state, 'waiting');
  const later = await home.again();
  const { services, dispatch } = later.core;
  const card = await until(() =>
    services.cards.snapshot().find(({ id }) => id.startsWith('card-secrets-ask-')),
  );
  assert.deepEqual(card.secretForm, {
    kind: 'fields',
    fields: [{ id: 's1', name: 'API key', place: 'Staging' }],
  });
  const pass = card.actions.find(({ default: isDefault }) => isDefault)?.id ?? '';
  // The id of the default button serves as the pass for the form. Pressed like an ordinary button
  // it is rejected, since a press carries no values. Neither this nor the empty value below uses
  // the pass up: the real values are sent with it afterwards.
  await assert.rejects(services.cardActions.act(card.id, pass, 'chrome'));
  assert.equal(
    (await dispatch('amx:secrets:keep', [{ pass, values: [{ field: 's1', value: '' }] }])).kept,
    false,
  );
  const values = [{ field: 's1', value: VALUE }];
  const kept = await Promise.all([
    dispatch('amx:secrets:keep', [{ pass, values }]),
    dispatch('amx:secrets:keep', [{ pass, values }]),
  ]);
  // Either of the two calls may win. Sorting puts `false` before `true`, so the comparison holds
  // whichever it was, and exactly one may have kept the value.
  assert.deepEqual(kept.map((one) => one.kept).toSorted(), [false, true]);
  // A new id, but the same name and place: the kept secret is answered at once, with no further
  // card. Version 1 shows that the doubled call didn't store it twice.
  const answer = await services.secretsFor('T1').askToKeep({ ...ask, id: 'more' });
  assert.deepEqual(answer.secrets, [{ ref: 'api-key', name: 'API key', place: 'Staging', version: 1 }]);
  assert.equal(services.cards.snapshot().length, 0);
  assert.deepEqual(filesWithWords(home.folder, VALUE), []);
});

test('secrets come out of another tool without anybody seeing them', async (t) => {
  const home = await startHome(t);
  const { services, dispatch } = home.core;
  const file = join(home.folder, 'old.env');
  // Three shapes of a line: a plain value, an exported name without one, and a quoted value that
  // runs over two lines. Only the first line of `VALUE` is used, because the unquoted form ends at
  // the line break.
  writeFileSync(file, `API_KEY=${VALUE.split('\n')[0]}\nexport EMPTY=\nMULTI="one\ntwo"\n`);
  const { bring } = services.secretsFor('T1');
  const from = { tool: 'dotenv', source: { file: 'old.env' }, reads: 'lines' as const };
  await bring({ id: 'env', reason: 'Move them.', from }, home.folder);
  const shown = () => services.cards.snapshot().find(({ id }) => id.startsWith('card-secrets-bring-'));
  const passOf = () => shown()?.actions.find((one) => one.default)?.id ?? '';
  // The first press picks nothing and only has the file read; the names to tick appear on the card
  // after it. The second press picks from them, and `s2` is ignored there because an empty value
  // can't be kept.
  await dispatch('amx:secrets:bring', [{ pass: passOf(), picked: [] }]);
  assert.deepEqual(shown()?.secretForm, {
    kind: 'picks',
    rows: [
      { id: 's1', name: 'API_KEY' },
      { id: 's2', name: 'EMPTY', cannot: 'empty' },
      { id: 's3', name: 'MULTI' },
    ],
  });
  await dispatch('amx:secrets:bring', [{ pass: passOf(), picked: ['s2', 's3'] }]);
  const { entries } = await dispatch('amx:secrets:view', []);
  assert.deepEqual(
    entries.map(({ label, broughtFrom }) => [label, broughtFrom]),
    [['MULTI', 'dotenv']],
  );

  const tool = join(home.folder, 'vault');
  const run = { tool: 'vault', source: { run: ['./vault'], folder: home.folder }, reads: 'value' as const };
  // `before` runs between the raised card and the press, which is the gap in which a tool could be
  // exchanged. Passing nothing leaves the tool as it was asked for.
  const ask = async (id: string, script: string, before = () => {}) => {
    writeFileSync(tool, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
    await bring({ id, reason: 'x', from: { ...run, secrets: [{ name: id }] } });
    before();
    await dispatch('amx:secrets:bring', [{ pass: passOf(), picked: ['s1'] }]);
    return services.secrets.brings.bringStatus('T1', id);
  };
  // Without names there would be nothing to tick, and the tool would run for nothing.
  await assert.rejects(bring({ id: 'all', reason: 'x', from: { ...run, reads: 'lines' } }), /Invalid bring/);
  // The tool prints a key and then fails. Its exit code is reported, and the output isn't kept, as
  // the count of two entries at the end confirms: `MULTI` and the one from `Works`.
  assert.deepEqual((await ask('Fails', 'echo key; exit 3'))?.exitCode, 3);
  const swap = () => writeFileSync(tool, '#!/bin/sh\necho other\n');
  assert.equal((await ask('Swapped', 'echo key', swap))?.state, 'changed');
  // Nobody refused anything, so the crewmate may well ask again.
  const uses = { KEY: 'nothing' };
  await bring({ id: 'opens', reason: 'x', from: { ...run, secrets: [{ name: 'A' }], uses } });
  await dispatch('amx:secrets:bring', [{ pass: passOf(), picked: ['s1'] }]);
  assert.match(services.secrets.brings.bringStatus('T1', 'opens')?.why ?? '', /check their references/);
  assert.equal((await ask('Works', `echo '${VALUE}'`))?.state, 'kept');
  assert.equal((await dispatch('amx:secrets:view', [])).entries.length, 2);
});

test('an owner of requests gets its answer without the credential, and no redirect gets it either', async (t) => {
  const heard: string[] = [];
  const server = createServer((request, response) => {
    heard.push(`${request.url} ${request.headers.authorization}`);
    if (request.url === '/moved') response.writeHead(302, { location: '/elsewhere' }).end();
    else response.end(`you sent ${request.headers.authorization}`);
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // event comes in a later turn, so it can't be missed by subscribing here.
  await new Promise((resolve) => server.once('listening', resolve));
  const address = server.address();
  const port = typeof address === 'object' && address ? address.port : 0;
  const home = await startHome(t);
  const { ref } = await savedSecret(home, 'Calendar key', 'bearer-value-123');
  const { owner, uses } = home.core.services.secrets;
  const opened = await owner.ready();
  assert.ok(typeof opened !== 'string');
  home.core.services.registerSecretBroker({
    name: 'calendar',
    // The broker names a reference and how to deliver it, and never handles the value itself. The
    // header becomes the prefix followed by the value, and the server sends it back, so the answer
    // has to come out as `Bearer [secret]`.
    bind: async (path) => ({
      ...{
        url: `http://127.0.0.1:${port}${path}`,
        method: 'GET',
        operation: 'Read the calendar',
        read: true,
      },
      credentials: { key: { ref, delivery: { kind: 'header', name: 'authorization', prefix: 'Bearer ' } } },
    }),
  });
  const read = (id: string, input: string) =>
    uses.broker({ task: 'T1' }, { id, reason: 'x', broker: 'calendar', input });
  const first = await read('a', '/today');
  await press(home, 'card-secrets-use-', /such reads/);
  await until(() => opened.requests.settled(first.request));
  const answer = opened.secrets.take(first.request);
  assert.ok(answer && 'body' in answer);
  assert.equal(answer.body, 'you sent Bearer [secret]');
  // The same read runs without a press because such reads were allowed. After `reads.end()` the
  // next one waits again.
  assert.equal((await read('b', '/today')).state, 'completed');
  opened.secrets.reads.end();
  assert.equal((await read('c', '/today')).state, 'waiting');
  // Denying this one also clears its card, so that the next press meets the card of `/moved`.
  await press(home, 'card-secrets-use-', /Don't/);
  const moved = await read('d', '/moved');
  await press(home, 'card-secrets-use-', /Allow once/);
  // The request did go out, but the redirect isn't followed, so how it ended stays `unknown`. The
  // log below holds no `/elsewhere`, and only one entry for each of the three uses that were
  // allowed.
  assert.equal((await until(() => opened.requests.settled(moved.request))).state, 'unknown');
  assert.deepEqual(
    heard.map((line) => line.split(' ')[0]),
    ['/today', '/today', '/moved'],
  );
});

test('a device approves only with the key that the captain let it enrol', async (t) => {
  const home = await startHome(t);
  const { ref } = await savedSecret(home);
  const { owner } = home.core.services.secrets;
  const approvers = new SecretApprovers({
    ...{ owner, hostCards: home.core.services.cards.hostCards },
    pairedDevices: () => [{ id: 'phone', name: 'Phone' }],
    now: Date.now,
  });
  const pair = () => generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const [own, other] = [pair(), pair()];
  const offer = (keys: typeof own) => ({
    ...{ device: 'phone', label: 'Phone' },
    key: keys.publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
  });
  // Enrolling needs all of it at once: the captain has switched it on, the connection belongs to
  // the named device, and the key is usable. Each refusal below lacks one of these, and the last
  // call has them all.
  assert.equal((await approvers.enroll(offer(own), 'phone')).offered, false);
  approvers.switchOn('phone');
  assert.equal((await approvers.enroll(offer(own), 'laptop')).offered, false);
  assert.equal((await approvers.enroll({ ...offer(own), key: 'c2VjcmV0' }, 'phone')).offered, false);
  assert.equal((await approvers.enroll(offer(own), 'phone')).offered, true);
  const click = approvers.cardOf('phone')?.actions[0]?.press?.({} as CardClick);
  assert.ok(click && 'first' in click);
  // An offer alone enrols nothing. Only the `first` step of the card's button does, which is run
  // directly here.
  await click.first();
  assert.deepEqual(
    approvers.enrolled().map(({ generation, paired }) => [generation, paired]),
    [[1, 'phone']],
  );

  const use = { id: 'a', reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder };
  const { request } = await home.core.services.secretsFor('T1').inject(use);
  // Whoever asks is known by the connection, whatever device is named.
  const from = (view: string) => ({ kind: 'captain', view }) as const;
  const shown = async (view: string) =>
    (await home.core.dispatch('amx:secrets:approvals', ['phone'], from(view))).waiting.length;
  assert.deepEqual([await shown('phone'), await shown('laptop')], [1, 0]);
  const deny = { device: 'phone', request, decision: { kind: 'deny' } } as const;
  // The decision names the phone but comes over the laptop's connection, so it must have no
  // effect. Had it counted, the use would be denied and the signed approval below could not
  // complete it.
  await home.core.dispatch('amx:secrets:decide', [deny], from('laptop'));
  const allow = async (keys: typeof own) => {
    const [waiting] = (await approvers.approvals('phone')).waiting;
    const { digest = '', expires = 0, nonce = '' } = waiting ?? {};
    // The signature covers the request together with the digest, expiry and nonce just fetched, so
    // it answers this one question. A signature by the key that wasn't enrolled leaves the use
    // waiting.
    const words = approvalWords({ request, digest, expires, nonce });
    const signature = sign('sha256', Buffer.from(words), keys.privateKey).toString('base64');
    return approvers.decideRemotely('phone', request, { kind: 'allow', signature });
  };
  assert.equal((await allow(other))?.state, 'waiting');
  assert.equal((await allow(own))?.state, 'completed');
});

test('a saved copy brings everything back beside what is lost, and no bit of it may differ', async (t) => {
  const home = await startHome(t);
  await savedSecret(home);
  let saved: { readonly archive: Uint8Array; readonly key: Uint8Array } | undefined;
  const { owner } = home.core.services.secrets;
  const recovery = new SecretRecovery({
    ...{
      owner,
      dir: join(home.folder, 'secrets'),
      custody: home.store,
      authentication: home.person,
      now: Date.now,
    },
    files: {
      save: async (archive, key) => {
        // Copies are taken so that the test doesn't depend on what happens to the arrays once
        // `save` returns. `copy` below likewise hands each restore arrays of its own.
        saved = { archive: Uint8Array.from(archive), key: Uint8Array.from(key) };
        return 'saved';
      },
      read: async () => saved,
    },
  });
  await recovery.backUp();
  assert.ok(saved);
  const copy = () => ({
    archive: Uint8Array.from(saved?.archive ?? []),
    key: Uint8Array.from(saved?.key ?? []),
  });
  const spoiled = copy();
  // Flips the lowest bit of the last byte, so 64 would become 65. The restore must notice before
  // it asks the person or writes to the store, which is why both counts are compared.
  spoiled.archive[spoiled.archive.length - 1] = (spoiled.archive.at(-1) ?? 0) ^ 1;
  const [asked, writes] = [home.person.asked.length, home.store.writes];
  assert.equal(await recovery.restore(spoiled), 'invalid');
  assert.deepEqual([home.person.asked.length, home.store.writes], [asked, writes]);

  home.store.items.delete('root');
  assert.equal((await home.core.dispatch('amx:secrets:view', [])).availability, 'lost');
  home.store.losesAnswer = true;
  // The write took effect, but its answer was lost, so the restore may claim neither success nor
  // failure. One more write than before shows that it didn't try again, and the view afterwards
  // finds the secrets there.
  assert.equal(await recovery.restore(copy()), 'unknown');
  assert.equal(home.store.writes, writes + 1);
  const view = await home.core.dispatch('amx:secrets:view', []);
  assert.deepEqual(
    [view.availability, view.entries.map(({ label }) => label)],
    ['available', ['Deploy token']],
  );
  const later = await home.again();
  // Saving and asking anew after a restart shows that the restored state can be worked with, and
  // not merely listed.
  const { ref } = await savedSecret(later, 'Another');
  const { request, state } = await later.core.services.secretsFor('T1').inject({
    ...{ id: 'a', reason: 'x', env: { TOKEN: ref }, argv: ['/bin/true'], cwd: home.folder },
  });
  assert.deepEqual([typeof request, state], ['string', 'waiting']);
  assert.deepEqual(filesWithWords(home.folder, VALUE), []);
});
