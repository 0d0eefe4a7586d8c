/*
 * Presses, replies and window requests go through a started test core, and the tests check what
 * they leave behind: the answer, the stored card, the steerwright's lane, the events and the
 * pushed card lists. A test starts with home, which raises one card and returns helpers bound to
 * that core, so no state passes from one test to the next. Takers such as readers, owners of
 * effects and servers of app cards are registered on cardActions before the press that needs them.
 * A refused choice mostly comes back as a refusal in the answer, while replies and malformed calls
 * reject.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import { testCore } from '../../../test/standins/testCore.ts';
import type { CardAction } from '../../shared/cards/actions.ts';
import { said } from '../../shared/i18n/said.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { feedLineFrom } from '../../shared/words/feed.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { renderWake } from '../wakes/renderWake.ts';
import type { CardReplyTurn, ReplyReader } from './cardReplies.ts';
import type { HostCard } from './hostCard.ts';

const CARD = 'card-zw-clock';
/**
 * Kept in base64 because that is the form in which a press carries its pictures, and #keep
 * measures their size from it.
 */
const PNG = Buffer.from(
  '89504e470d0a1a0a0000000d4948445200000001000000010806000000' + '1f15c4890000000049454e44ae426082',
  'hex',
).toString('base64');

/** A started core with a card of the steerwright's, asked as a window asks it. */
async function home(
  t: TestContext,
  actions: CardAction[] = [{ id: 'mock', label: 'Mock the clock', default: true }],
) {
  const core = await testCore(t);
  const { cards, cardActions, inbox } = core.services;
  // Both arrays fill while the test runs, so an assertion sees what has arrived by that moment.
  const events: ZwEvent[] = [];
  const pushes: string[][] = [];
  core.events.subscribe((...push) => {
    if (push[0] === 'amx:event') events.push(push[1]);
    // Pushed cards are cut down to their ids, so a comparison says which cards were listed and
    // nothing about their content.
    if (push[0] === 'amx:cards') pushes.push(push[1].map(({ id }) => id));
  });
  // The label and the value differ in case, so a wake that says "Dark" (dark) shows that the words
  // came from the markup and the value from the answer.
  const body = '<label><input type="radio" name="theme" value="dark"> Dark</label>';
  const raise = (id = CARD, author: 'steerwright' | 'host' = 'steerwright') =>
    cards.put({ id, author, priority: 30, title: 'How to mock', meta: '', body, actions });
  raise();
  // The push for the first card is sent now and then dropped, so that pushes holds just what the
  // test itself causes.
  cards.flushBroadcast();
  pushes.length = 0;
  // The arguments are unknown so that a test can also send a malformed click, such as a card id
  // without an action.
  const act = (...click: unknown[]) => core.dispatch('amx:cards:act', click);
  const lane = () => inbox.allFor(STEERWRIGHT_RECIPIENT);
  return { core, cards, cardActions, events, pushes, raise, act, lane };
}

/** Takes replies in, each with its line in the card's thread. */
function readReplies() {
  const read: (CardReplyTurn & { readonly line: number })[] = [];
  // The turn is recorded in alongside and not when the reader is called, because the line in the
  // thread is handed over there. A reply that is refused earlier therefore leaves read untouched.
  const reader: ReplyReader = (reply) => ({ alongside: (line) => void read.push({ ...reply, line }) });
  return { read, reader };
}

test("the captain's choice reaches the steerwright with all that they sent along, and is taken once", async (t) => {
  const { act, lane, pushes, cards, events } = await home(t);
  const answers = [
    { name: 'theme', values: ['dark'], changed: true },
    { name: 'anything_else', values: [], changed: true, written: 'Light too' },
  ];
  const notes = [{ start: 0, key: 'k', kind: 'paragraph', excerpt: 'Dark', comment: 'Darker' }];
  // The Windows line ends show further down whether the file is kept exactly as it was sent.
  const files = [{ name: 'log.txt', text: 'one\r\ntwo\r\n' }];
  const carried = { answers, notes, files, images: [{ mimeType: 'image/png', data: PNG }], other: 'ignored' };
  const submission = { id: 'press-1' };
  // Both presses start before either is awaited. The picture makes act wait for keepImages, so
  // both may find the card open. It looks the card up again after that wait: the first to get
  // there takes the choice, and the other goes to #pressedAgain, which answers a repeat of the
  // same choice with an empty object.
  const presses = [
    act(CARD, 'mock', 'chrome', carried, submission),
    act(CARD, 'mock', 'chrome', carried, submission),
  ];
  assert.deepEqual(await Promise.all(presses), [{}, {}]);
  assert.deepEqual(pushes.at(-1), [], 'the push goes out before the answer');
  // Two presses must leave one row, so anything in others means that the choice was taken twice.
  const [row, ...others] = lane();
  assert.deepEqual([row?.origin, others], ['captain', []]);
  // Events without a feed line give undefined, which becomes an empty list and drops out.
  const told = events.flatMap((event) => feedLineFrom(event)?.text ?? []);
  assert.deepEqual(told, ['You chose "Mock the clock"']);
  const words = renderWake(row ?? assert.fail());
  assert.ok(words.startsWith(`[user]\nMock the clock\nChoice on card "How to mock" (${CARD}).\n`));
  for (const sent of [
    '- theme: "Dark" (dark), changed',
    '"Light too"',
    '- on "Dark": Darker',
    'Pictures sent',
  ]) {
    assert.ok(words.includes(sent), sent);
  }
  // The wake names the path of the stored file instead of holding all its text, so the path is cut
  // out and the file read from disk.
  const file = /\[full text: (.+)\]/.exec(words)?.[1] ?? '';
  assert.equal(readFileSync(file, 'utf8'), 'one\r\ntwo\r\n');
  assert.deepEqual(cards.cardRead(CARD)?.ended?.choice, { id: 'mock', label: 'Mock the clock' });
  assert.deepEqual(cards.cardRead(CARD)?.ended?.answers[0], '- theme: "Dark" (dark), changed');
});

test("a script's choice is never the captain's, and its value is handed on whole", async (t) => {
  const { act, lane, cards } = await home(t);
  // The limit counts bytes, not characters: 1,400 characters of three bytes in UTF-8 make 4,200
  // bytes, which is over 4,096. The value is read before the card is touched, so the card is still
  // there afterwards.
  await assert.rejects(act(CARD, 'mock', 'frame', '時'.repeat(1_400)), /4,096 bytes/);
  assert.ok(cards.has(CARD));
  await act(CARD, 'mock', 'frame', { speed: [1, null] });
  const [row] = lane();
  // A press from the frame counts as by a script, and #authorHears gives such a wake the origin
  // agent. The steerwright can thus tell it from the captain's word.
  assert.equal(row?.origin, 'agent');
  assert.match(
    renderWake(row),
    /^\[zw-op\] a script chose .+\nCard action value \(JSON\): {"speed":\[1,null\]}$/,
  );
  assert.equal(cards.past(CARD)?.ending.by, 'frame');
});

test('a choice that cannot be made leaves the card as it was and says why', async (t) => {
  const open = { kind: 'open', target: 'settings' } as const;
  const { act, lane, cards, raise, core } = await home(t, [
    { id: 'merge', label: 'Merge', default: true, effect: { kind: 'merge', after: 'close' } },
    { id: 'settings', label: 'Settings', effect: open },
    { id: 'write', label: 'Send', effect: { kind: 'request_write', ask: 'a' } },
  ]);
  // Five of these carry 50,000 written characters in one press.
  const long = { name: 'q', values: [], changed: true, written: 'a'.repeat(10_000) };
  const refusals: readonly (readonly [action: string, value: unknown, words: RegExp])[] = [
    ['merge', undefined, /changed or still waits/],
    ['write', undefined, /sent or taken back before/],
    ['gone', undefined, /no longer offers/],
    ['settings', { answers: 'all of them' }, /could not be read/],
    ['settings', { answers: Array(5).fill(long) }, /too long/],
  ];
  for (const [action, value, words] of refusals) {
    // A missing refusal becomes an empty string, which matches none of the patterns, so a choice
    // that was taken by mistake fails here.
    const { refusal = '' } = await act(CARD, action, 'chrome', value);
    assert.match(refusal, words, action);
  }
  // This one rejects instead of returning a refusal, because act throws a plain Error when a
  // script presses an action with an effect.
  await assert.rejects(act(CARD, 'settings', 'frame'), /only from the card controls/);
  await assert.rejects(act(CARD), /Rejected/);
  // After all these failures the card is open, has no ending and has woken nobody.
  assert.deepEqual([cards.has(CARD), cards.cardRead(CARD)?.ended, lane()], [true, undefined, []]);
  // An open effect other than the browser needs no owner: #outcomeOf hands it back for the window
  // to carry out, and the card is closed by the choice.
  assert.deepEqual(await act(CARD, 'settings', 'chrome'), { effect: open });
  assert.deepEqual(await act(CARD, 'settings', 'chrome'), {}, 'a second press of the same choice');
  // The first id has ended with another choice and the second has no past at all. #pressedAgain
  // refuses both in the same words, since neither ended with this action.
  for (const card of [CARD, 'card-never']) {
    assert.match((await act(card, 'write', 'chrome')).refusal ?? '', /already closed/, card);
  }

  // The same actions on a card of the app's meet the same refusal, since the effect is looked at
  // before the author.
  raise('card-add', 'host');
  assert.match((await act('card-add', 'write', 'chrome')).refusal ?? '', /sent or taken back before/);
  assert.equal(core.services.cards.has('card-add'), true);
});

test("the app's own cards are answered by whoever takes their choices", async (t) => {
  const { act, cards, cardActions, lane } = await home(t);
  const { hostCards } = cards;
  const taken: string[] = [];
  const plugin = (name: string): HostCard => ({
    id: `card-shore-${name}`,
    title: said('cardSignInTo', { provider: name }),
    meta: 'the app',
    body: '',
    actions: [{ id: 'allow', label: 'Allow', press: () => ({ afterwards: () => void taken.push(name) }) }],
  });
  // Raising a card whose buttons have no taker fails at once, so it can't be shown with buttons
  // that do nothing.
  assert.throws(
    () => hostCards.raiseHostCard(plugin('tides')),
    /Nobody serves the buttons of card-shore-tides/,
  );
  // The trailing dash makes this a prefix. A press on card-shore-tides is declared anew from its
  // id: the prefix is cut off, and plugin('tides') supplies the action to run.
  cardActions.serves('card-shore-', ({ id }) => plugin(id.replace('card-shore-', '')));
  hostCards.raiseHostCard(plugin('tides'));
  hostCards.addAuthDecisionCard('card-auth-a', 'Codex', '', { restoreAccountId: 'a' });
  hostCards.addSteerwrightPauseCard({ pause: 'no_headroom', body: '', providerName: 'Codex' });
  await act('card-shore-tides', 'allow', 'chrome');
  // No wait is needed here: runAfter calls afterwards synchronously, so the name is in the list
  // before act has answered.
  assert.deepEqual(taken, ['tides']);
  // The account given when the card was raised comes back as the item to open. The pause card
  // below has no account, so its effect has no item.
  assert.deepEqual(await act('card-auth-a', 'sign-in', 'chrome'), {
    effect: { kind: 'open', target: 'subscriptions', item: 'a' },
  });
  assert.deepEqual(await act('card-zw-no-headroom', 'open-settings', 'chrome'), {
    effect: { kind: 'open', target: 'subscriptions' },
  });
  // All three cards of the app's are gone and the steerwright's lane is empty, because choices on
  // them go to their owner and not to an author.
  assert.deepEqual([cards.snapshot().map(({ id }) => id), lane()], [[CARD], []]);
});

test('a choice that has to be confirmed first counts once it was, and else leaves no trace', async (t) => {
  const { act, cards, cardActions, events } = await home(t);
  const { hostCards } = cards;
  // Holds the questions still open, so that a test can act on the card before it settles the
  // answer.
  const confirmations: PromiseWithResolvers<boolean>[] = [];
  const given: string[] = [];
  const card = (title = 'Give the key?'): HostCard => ({
    id: 'card-shore-key',
    title,
    meta: 'the app',
    body: '',
    actions: [
      {
        id: 'allow',
        label: 'Allow',
        // An outcome with first makes act wait: nothing is kept until first resolves, and stays
        // then ends the press without a trace.
        press: () => ({
          first: async () => {
            const asked = Promise.withResolvers<boolean>();
            confirmations.push(asked);
            const isConfirmed = await asked.promise;
            return isConfirmed ? { afterwards: () => void given.push(title) } : { stays: true };
          },
        }),
      },
      { id: 'deny', label: 'Deny', press: () => ({}) },
    ],
  });
  // Without a trailing dash the id must match exactly. The declaration always has the default
  // title, whatever title the raised card shows.
  cardActions.serves('card-shore-key', () => card());
  hostCards.raiseHostCard(card());
  const shown = cards.shown('card-shore-key');
  const allow = () => act('card-shore-key', 'allow', 'chrome');
  const told = () => events.flatMap((event) => feedLineFrom(event)?.text ?? []);
  /** Presses, does something while the person is asked, and has them answer. */
  const press = async (isConfirmed: boolean, meanwhile: () => unknown = () => {}) => {
    // The second press finds the first one's promise in #asking, under the offer id and action id,
    // and shares it. Its own first is never called, so one question is asked.
    const pressed = Promise.all([allow(), allow()]);
    await meanwhile();
    assert.equal(confirmations.length, 1, 'two presses ask once');
    // Taking the question off the list as well lets the count start from zero at the next press.
    confirmations.pop()?.resolve(isConfirmed);
    return (await pressed)[0];
  };

  assert.deepEqual(await press(false), { stays: true });
  assert.deepEqual([cards.shown('card-shore-key'), given, told()], [shown, [], []]);

  // The card is raised again with another title while the question is open. The yes was given to
  // the earlier offer, so #takeAfter finds a different offer id and refuses.
  const revised = await press(true, () => hostCards.raiseHostCard(card('Give both keys?')));
  assert.match(revised?.refusal ?? '', /has changed since you looked/);
  // Here the card is closed by the other choice during the wait. The late yes is refused, and the
  // feed tells of the denial alone.
  const denied = await press(true, () => act('card-shore-key', 'deny', 'chrome'));
  assert.match(denied?.refusal ?? '', /already closed/);
  assert.deepEqual([given, told()], [[], ['You chose "Deny"']]);

  hostCards.raiseHostCard(card());
  assert.deepEqual(await press(true, () => assert.ok(cards.has('card-shore-key'))), {});
  assert.deepEqual(
    [cards.has('card-shore-key'), given, told().at(-1)],
    [false, ['Give the key?'], 'You chose "Allow"'],
  );
});

test('a click that only opens something leaves its card unanswered', async (t) => {
  const browser = { kind: 'open', target: 'browser' } as const;
  const { act, cards, cardActions, events } = await home(t, [{ id: 'look', label: 'Look', effect: browser }]);
  // An outcome with stays makes #take return before it resolves the card or broadcasts, which is
  // why no event is expected below.
  cardActions.carriesOut('browser', () => ({ stays: true, effect: browser }));
  assert.deepEqual(await act(CARD, 'look', 'chrome'), { stays: true, effect: browser });
  assert.deepEqual([cards.has(CARD), cards.cardRead(CARD)?.ended, events], [true, undefined, []]);
});

test('a reply stands in the thread and reaches the steerwright, and never chooses', async (t) => {
  const { core, cards, cardActions, pushes } = await home(t);
  const reply = (id: string, words: unknown) => core.dispatch('amx:cards:reply', [id, words]);
  const crews = { id: 'card-t1-1', taskId: 't1', author: 'crewmate', priority: 30, meta: '' } as const;
  cards.put({ ...crews, title: 'Which?', body: '', actions: [] });
  // Closes the crewmate's card, after which an ordinary reply under it has no reader.
  cards.closeOut({ actor: 'crewmate', taskId: 't1' });
  await assert.rejects(reply(crews.id, 'Why?'), /crewmate reads nothing more/);
  assert.deepEqual(cards.thread(crews.id).messages, [], 'nothing is kept of a reply that nobody reads');
  // This reader fails in the step that runs alongside the write, so the message and the awaiting
  // mark must both be undone with it.
  cardActions.steerwrightReads(() => ({
    alongside: () => {
      throw new Error('The disk is full');
    },
  }));
  await assert.rejects(reply(CARD, 'Why?'), /disk is full/);
  assert.deepEqual([cards.thread(CARD).messages, cards.shown(CARD)?.awaiting], [[], undefined]);
  // Pushes still due from the steps above are sent and dropped, so that the single push counted
  // below belongs to the next reply.
  cards.flushBroadcast();
  pushes.length = 0;
  const { read, reader } = readReplies();
  cardActions.steerwrightReads(reader);
  const { messages } = await reply(CARD, { text: ' see ', files: [{ name: 'log.txt', text: 'one\r\n' }] });
  assert.equal(cards.shown(CARD)?.awaiting, 'answer');
  assert.equal(pushes.length, 1);
  const [turn] = read;
  // The reader gets the trimmed words apart from the full text with its attached file, and the
  // line number is the id of the stored message.
  assert.deepEqual([turn?.captainText, turn?.text, turn?.line], ['see', messages[0]?.text, messages[0]?.id]);
  assert.match(messages[0]?.text ?? '', /^see\n\n\[attached file: log\.txt\]/);
  const settings = [{ name: 'speed', values: ['5'], changed: true }];
  // The thread keeps the settings beside the words, while the reader gets them written out under
  // the words.
  await reply(CARD, { text: 'calm', settings });
  const set = cards.thread(CARD).messages.at(-1);
  assert.deepEqual([set?.text, set?.settings], ['calm', settings]);
  assert.equal(read.pop()?.text, `calm\n\nSet in the card's preview:\n- speed: "5", changed`);
  // The same closed card refused "Why?" above. Words that start with this command go to the
  // steerwright's reader instead, and leave the card waiting for no answer.
  await reply(crews.id, '/feedback It froze');
  assert.equal(read.pop()?.text, '/feedback It froze', "words on the app are never the crewmate's");
  const under = cards.thread(crews.id).messages.map(({ text }) => text);
  assert.deepEqual([under, cards.shown(crews.id)?.awaiting], [['/feedback It froze'], undefined]);
  const silent = cards.addRecordedSteerwrightNote({ title: 'Hello', body: '' }, undefined, {
    replies: false,
  });
  await assert.rejects(reply(silent, 'Hi'), /takes no reply/);
  await assert.rejects(reply('card-gone', 'Hi'), /already closed/);
  await assert.rejects(reply(CARD, '  '), /nothing to send/);
  // The two later turns were popped, so the one left is the first reply, and the three refused
  // ones added nothing.
  assert.equal(read.length, 1);
});

test("a note's press takes its words along, and a press on a note that is gone is refused", async (t) => {
  const { core, cards, cardActions, pushes } = await home(t);
  const { read, reader } = readReplies();
  cardActions.steerwrightReads(reader);
  const id = cards.addRecordedSteerwrightNote({ title: 'Hello', body: '<p>Hello</p>' });
  const answers = [{ name: 'anything_else', values: [], changed: true, written: 'Thanks' }];
  const press = () => core.dispatch('amx:cards:note-done', [id, true, { answers }]);
  await press();
  // The written field becomes the text of the turn, and the last push no longer lists the note.
  assert.deepEqual([read[0]?.text, pushes.at(-1)], ['Thanks', [CARD]]);
  assert.equal(cards.thread(id).messages[0]?.text, 'Thanks');
  // A repeated choice on a card is answered with an empty object, but a repeated press on a note
  // is refused, and its words aren't delivered twice.
  await assert.rejects(press(), /already closed/);
  assert.equal(read.length, 1);
});

test('an open card is brought forward, and a closed one is shown as it stood', async (t) => {
  const { core, cards, events, act } = await home(t);
  await core.dispatch('amx:cards:minimize', [CARD, true]);
  assert.equal(cards.shown(CARD)?.minimized, true);
  // Showing an open card also undoes its minimizing.
  assert.equal((await core.dispatch('amx:cards:show', [CARD])).id, CARD);
  assert.equal(cards.shown(CARD)?.minimized, undefined);
  await assert.rejects(core.dispatch('amx:cards:show-past', [CARD]), /No closed card/);
  // The test declared no such action. It is found because act looks among the actions of the card
  // as shown, not of the card as put.
  await act(CARD, 'decline', 'chrome');
  const past = await core.dispatch('amx:cards:show-past', [CARD]);
  assert.equal(past.ending.actionId, 'decline');
  // The card is closed by now, so the plain show falls back to its past, which gives the third
  // event below. The refused requests add none.
  await core.dispatch('amx:cards:show', [CARD]);
  await assert.rejects(core.dispatch('amx:cards:show', ['card-x']), /No card card-x\. Read its id/);
  assert.deepEqual(
    events.filter(({ type }) => type.endsWith('card_shown')).map(({ type }) => type),
    ['open_card_shown', 'past_card_shown', 'past_card_shown'],
  );
});

test("accepting a crewmate's answer closes its task, and a click that nobody carries on changes nothing", async (t) => {
  const { core, cards, cardActions, act } = await home(t);
  const { tasks } = core.services;
  tasks.create({ id: 't1', title: 'Look', prompt: '', repoId: null, shape: { deliverable: 'answer' } });
  const id = 'card-t1-1';
  const card = {
    id,
    taskId: 't1',
    author: 'crewmate',
    priority: 30,
    title: 'So',
    meta: '',
    body: '',
  } as const;
  const send = { id: 'send', label: 'Send', effect: { kind: 'request_write', ask: 'a' } } as const;
  // One action has an effect and the other has none, so send goes to the owner of its effect and
  // fine to the crewmate who wrote the card.
  cards.put({ ...card, answering: true, actions: [{ id: 'fine', label: 'Fine', default: true }, send] });
  assert.match((await act(id, 'send', 'chrome')).refusal ?? '', /sent or taken back before/);
  assert.equal(tasks.get('t1')?.status, 'open');
  const steered: string[] = [];
  // Without a taker for steer, a choice meant for the crewmate is refused by owned. The other
  // members do nothing here.
  cardActions.crewReads({
    steer: ({ action }) => ({ alongside: () => void steered.push(action.id) }),
    reply: () => ({}),
    closed: () => {},
    chosen: () => {},
  });
  await act(id, 'fine', 'chrome');
  // The choice both reached the crewmate and closed the task as answered, whereas the refused
  // press before it left the task open.
  assert.deepEqual([steered, tasks.get('t1')?.closedReason], [['fine'], 'answered']);
});
