import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settled } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';

const HOUR_MS = 3_600_000;
const CLAUDE = 'anthropic-claude';
/**
 * Also the card for a seat that has no account left to stand on, so its presence alone doesn't
 * prove a spent allowance; the tests of accounts that are gone check its words or title too.
 */
const SPENT = 'card-zw-no-headroom';
const SIGN_IN = 'card-zw-auth';
const MOVE = 'card-zw-flagship-move';
const MOVE_BACK = 'card-zw-move-back';
const FAILURE = 'card-zw-turn-failure';

const GROK_MODEL = { provider: 'xai', id: 'grok' };
/**
 * Carries no cut-off class, so the refusal has to be recognised from the words of the error alone.
 */
const REFUSED_KEY = { error: '401 Incorrect API key provided: xai-1234' };

/** The steerwright after a message whose turn came out as told. */
async function afterTurn(
  home: TestSteerwright,
  failure: Parameters<(typeof home)['sessions']['newest']['answer']>[0],
) {
  // The turn has to be open before there is a session to answer it, hence the first wait. A plain
  // text such as 'Aye.' is taken as well, for a turn that goes right.
  await home.agent.converse('hello');
  await settled();
  await home.sessions.newest.answer(failure);
  await settled();
}

const spentUntil = (resetsAt: number) =>
  ({ error: '429', cutOff: { class: 'no_headroom', resetsAt } }) as const;

/** The clock's next pass, so much later. */
async function later(home: TestSteerwright, ms = 60_000): Promise<void> {
  // The clock moves first, so that the pass set off by the poke already finds due what falls into
  // that time.
  home.tasks.now += ms;
  home.agent.pokeInbox();
  await settled();
}

test('a spent allowance is waited for, over a restart too, and what was said meanwhile is answered once', async (t) => {
  const weighed: string[] = [];
  // Records each time a saved reset is weighed. One entry after the failed turn shows that the
  // spent account is handed over once per situation told, not on each look.
  const home = new TestSteerwright(t, { savedResetsSpent: (accountId) => void weighed.push(accountId) });
  const resetsAt = home.tasks.now + 3 * HOUR_MS;
  await afterTurn(home, spentUntil(resetsAt));
  const words = /^Your Grok allowance is used up until .+ It goes on by itself then/;
  assert.deepEqual([Object.keys(home.cards), weighed], [[SPENT], ['grok-1']]);
  assert.match(home.cards[SPENT] ?? '', words);
  await home.agent.converse('and this');
  await later(home);
  // The notes are joined with commas and the pattern allows none up to the end, so this also
  // proves that there is just one note.
  assert.match(home.notes.join(), /^Your message is saved\. Your Grok allowance is used up until [^,]+$/);
  assert.equal(home.agent.steerwrightCannotAnswer(), 'your steerwright is paused');
  const [, waiting] = home.tasks.service.capture.listAsks();
  assert.match(JSON.stringify(waiting?.reply), /Your message is saved/);
  await home.press(SPENT, 'open-settings');
  await later(home);
  assert.deepEqual(home.cards, {}, 'a card that led to Settings does not come back by itself');

  // What the captain was told is held in memory only. The restarted steerwright therefore shows
  // the card again, while the pause itself is read from the accounts and still keeps a second turn
  // from starting.
  await home.agent.dispose();
  home.start();
  await later(home);
  assert.deepEqual([home.served().length, Object.keys(home.cards)], [1, [SPENT]]);
  assert.deepEqual(
    [home.settings.getSteerwrightModel(), home.settings.getSteerwrightAccount()],
    [GROK_MODEL, 'grok-1'],
  );
  // Three passes of a minute each have gone by, so three more hours end three minutes after the
  // reset. Both waiting messages then go into one turn, not one turn each.
  await later(home, 3 * HOUR_MS);
  assert.equal(home.notes.at(-1), 'Your steerwright is answering again on Grok.');
  assert.deepEqual(home.served().slice(1), [['[user]\nhello', '[user]\nand this']]);
  // The card outlasts the start of the new turn, because something was waiting for it; the answer
  // below is what takes it down.
  assert.deepEqual(Object.keys(home.cards), [SPENT]);
  await home.sessions.newest.answer('Aye.');
  await later(home);
  assert.deepEqual([home.cards, home.lane(), home.served().length], [{}, [], 2]);
});

test("a spent Codex account's card offers its saved resets, and tells why none could be used", async (t) => {
  const home = new TestSteerwright(t, {
    savedResetsOf: () => 2,
    redeemSavedReset: async (accountId) => {
      if (!isInstalled) throw new Error('Install Codex.');
      home.accounts.mend(accountId);
    },
  });
  // Declared after the callback that reads it, which works because the callback runs only on a
  // press, when this line has long been passed.
  let isInstalled = false;
  home.accounts.set('codex-1', { providerId: 'openai-codex', label: 'Work' });
  home.accounts.remove('grok-1');
  home.settings.setSteerwrightBinding({ provider: 'openai-codex', id: 'gpt' }, 'codex-1');
  await afterTurn(home, spentUntil(home.tasks.now + 3 * HOUR_MS));
  assert.match(home.cards[SPENT] ?? '', /Work holds 2 saved resets\. .*chatgpt\.com Use a saved reset$/);
  // The redeeming rejects, and its words reach the captain as a note. The account is still spent,
  // so the card that the press took down is shown again.
  await home.press(SPENT, 'use-saved-reset');
  await later(home);
  assert.deepEqual([home.notes.at(-1), Object.keys(home.cards)], ['Install Codex.', [SPENT]]);
  isInstalled = true;
  await home.press(SPENT, 'use-saved-reset');
  await later(home);
  assert.equal(home.served().length, 2);
});

test('an allowance that names no time pauses nothing', async (t) => {
  const home = new TestSteerwright(t);
  await home.agent.converse('hello');
  await settled();
  // Said while the first turn is still open. Its failure counts against both messages, which is
  // why the lane below holds two equal rows.
  await home.agent.converse('quickly');
  await home.sessions.newest.answer({ error: '429', cutOff: { class: 'no_headroom' } });
  assert.deepEqual(Object.keys(home.cards), [FAILURE]);
  // No attempt is used up, but one failure is counted and a later try is set. The default of 0
  // makes a message without such a time come out as false instead of passing unnoticed.
  assert.deepEqual(
    home
      .lane()
      .map(({ attempts, failures, nextAttemptAt = 0 }) => [
        attempts,
        failures,
        nextAttemptAt > home.tasks.now,
      ]),
    [
      [0, 1, true],
      [0, 1, true],
    ],
  );
});

test('a refused sign-in is asked for once, and signing in again answers what waited', async (t) => {
  const home = new TestSteerwright(t);
  await afterTurn(home, REFUSED_KEY);
  const words = 'Your steerwright could not reach Grok, which needs you to sign in again.';
  assert.deepEqual(home.cards, { [SIGN_IN]: words });
  await later(home, HOUR_MS);
  assert.equal(home.served().length, 1, 'the refused key is not tried again');
  await home.agent.dispose();
  home.start();
  // While the seat is held for this account, mending it starts nothing. Without the hold, a turn
  // could begin on a sign-in that is only half done; the release is what lets the waiting message
  // go.
  const release = home.agent.holdSeatFor('grok-1');
  home.accounts.mend('grok-1');
  await settled();
  assert.equal(home.served().length, 1, 'the sign-in is not through');
  release();
  await settled();
  assert.equal(home.notes.at(-1), 'Your steerwright is answering again on Grok.');
  // An ordinary failure after the sign-in gets the general failure card instead of another request
  // to sign in. The retry makes the third turn: the refused one, the one after the release, and
  // this one.
  await home.sessions.newest.answer({ error: 'upstream 500' });
  assert.equal(FAILURE in home.cards, true);
  home.agent.retryConverse();
  await settled();
  assert.deepEqual(home.served().at(-1), ['[user]\nhello']);
  await home.sessions.newest.answer('Aye.');
  await later(home);
  await later(home);
  assert.deepEqual([home.cards, home.served().length], [{}, 3]);
});

test('a sign-in is asked for beside the offer of another provider, which holds as long as that one serves', async (t) => {
  const home = new TestSteerwright(t);
  home.accounts.set('login', { providerId: CLAUDE });
  await afterTurn(home, REFUSED_KEY);
  assert.deepEqual(Object.keys(home.cards).toSorted(), [SIGN_IN, MOVE]);
  // The offer goes as soon as the other provider's account is cut off, without a pass of the
  // clock, while the request to sign in stays.
  home.accounts.noteCutOff('login', { class: 'refused' });
  assert.deepEqual(Object.keys(home.cards), [SIGN_IN]);
});

test('another account of the provider takes over by itself where it has allowance left', async (t) => {
  const home = new TestSteerwright(t);
  // The 80 still on record doesn't keep the seat here: the cut-off from the failed turn outweighs
  // it, and the sibling with 40 takes over.
  home.accounts.set('grok-1', { left: 80 });
  home.accounts.set('grok-2', { label: 'Work', left: 40 });
  await afterTurn(home, spentUntil(home.tasks.now + HOUR_MS));
  // The same message is read twice, once by each account, with no pass of the clock in between:
  // the move ends the wait at once.
  assert.deepEqual(home.served(), [['[user]\nhello'], ['[user]\nhello']]);
  assert.deepEqual([home.agent.boundAccount(), home.cards], ['grok-2', {}]);
  assert.deepEqual(home.notes, [
    "Your steerwright moved to Work - its previous account can't answer right now.",
  ]);
  // What was done, which account was left and for what, and what was picked and why, in this
  // order.
  const reasons = [
    'seat rebound',
    'grok-1: no_headroom',
    'picked Work: an account of the same provider with allowance left',
  ];
  assert.deepEqual(home.decisions, [{ accountId: 'grok-2', reasons }]);
});

test("another provider takes over on the captain's word, and so does the way back", async (t) => {
  const home = new TestSteerwright(t);
  home.accounts.set('login', { providerId: CLAUDE });
  await afterTurn(home, spentUntil(home.tasks.now + 3 * HOUR_MS));
  // Something other than a message of the captain waits too, so that the move can be seen to carry
  // over both.
  home.agent.notifyOp('[zw-op] tide', 'scheduled');
  await later(home);
  // The offer to move stands in place of the card for the spent allowance, and nothing is served
  // on the other provider before the captain presses.
  assert.deepEqual([Object.keys(home.cards), home.served().length], [[MOVE], 1]);
  assert.match(home.cards[MOVE] ?? '', /used up until .+ Claude can answer for your steerwright instead\.$/);

  await home.press(MOVE, 'move-flagship');
  const [first = []] = home.served(home.claude);
  assert.match(first.join('\n'), /hello(.|\n)*tide(.|\n)*Your seat moved on the captain's word/);
  await home.claude.newest.answer('Aye.');
  assert.deepEqual([home.cards, home.agent.boundAccount()], [{}, 'login']);
  // Kept so that the way back can be offered later. The move sets `offered` to false, and only a
  // standing offer changes that.
  const movedFrom = {
    providerId: 'xai',
    accountId: 'grok-1',
    class: 'no_headroom',
    offered: false,
    modelId: 'grok',
  };
  assert.deepEqual(home.settings.getSteerwrightMovedFrom(), movedFrom);

  await later(home, 3 * HOUR_MS);
  assert.deepEqual(home.cards, { [MOVE_BACK]: 'Grok can serve your steerwright again.' });
  // Withdrawing the offer also sets `offered` back, so the mended account is offered a second
  // time. That is why two decisions with the same reason follow.
  home.accounts.noteCutOff('grok-1', { class: 'signed_out' });
  assert.deepEqual([home.cards, home.settings.getSteerwrightMovedFrom()?.offered], [{}, false]);
  home.accounts.mend('grok-1');
  assert.deepEqual(
    home.decisions.map(({ reasons }) => reasons[0]),
    ['seat move-back-offered', 'seat move-back-offered'],
  );

  // A turn is open on Claude when the way back is pressed. The settings change at once, but no
  // second Grok session is opened until that turn has been answered and another message comes.
  await home.agent.converse('still there?');
  await settled();
  await home.press(MOVE_BACK, 'move-flagship');
  assert.deepEqual(
    [
      home.settings.getSteerwrightMovedFrom(),
      home.settings.getSteerwrightAccount(),
      home.sessions.opened.length,
    ],
    [null, 'grok-1', 1],
    'saved at once, and opened by the next turn',
  );
  await home.claude.newest.answer('Here.');
  await home.agent.converse('and now?');
  await settled();
  assert.match(
    home.served().at(-1)?.join('\n') ?? '',
    /and now\?(.|\n)*you now answer on Grok \(xai-model\)/,
  );
});

test('what a cut-off turn read is served at once where the captain has chosen another seat meanwhile', async (t) => {
  // A choice made during the turn comes before the captain was told of any pause, so there is
  // nothing to take back and no note. In the other two cases the pause was told, and its end is
  // told too.
  for (const chosen of ['during the turn', 'while it waits', 'by the app'] as const) {
    const home = new TestSteerwright(t);
    home.accounts.set('login', { providerId: CLAUDE });
    await home.agent.converse('hello');
    await settled();
    const opus = { provider: CLAUDE, id: 'opus' };
    if (chosen === 'during the turn') await home.agent.applyModelSetting(opus);
    await home.sessions.newest.answer(spentUntil(home.tasks.now + 3 * HOUR_MS));
    if (chosen === 'while it waits') await home.agent.applyModelSetting(opus);
    if (chosen === 'by the app') await home.agent.applyModelSetting(null);
    await settled();
    // Only the first part is compared, as more may follow the message in a turn on a new seat.
    assert.deepEqual(home.served(home.claude)[0]?.slice(0, 1), ['[user]\nhello'], chosen);
    const note = 'Your steerwright is answering again on Claude.';
    assert.deepEqual(home.notes, chosen === 'during the turn' ? [] : [note]);
  }
});

test('an account picked in Settings serves from the next turn on, and one that can not is refused with the reason', async (t) => {
  const home = new TestSteerwright(t);
  home.accounts.set('grok-2', { connected: false });
  home.accounts.set('login', { providerId: CLAUDE });
  home.settings.setSteerwrightAccount('grok-1');
  // Both refusals have to come before anything is saved: grok-2 is of the right provider but not
  // signed in, and login is signed in but of the wrong provider. The account stays grok-1.
  assert.throws(() => home.agent.applyAccountSetting('grok-2'), /Grok, which needs you to sign in again/);
  assert.throws(
    () => home.agent.applyAccountSetting('login'),
    /login does not serve your steerwright's model/,
  );
  assert.equal(home.settings.getSteerwrightAccount(), 'grok-1');
  // With the model left to the app, the account refused above becomes a valid choice.
  await home.agent.applyModelSetting(null);
  home.agent.applyAccountSetting('login');
  await home.agent.converse('hello');
  await settled();
  assert.equal(home.agent.boundAccount(), 'login', 'the app picks a model that the account serves');
});

test('a model picked in Settings, and an account that is gone, end the way back', async (t) => {
  for (const end of ['pick', 'remove'] as const) {
    const home = new TestSteerwright(t);
    // Written straight into the settings to spare the test a whole move. The seat stands on Grok,
    // and the account it once left can serve, so a review of the allowances is enough to bring up
    // the offer.
    const gone = { providerId: CLAUDE, accountId: 'login', class: 'refused', offered: false } as const;
    home.accounts.set('login', { providerId: CLAUDE });
    home.settings.setSteerwrightMovedFrom(gone);
    home.agent.onQuotaRefreshed();
    assert.deepEqual(home.cards, { [MOVE_BACK]: 'Claude can serve your steerwright again.' });
    if (end === 'pick') await home.agent.applyModelSetting(GROK_MODEL);
    else home.accounts.remove('login');
    assert.deepEqual([home.cards, home.settings.getSteerwrightMovedFrom()], [{}, null]);
  }
});

test('an account that is gone is replaced by another of its provider, else the captain is asked for one', async (t) => {
  const home = new TestSteerwright(t);
  await afterTurn(home, 'Aye.');
  home.accounts.set('grok-2', { label: 'Work' });
  home.accounts.remove('grok-1');
  // Losing the account is not acted on until a message needs it, so the captain isn't told of a
  // move that serves nothing.
  assert.deepEqual(home.notes, [], 'nobody waits for it yet');
  await home.agent.converse('still there?');
  await settled();
  assert.deepEqual(home.notes, [
    'Your steerwright moved to Work - its previous account is no longer available.',
  ]);
  const picked = 'picked Work: an account of the same provider that can serve';
  assert.deepEqual(home.decisions.at(-1)?.reasons, ['seat rebound', 'grok-1: unavailable', picked]);
  await home.sessions.newest.answer('Aye.');

  // Now no account is left that could serve. The message stays in the lane, and the card offers
  // Settings as its only action.
  home.accounts.set('grok-2', { enabled: false });
  await home.agent.converse('anybody?');
  await settled();
  const words =
    "Your steerwright's account was disconnected and no other account can serve it. " +
    'Connect an account to continue.';
  assert.deepEqual([home.cards, home.lane().length], [{ [SPENT]: words }, 1]);
  const [card] = home.stack.cards.snapshot();
  assert.deepEqual(
    [card?.title, card?.actions.map(({ id }) => id)],
    ['Your steerwright needs an account', ['open-settings']],
  );
  // There was nothing at all to stand on, so connecting an account counts as choosing it: the old
  // binding is cleared and the message is served without a press.
  home.accounts.set('login', { providerId: CLAUDE });
  await settled();
  assert.deepEqual(
    home.served(home.claude)[0]?.slice(0, 1),
    ['[user]\nanybody?'],
    'connecting is the word for it',
  );
});

test('an account that is gone leaves another provider to the captain', async (t) => {
  const home = new TestSteerwright(t);
  await afterTurn(home, 'Aye.');
  // Connected before the other one goes, so the seat is at no time without any account to turn to.
  // Changing the provider is then the captain's decision, unlike in the test above.
  home.accounts.set('login', { providerId: CLAUDE });
  home.accounts.remove('grok-1');
  await home.agent.converse('anybody?');
  await settled();
  assert.deepEqual(home.cards, {
    [MOVE]: "Your steerwright's account was disconnected. Claude can answer for your steerwright instead.",
  });
  await home.press(MOVE, 'move-flagship');
  assert.equal(home.served(home.claude).length, 1);
  // A move normally remembers the account it left, but this one no longer exists, so there is
  // nothing to offer later.
  assert.equal(home.settings.getSteerwrightMovedFrom(), null, 'there is no way back to it');
});

test("an access that Claude's settings give is never asked for as a sign-in", async (t) => {
  const home = new TestSteerwright(t);
  home.accounts.remove('grok-1');
  home.accounts.set('login', { providerId: CLAUDE, access: 'claude-settings' });
  home.settings.setSteerwrightModel({ provider: CLAUDE, id: 'opus' });
  await home.agent.converse('hello');
  await settled();
  // Falls under the same card as a refused sign-in, but with a title and words that don't send the
  // captain to sign in, since the access comes from settings.
  await home.claude.newest.answer({ ...REFUSED_KEY, cutOff: { class: 'signed_out' } });
  const [card, ...others] = home.stack.cards.snapshot();
  assert.deepEqual([card?.id, card?.title, others], [SIGN_IN, "Claude refused this computer's access", []]);
  assert.match(home.cards[SIGN_IN] ?? '', /could not reach Claude, which refused the access/);
});

test('a login that is off is no sign-in to ask for, and a client that was missing is looked for on request', async (t) => {
  const home = new TestSteerwright(t, {
    readSignIn: async (accountId) => home.accounts.set(accountId, { client: undefined }),
  });
  home.accounts.remove('grok-1');
  home.accounts.set('login', { providerId: CLAUDE, client: 'client_missing', enabled: false });
  home.settings.setSteerwrightModel({ provider: CLAUDE, id: 'opus' });
  await home.agent.converse('hello');
  await settled();
  // The missing client isn't mentioned while the login is off, as installing it would not help
  // yet. Turning the login on swaps the card at once.
  assert.deepEqual(Object.keys(home.cards), [SPENT]);
  home.accounts.set('login', { enabled: true });
  assert.deepEqual(home.cards, { 'card-zw-client': 'Claude Code is not installed on this computer.' });
  // The action speaks of the allowance, but what gets read depends on the pause: only a spent
  // allowance has its allowance read, and here it is the sign-in and the client.
  await home.press('card-zw-client', 'recheck-allowance');
  assert.equal(home.served(home.claude).length, 1);
});

test('an allowance is read again on request', async (t) => {
  const read: string[] = [];
  const home = new TestSteerwright(t, {
    readAllowance: async (accountId) => {
      read.push(accountId);
      // The first reading changes nothing and the second mends the account, so one test covers a
      // recheck in vain, after which the card returns, and one that starts the waiting turn.
      if (read.length > 1) home.accounts.mend(accountId);
    },
  });
  await afterTurn(home, spentUntil(home.tasks.now + HOUR_MS));
  await home.press(SPENT, 'recheck-allowance');
  assert.deepEqual([Object.keys(home.cards), home.served().length], [[SPENT], 1], 'it is still spent');
  await home.press(SPENT, 'recheck-allowance');
  assert.deepEqual([read, home.served().length], [['grok-1', 'grok-1'], 2]);
});
