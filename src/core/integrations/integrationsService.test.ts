/*
 * Runs the integrations service against a scripted home and checks what each kind of caller gets,
 * what waits for the captain and what really goes out. A test calls through `service.for(caller)`;
 * a call that may not run yet is kept and presented as a card, and `calls.sendAsk` then plays the
 * captain's click on that card's id. `home.sent` records what reached a service, so an empty list
 * proves that a refusal came before any sending. Tests change `answer`, `actions`, `account` or
 * `since` between a call and its click to show that a click is checked anew. Another
 * `home.start()` gives a second service over the same kept state, like a relaunch.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  connectedHome,
  PANEL,
  READER,
  STEERWRIGHT,
  TASK,
} from '../../../test/standins/scriptedIntegrations.ts';
import { NOTICE_ACCEPTED } from '../../shared/integrations/notice.ts';
import { fencedSpans } from '../../shared/outsideWords.ts';
import { type IntegrationCaller, IntegrationOutcomeUnknown } from './integrationBinding.ts';

/**
 * Gives the card presented last, so a test that needs an earlier card has to keep its id before
 * another call presents a new one.
 */
const waitingId = (home: ReturnType<typeof connectedHome>) => home.presented.at(-1)?.id ?? '';

test('no two rows show the same name, and callers know a row by that name alone', (context) => {
  const home = connectedHome(context);
  const service = home.start();
  // The name is brought onto one line before it is kept, so this becomes `Old notes`. It also
  // frees `Notes`, without which the next rename would be refused.
  service.configure('mcp-notes', { name: ' Old\nnotes ' });
  service.configure('mcp-mail', { name: 'Notes' });
  const taken = { message: 'An integration is already named Notes. Choose another name.' };
  // A null name means going back to the connection's own name. That is `Notes`, which mcp-mail
  // holds by now, so the reset is checked like any other rename.
  assert.throws(() => service.configure('mcp-notes', { name: null }), taken);
  assert.throws(() => service.configure('github-github', { name: 'Notes' }), taken);
  const names = home.view?.integrations.map(({ name }) => name);
  assert.deepEqual(names, ['GitHub', 'Old notes', 'Notes', 'Google']);
  // The second service has to read the new names from the kept settings. `Mail` finds nothing
  // afterwards, since a renamed row no longer answers to its connection's own name.
  const { show } = home.start().for(TASK);
  assert.equal(show('Notes').id, 'mcp-mail');
  assert.throws(() => show('Mail'), /No integration is named "Mail"/);
  // What was connected later takes no server's name.
  assert.equal(connectedHome(context, ['GitHub']).start().for(TASK).show('GitHub').id, 'mcp-github');
});

test('each caller gets what its own rules let through', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  const outcomes = async (caller: IntegrationCaller) => {
    const found: string[] = [];
    for (const [integration, action] of [
      ['GitHub', 'read'],
      ['GitHub', 'write'],
      ['Notes', 'read'],
      ['Google', 'read'],
    ] as const) {
      const { text, refused } = await service.for(caller).call({ integration, action });
      // Reduces an answer to one word: `waits` for a held call, else the label of its first fence,
      // else the bare text. GitHub's plain `words` thus shows that nothing was fenced for that
      // caller.
      found.push(refused ? 'waits' : (fencedSpans(text)[0]?.label ?? text));
      if (refused) assert.match(text, /^Not sent: .* Do not repeat this call\.$/);
    }
    return found;
  };
  assert.deepEqual(await outcomes(TASK), ['waits', 'waits', 'waits', 'waits']);
  assert.deepEqual(home.sent, []);

  home.allow(service);
  assert.deepEqual(await outcomes(TASK), ['words', 'words', 'mcp-data', 'google-data']);
  assert.deepEqual(await outcomes(STEERWRIGHT), ['words', 'words', 'mcp-data', 'google-data']);
  assert.deepEqual(home.tasks.task('r').delivery?.readerHolds, undefined);
  // The same rules that let the task through still leave the reader's GitHub write and Notes read
  // waiting, and GitHub's answer, plain for the others, comes fenced for it.
  assert.deepEqual(await outcomes(READER), ['integration-data', 'waits', 'waits', 'google-data']);
  // One note per caller for a round of four calls, and none for the task's first round: a call
  // that waits has brought no words to note.
  assert.deepEqual(home.noted, [TASK, STEERWRIGHT, READER]);
  // What the reader has read is held on its own task `r`. Both held calls leave no entry, and task
  // `t` stays without any, though it read from the same services.
  const held = home.tasks.task('r').delivery?.readerHolds?.map(({ what }) => what);
  assert.deepEqual(held, ['GitHub', 'Google']);
  assert.equal(home.tasks.task('t').delivery?.readerHolds, undefined);

  const shown = service.for(READER).show('Notes');
  assert.deepEqual(
    shown.actions.map(({ rule }) => rule),
    ['ask', 'ask'],
  );
  // The account is left out altogether for a task that reads unsafe data, rather than shown empty,
  // hence the check for the key itself.
  assert.ok(!('account' in shown));
  // One character past the limit of 50000 parts the callers: the reader gets a refusal and none of
  // the text, the task gets all of it, and the steerwright gets a beginning that stays below the
  // limit even with its closing remark.
  const long = 'x'.repeat(50_001);
  home.answer = async () => ({ text: long });
  const call = { integration: 'GitHub', action: 'read' };
  assert.match(
    (await service.for(READER).call(call)).text,
    /^Not served: GitHub's read answered 50001 characters, past the 50000 .*Ask for less/,
  );
  assert.equal((await service.for(TASK).call(call)).text, long);
  const { text: begun } = await service.for(STEERWRIGHT).call(call);
  assert.ok(begun.length < 50_000);
  assert.match(begun, /x…\nThis is the beginning of 50001 characters/);
});

test('nothing is sent for a bad input, a paused row, an action that is off or what a panel doesn’t name', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  home.allow(service);
  const call = async (caller: IntegrationCaller, integration: string, action: string, input = {}) => {
    const { refused, text } = await service.for(caller).call({ integration, action, input });
    return `${refused}: ${text}`;
  };
  assert.match(await call(TASK, 'GitHub', 'read', { text: 1 }), /^invalid: .*\/text must be string/);
  assert.match(await call(TASK, 'Nothing', 'read'), /^refused: No integration is named/);
  service.configure('github-github', { actions: { read: false } });
  assert.match(await call(TASK, 'GitHub', 'read'), /^refused: The captain turned read of GitHub off/);
  // `write` was never turned off, so only the pause can refuse it. The patch leaves the earlier
  // `off` entry for `read` as it was.
  service.configure('github-github', { paused: true });
  assert.match(await call(TASK, 'GitHub', 'write'), /^refused: The captain paused GitHub/);
  // Looking for events takes another road than calling, so it checks the pause itself, and does so
  // before it asks whether the event exists.
  await assert.rejects(service.look('github-github', 'new', undefined, {}), /The captain paused GitHub/);
  // The panel may reach Notes for `write` alone. The cases are a named integration with an unnamed
  // action, an unnamed integration, and `constructor`, which any plain object inherits and which
  // must not count as an entry of the manifest.
  for (const [name, action] of [
    ['Notes', 'read'],
    ['Google', 'write'],
    ['constructor', 'write'],
  ] as const) {
    // The wording is the same for Google, which is connected, and for `constructor`, which is not,
    // so a panel can't learn from it what else the captain has.
    const undeclared = `refused: This panel's manifest doesn't name ${action} of ${name}, so the panel can't reach it.`;
    assert.equal(await call(PANEL, name, action), undeclared);
  }
  assert.deepEqual(
    service
      .for(PANEL)
      .list()
      .map(({ name }) => name),
    ['Notes'],
  );
  assert.deepEqual(
    service
      .for(PANEL)
      .show('Notes')
      .actions.map(({ name }) => name),
    ['write'],
  );
  // The captain's settings can't name it, so they couldn't turn it off.
  home.actions = home.actions.map((action) => ({ ...action, name: '__proto__' }));
  assert.match(await call(TASK, 'Notes', '__proto__'), /^refused: Notes has no action/);
  // Refusals leave no card either: the captain is not asked about a call that no click could let
  // through.
  assert.deepEqual([home.sent, home.presented], [[], []]);
  // The captain's settings can't name it, so they couldn't turn it off.
  home.actions = home.actions.map((action) => ({ ...action, name: '__proto__' }));
  assert.match(await call(TASK, 'Notes', '__proto__'), /^refused: Notes has no action/);
});

test('a call whose outcome nobody knows is sent once, and says so', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  home.answer = () => Promise.reject(new IntegrationOutcomeUnknown('socket hang up'));
  await service.for(TASK).call({ integration: 'GitHub', action: 'write' });
  const { outcome } = await service.calls.sendAsk(TASK, waitingId(home), 'once');
  assert.equal(outcome.kind, 'unknown');
  assert.equal(home.tasks.task('t').delivery?.writeAsks?.[0]?.outcome?.kind, 'unknown');
  home.allow(service);
  const { text } = await service.for(TASK).call({ integration: 'GitHub', action: 'write' });
  assert.match(text, /unknown outcome.*Do not repeat this call/);
  // One sending came from the click and one from the allowed call. A third would mean that an
  // unknown outcome was tried again, which could make the same change twice.
  assert.equal(home.sent.length, 2);
  assert.equal(home.presented.length, 1);
});

test('two clicks run a kept call once, and only while the captain’s settings still let it through', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  for (const caller of [TASK, STEERWRIGHT, PANEL]) {
    home.sent.length = 0;
    const keep = () =>
      service.for(caller).call({ integration: 'Notes', action: 'write', input: { text: 'a' } });
    await keep();
    const id = waitingId(home);
    // Both clicks start before either is awaited, so the first must claim the card before it
    // pauses for the sending. Otherwise both would find it waiting and the call would go out
    // twice.
    const clicks = await Promise.allSettled([1, 2].map(() => service.calls.sendAsk(caller, id, 'once')));
    assert.deepEqual(
      clicks.map(({ status }) => status),
      ['fulfilled', 'rejected'],
    );
    assert.deepEqual(home.sent, [['mcp-notes', 'write', { text: 'a' }]]);

    await keep();
    service.configure('mcp-notes', { paused: true });
    const { ok, outcome } = await service.calls.sendAsk(caller, waitingId(home), 'once');
    assert.deepEqual([ok, outcome.kind], [false, 'refused']);
    service.configure('mcp-notes', { paused: false });
    assert.equal(home.sent.length, 1);
  }
  await service.for(TASK).call({ integration: 'Notes', action: 'read' });
  const { actions } = home;
  // The card was made while the action only read. The captain's yes covered that, so it can't be
  // used once the same action changes things.
  home.actions = actions.map((action) => ({ ...action, effect: 'changes' }));
  const { outcome } = await service.calls.sendAsk(TASK, waitingId(home), 'once');
  assert.ok(outcome.kind === 'refused' && outcome.why.includes('the card said that it only reads'));
  assert.equal(home.sent.length, 1);
  home.actions = actions;

  await service.for(TASK).call({ integration: 'GitHub', action: 'write' });
  assert.equal((await service.calls.sendAsk(TASK, waitingId(home), 'always')).ok, true);
  assert.equal((await service.for(TASK).call({ integration: 'GitHub', action: 'write' })).text, 'words');
});

test('another account or server under the same row gets nothing that was meant for the earlier one', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  const change = { integration: 'GitHub', action: 'write' };
  await service.for(TASK).call(change);
  // The row keeps its id, but its connection now dates from the present. A card kept by then
  // belongs to the earlier connection and is refused as if that one were gone.
  home.since = home.tasks.now;
  const { outcome: ofOther } = await service.calls.sendAsk(TASK, waitingId(home), 'once');
  assert.ok(ofOther.kind === 'refused' && ofOther.why.includes('GitHub was removed'));
  home.since = 0;
  // A card may be clicked after its integration got another name, but not once that name is another's.
  for (const isTaken of [false, true]) {
    await service.for(TASK).call({ integration: 'Notes', action: 'read' });
    service.configure('mcp-notes', { name: 'Old notes' });
    if (isTaken) service.configure('mcp-mail', { name: 'Notes' });
    const sent = await service.calls.sendAsk(TASK, waitingId(home), 'once');
    assert.equal(sent.outcome.kind, isTaken ? 'refused' : 'answered');
    // The order matters: mcp-mail must give up `Notes` first, or mcp-notes could not return to its
    // own name and `configure` would throw.
    service.configure('mcp-mail', { name: null });
    service.configure('mcp-notes', { name: null });
  }
  home.sent.length = 0;
  for (const caller of [TASK, STEERWRIGHT]) {
    home.account = 'me@example.com';
    await service.for(caller).call(change);
    const id = waitingId(home);
    // `setRule` keeps the account of that moment with the rule, so it has to run before the
    // account changes. Afterwards the rule is still stored but no longer fits, and the view shows
    // `ask` again.
    service.setRule('github-github', 'write', true);
    home.account = 'work@example.com';
    const { outcome } = await service.calls.sendAsk(caller, id, 'once');
    assert.ok(outcome.kind === 'refused' && outcome.why.includes('another account'));
    assert.equal((await service.for(caller).call(change)).held, 'asking');
    assert.equal(service.view().integrations[0]?.actions[1]?.rule, 'ask');
    service.setRule('github-github', 'write', false);
    // Closes the card that the second call left, so the next caller starts with nothing waiting.
    await service.calls.sendAsk(caller, waitingId(home), 'deny');
  }
  assert.deepEqual(home.sent, []);
});

test('a rule ends with its connection, whatever way that went', (context) => {
  const home = connectedHome(context);
  const service = home.start();
  service.setRule('github-github', 'write', true);
  service.configure('github-github', { actions: { read: false } });
  home.gone.add('github-github');
  home.changed();
  // The connection returns under the same id without a further change being told. Its `always`
  // rule ended while it was away, but `read` stays off: only what permits something is dropped.
  home.gone.clear();
  const [github] = service.view().integrations;
  assert.deepEqual(
    github?.actions.map(({ rule, enabled }) => [rule, enabled]),
    [
      ['ask', false],
      ['ask', true],
    ],
  );
});

test('an action that was allowed as it only read asks again once it changes things', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  home.allow(service);
  const { actions } = home;
  const read = async () => (await service.for(TASK).call({ integration: 'Notes', action: 'read' })).held;
  assert.equal(await read(), undefined);
  home.actions = actions.map((action) => ({ ...action, effect: 'changes' }));
  assert.equal(await read(), 'asking');
  // Allowing it again while it counts as changing takes it out of the `reading` set, so the rule
  // no longer depends on the action only reading.
  service.setRule('mcp-notes', 'read', true);
  assert.equal(await read(), undefined);
  assert.equal((await service.for(TASK).call({ integration: 'Notes', action: 'write' })).held, undefined);
});

test('a reader’s change runs on “Only this time” alone', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  const change = { integration: 'GitHub', action: 'write' };
  await service.for(READER).call(change);
  assert.equal((await service.calls.sendAsk(READER, waitingId(home), 'always')).ok, false);
  assert.deepEqual(home.sent, []);
  assert.equal(service.view().integrations[0]?.actions[1]?.rule, 'ask');
  await service.for(READER).call(change);
  const { answer = '' } = await service.calls.sendAsk(READER, waitingId(home), 'once');
  assert.equal(fencedSpans(answer)[0]?.label, 'integration-data');
});

test('a panel asks once for an action, and again when the captain lets it', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  const ask = async (text: string) =>
    (await service.for(PANEL).call({ integration: 'Notes', action: 'write', input: { text } })).text;
  // Asks through a fresh service each time, so the answer has to come from what was kept and not
  // from what the first service remembers.
  const again = () => home.start().calls.askAgain(PANEL.key, 'mcp-notes', 'write');
  assert.equal(again(), false);
  await ask('a');
  await ask('b');
  assert.equal(home.presented.length, 1);
  assert.equal(again(), true);
  assert.deepEqual([home.shownAgain.length, home.presented.length], [1, 1]);
  const first = waitingId(home);
  await service.calls.sendAsk(PANEL, first, 'deny');
  assert.match(await ask('c'), /chose Not now/);
  assert.equal(again(), true);
  assert.match(waitingId(home), /^ia[0-9a-f]{12}$/);
  assert.notEqual(waitingId(home), first);
  await service.calls.sendAsk(PANEL, waitingId(home), 'once');
  // Three inputs were tried, but the renewed card still carries the first one, `a`. The calls with
  // `b` and `c` were never kept for later sending.
  assert.deepEqual(home.sent, [['mcp-notes', 'write', { text: 'a' }]]);
  assert.deepEqual(service.asks.held(PANEL.key), []);
});

test('what can’t be kept is refused, and what the app’s end cut off is never sent again', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  const change = { integration: 'GitHub', action: 'write' };
  home.cardsFail = true;
  const { text } = await service.for(STEERWRIGHT).call(change);
  assert.match(text, /the app could not keep the call: The disk is full\./);
  assert.deepEqual(service.asks.held(), []);

  home.cardsFail = false;
  await service.for(STEERWRIGHT).call(change);
  const id = waitingId(home);
  home.answer = () => new Promise(() => {});
  // Not awaited, since the answer never comes. No await stands between this click and
  // `takeCutOff`, so the sending must be recorded as begun before its first pause, or the next
  // launch would take the card for one still waiting.
  void service.calls.sendAsk(STEERWRIGHT, id, 'once');
  const next = home.start();
  assert.deepEqual(
    next.asks.takeCutOff().map((ask) => ask.id),
    [id],
  );
  await assert.rejects(next.calls.sendAsk(STEERWRIGHT, id, 'once'));
  assert.deepEqual(next.asks.takeCutOff(), []);
});

test('a question of the service’s own waits for the captain, and their yes goes with the call', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  home.allow(service);
  for (const caller of [TASK, STEERWRIGHT]) {
    home.sent.length = 0;
    home.answer = async () => ({ text: '', confirming: { question: 'Send it to Ann?', state: 'ann' } });
    const { text, refused } = await service.for(caller).call({ integration: 'Google', action: 'write' });
    // Even an allowed action stops at the service's own question, and the caller isn't told its
    // words: they are for the captain.
    assert.deepEqual([refused, text.includes('Ann')], ['refused', false]);
    home.answer = async () => ({ text: '', confirming: { question: 'Send it to Bob?', state: 'bob' } });
    const other = await service.calls.sendAsk(caller, waitingId(home), 'once');
    assert.ok(other.outcome.kind === 'refused' && other.outcome.confirming?.includes('Bob'));
    home.answer = async () => ({ text: 'sent' });
    assert.equal((await service.calls.sendAsk(caller, waitingId(home), 'once')).ok, true);
    // The fourth entry is the state that the captain agreed to. The click on Ann's card sends
    // `ann`, but the service then asks about Bob, so that yes isn't carried over and a further
    // click sends `bob`.
    assert.deepEqual(
      home.sent.map((call) => (call as unknown[])[3]),
      [undefined, 'ann', 'bob'],
    );
  }
});

test('one sign-in waits at a time, after its notice, and a cancelled one ends at once', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  home.signIn = async (_, { opens }) => {
    await opens('https://accounts.example.com/', 4321);
    return new Promise(() => {});
  };
  await assert.rejects(service.signIn('google'), /accept the notice about Google/);
  await assert.rejects(service.signIn('mcp'), /MCP server has no sign-in/);
  assert.deepEqual(home.opened, []);
  const waiting = service.signIn('google', NOTICE_ACCEPTED);
  // The expectation is attached before `cancel`, so the rejection is awaited from the start. The
  // scripted sign-in never settles, which shows that cancelling doesn't wait for it.
  const cancelled = assert.rejects(waiting, { message: 'The sign-in was cancelled.' });
  await assert.rejects(service.signIn('google', NOTICE_ACCEPTED), /still waits in your browser/);
  assert.deepEqual(home.view?.signingIn, { name: 'Google', page: 'https://accounts.example.com/' });
  await service.signIns.openPage();
  assert.equal(home.opened.length, 2);
  service.signIns.cancel();
  await cancelled;
  assert.equal(home.view?.signingIn, undefined);
  await assert.rejects(service.signIns.openPage());
  home.signIn = async (_, { again }) => again ?? '';
  await service.signIn('google-google', NOTICE_ACCEPTED);
});

test('what the captain allowed for one account is sent from no other', async (context) => {
  const home = connectedHome(context);
  const service = home.start();
  const read = { integration: 'Google', action: 'read' };
  for (const caller of [TASK, STEERWRIGHT]) {
    await service.for(caller).call({ integration: 'Google', action: 'write' });
  }
  service.setRule('google-google', 'read', true);
  home.signIn = async (_, { again }) => again ?? '';
  await service.signIn('google-google', NOTICE_ACCEPTED);
  // Signing in anew to the same account keeps the rule, so the refusal further down comes from the
  // changed account and not from the sign-in itself.
  assert.equal((await service.for(TASK).call(read)).text.includes('words'), true);
  home.sent.length = 0;
  home.signIn = async (_, { again }) => {
    home.account = 'other@example.com';
    return again ?? '';
  };
  await service.signIn('google-google', NOTICE_ACCEPTED);
  assert.match((await service.for(TASK).call(read)).text, /the captain allows this call first/);
  // The cards are taken by position, as `waitingId` knows only the latest. The first two were kept
  // under the earlier account, in the order of these callers.
  for (const [at, caller] of [TASK, STEERWRIGHT].entries()) {
    const { outcome } = await service.calls.sendAsk(caller, home.presented[at]?.id ?? '', 'once');
    assert.match(outcome.kind === 'refused' ? outcome.why : '', /signed in to another account/);
  }
  assert.deepEqual(home.sent, []);
});
