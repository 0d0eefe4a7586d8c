import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type HomeAnswers, standInHome } from '../../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../../test/standins/taskRow.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import { DEFAULT_LAYOUT } from '../../../../shared/records/layout.ts';
import { createShellStore } from '../shellStore.ts';
import { messageAim } from './messageAim.ts';
import { PANEL_OPEN_CARDS_MAX } from './panelCardSlice.ts';
import { dismissalSuccessor, shownEntry, unreadAround, visibleStack } from './stack.ts';

/** A card by its id; the ids in the tests stand in the home's order. */
function card(id: string, fields: Partial<Card> = {}): Card {
  const rest = {
    author: 'steerwright',
    priority: 30,
    meta: 'steerwright',
    body: '<p></p>',
    createdAt: 1,
  } as const;
  // `fields` comes last, so a sign can override any default, the status and lifecycle included.
  return { id, title: id, actions: [], status: 'ready', lifecycleId: `${id}-1`, ...rest, ...fields };
}

const SIGNS: Readonly<Record<string, Partial<Card>>> = {
  '!': { seen: false },
  /** Continues what the captain reads. */
  '^': { holdsPlace: true },
  '-': { minimized: true },
  /** Waits for its author, who has been replied to; or for its author alone; or to be closed out. */
  '~': { awaiting: 'answer', sentBackAt: 5 },
  '?': { awaiting: 'answer' },
  '.': { awaiting: 'close-out' },
  /** Has an update that nobody has looked at. */
  '+': { currentUpdateId: 'u', currentUpdateSeen: false },
  /** Is about a task of another project than "near". */
  '@': { taskId: 'far-task' },
  '%': { taskId: 'near-task' },
};

/** "a b! c^" as cards, each sign after an id with what it means above. */
function cards(ids: string): readonly Card[] {
  // Splitting an empty string gives one empty word; dropping it makes '' a snapshot without cards.
  const words = ids.split(' ').filter((word) => word !== '');
  // Destructuring takes a word apart by character, so an id here is one letter and all after it
  // are signs: "c^~" is card c with two signs. Cards count as seen unless "!" says otherwise.
  return words.map(([id = '', ...signs]) =>
    card(id, Object.assign({ seen: true }, ...signs.map((sign) => SIGNS[sign]))),
  );
}

function stackOf(answers: HomeAnswers = {}) {
  const home = standInHome(answers);
  // Storage that is empty and forgets what it is given, so no test finds what another one stored.
  const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };
  const store = createShellStore({ api: home.api, keySystem: 'ctrl', storage });
  const shell = () => store.getState();
  /** The stack as the person meets it: the shown entry in brackets, a "!" after what is marked, "*" for news. */
  const seen = () => {
    const shown = shownEntry(shell());
    // The brackets go by identity: `shownEntry` has to answer the very object that stands in the
    // visible stack, not an equal copy.
    const words = visibleStack(shell()).map((entry) => {
      const id = `${entry.id}${shell().unreadCardIds.includes(entry.id) ? '!' : ''}`;
      return entry === shown ? `[${id}]` : id;
    });
    // Taking the notice uses it up, so reading the stack has an effect: a second reading without
    // new arrivals has no "*".
    return `${words.join(' ')}${shell().takeCharacterNotice() ? ' *' : ''}`;
  };
  return { home, store, shell, seen };
}

/**
 * The intersection with {} keeps the three commands as suggestions in an editor while any string
 * is still accepted.
 */
type Step = 'next' | 'previous' | 'new' | (string & {});

/** Runs each step, a command or a snapshot of the home's cards, and compares what the person then sees. */
function walk(steps: readonly (readonly [Step, string])[], stack = stackOf()) {
  const { shell, seen } = stack;
  for (const [place, [step, expected]] of steps.entries()) {
    // Whatever is not a command is read as a snapshot. Its step number goes into each body, so two
    // equal strings in a row still reach the store as changed cards.
    if (step === 'next') shell().nextCard();
    else if (step === 'previous') shell().prevCard();
    else if (step === 'new') shell().showNewCard();
    else shell().applyCards(cards(step).map((each) => ({ ...each, body: `<p>${place}</p>` })));
    assert.equal(seen(), expected, `${place}: ${step}`);
  }
  return stack;
}

test('the shown card stays through what arrives, and gives way to what is new, then to its neighbours', () => {
  // The first snapshot brings no "*", even with marked cards. Both ends wrap: from z, previous
  // goes to b, and next leads back to z. When a goes while d and e are marked, d comes up although
  // b stands nearer.
  walk([
    ['a b! c!', '[a] b! c!'],
    ['next', 'a [b] c!'],
    ['a c', 'a [c]'],
    ['a c', 'a [c]'],
    ['a', '[a]'],
    ['a b', '[a] b! *'],
    ['a b', '[a] b!'],
    ['z a b', 'z! [a] b! *'],
    ['previous', '[z] a b!'],
    ['previous', 'z a [b]'],
    ['next', '[z] a b'],
    ['next', 'z [a] b'],
    ['z a b d e', 'z [a] b d! e! *'],
    ['z b d e', 'z b [d] e!'],
    ['e d z b', 'e! [d] z b'],
    ['z b', '[z] b'],
    ['', ''],
    ['q r', '[q] r! *'],
  ]);
  // With nothing marked, the entry after the lost one follows: b and c go together, so d comes up.
  // Once the last one goes, the one before it does.
  walk([
    ['a b c d', '[a] b c d'],
    ['next', 'a [b] c d'],
    ['a d', 'a [d]'],
    ['a', '[a]'],
  ]);
});

test('a card that waits for its author or was put aside is off the stack, and comes back as news', () => {
  // "?" and "." take a card off the stack, while "~" leaves b shown because it has been replied
  // to. When b is then put aside, a comes up ahead of c, as a is still marked from its return.
  walk([
    ['a b c', '[a] b c'],
    ['a? b c', '[b] c'],
    ['c a? b', 'c [b]'],
    ['a b c', 'a! [b] c *'],
    ['a b~ c', 'a! [b] c'],
    ['a b- c', '[a] c'],
    ['a b c', '[a] b! c *'],
    ['a b. c', '[a] c'],
  ]);
  walk([
    ['a~', '[a]'],
    ['a', '[a]'],
  ]);
});

test('a card that continues what is read comes forward once in its stay', () => {
  // In the first snapshot b does not come forward, and c does not while it waits to be closed out.
  // Once c has had its turn, putting it aside and bringing it back only marks it. Only after a
  // snapshot without c does it count as a new stay and come forward again.
  walk([
    ['a b^', '[a] b'],
    ['a b c.^', '[a] b'],
    ['a b c^', 'a b [c]'],
    ['next', '[a] b c'],
    ['a b c^~', '[a] b c'],
    ['a b c^-', '[a] b'],
    ['a b c^', '[a] b c! *'],
    ['a b', '[a] b'],
    ['a b c^', 'a b [c]'],
    ['a b d^ e', 'a b [d] e! *'],
  ]);
});

test('the next new card is one that is marked, or has an update that nobody looked at', () => {
  // Showing a marked card clears its mark, so the third "new" finds nothing further and stays on
  // d.
  walk([
    ['a b c! d!', '[a] b c! d!'],
    ['next', 'a [b] c! d!'],
    ['new', 'a b [c] d!'],
    ['new', 'a b c [d]'],
    ['new', 'a b c [d]'],
  ]);
  const steps: readonly (readonly [Step, string])[] = [
    ['new', 'a [b] c d'],
    ['new', 'a b [c] d'],
    ['new', 'a b c [d]'],
    ['new', '[a] b c d'],
    ['new', 'a [b] c d'],
  ];
  // An update is not marked as seen by showing its card here, so "new" keeps finding all four and
  // wraps from d to a.
  walk([['a+ b+ c+ d+', '[a] b c d'], ...steps]);
});

test('a card is seen at once where it was looked at, and the home hears of it once', () => {
  const { shell, home } = walk(
    [['a+ b+', '[a] b']],
    stackOf({ 'amx:cards:seen-update': () => ({ ok: true }) }),
  );
  const [drawn = card('a')] = shell().cards;
  // An id other than the card's current update is refused, so a view drawn from old data cannot
  // mark a newer update as seen.
  assert.equal(shell().seeUpdate({ ...drawn, currentUpdateId: 'older' }), undefined);
  assert.deepEqual(shell().seeUpdate(drawn), { kind: 'seen', card: 'a', lifecycle: 'a-1', update: 'u' });
  assert.equal(shell().seeUpdate(drawn), undefined);
  assert.deepEqual(home.asked, [['amx:cards:seen-update', 'a', 'a-1', 'u']]);

  // This push still calls a's update unseen. The window's own knowledge wins for a, while b keeps
  // what the home says.
  shell().applyCards(cards('a+ b+'));
  assert.deepEqual(
    shell().cards.map(({ currentUpdateSeen }) => currentUpdateSeen),
    [true, false],
    'a push from before the home heard of it',
  );
  // Once the home no longer reports the update as unseen, the window drops the intent it held for
  // it.
  shell().applyCards(cards('a b+'));
  assert.deepEqual(shell().seenIntents, []);
});

test('a snapshot that says the same changes nothing that is drawn', () => {
  const { shell, store } = stackOf();
  shell().applyCards(cards('a b!'));
  const before = shell();
  let told = 0;
  store.subscribe(() => {
    told += 1;
  });
  // The clone has equal contents but new objects, so only a comparison by value can keep
  // subscribers from being told.
  shell().applyCards(structuredClone(before.cards));
  shell().applyHold();
  shell().closeTaskRecord('none');
  assert.equal(told, 0);
  assert.equal(shell(), before);

  shell().applyCards([card('a', { seen: true }), card('b', { seen: false, title: 'New words' })]);
  // One changed card must not replace its neighbours: a keeps its object though b has new words.
  assert.equal(shell().cards[0], before.cards[0]);
  assert.equal(shell().cards[1]?.title, 'New words');
});

test('the successor is the entry that a close really brings up', () => {
  // Each case gives the ids, the index of the shown card, the unread ids and the expected
  // successor. Unread cards win over the plain neighbour and are taken in stack order, not in list
  // order: of "stale", c and b, it is b. An unread id that is not in the stack, or is the shown
  // card's own, is passed over.
  const cases: readonly (readonly [string, number, string[], string | undefined])[] = [
    ['a b c', 0, [], 'b'],
    ['a b c', 1, [], 'c'],
    ['a b c', 2, [], 'b'],
    ['a b c', 0, ['c'], 'c'],
    ['a b c', 0, ['stale', 'c', 'b'], 'b'],
    ['a b c', 0, ['a'], 'b'],
    ['a', 0, [], undefined],
  ];
  for (const [ids, shown, unread, successor] of cases) {
    assert.equal(dismissalSuccessor(cards(ids), shown, unread)?.id, successor, `${ids} at ${shown}`);
  }
});

test('what the project focus holds back is off the stack until it is asked for, and comes back as news', () => {
  const stack = stackOf();
  const { shell, seen, store } = stack;
  const project = { repos: [], archived: false, tags: [], tasks: { open: 0, active: 1, closed: 0 } };
  // The layout goes in first, because the hold is worked out from the focus that it carries.
  const focusOn = (focusedProjectId?: string) => {
    shell().applyLayout({ ...DEFAULT_LAYOUT, ...(focusedProjectId && { focusedProjectId }) });
    shell().applyHold();
  };
  // Applying the hold before any snapshot must not count as having cards; otherwise the first real
  // snapshot would arrive as news.
  shell().applyHold();
  assert.equal(shell().cardsSeeded, false);
  shell().applyBoardPush({
    ...{ seq: 1, at: 0, links: [] },
    projects: ['near', 'far'].map((id) => ({ ...project, id, key: id.toUpperCase(), name: id })),
    tasks: ['near', 'far'].map((projectId) => taskRow(`${projectId}-task`, { projectId })),
  });
  // Cards a and c belong to the far project and b to the near one. Card d has no task, so no focus
  // holds it back.
  walk([['a@ b% c@ d', '[a] b c d']], stack);
  focusOn('near');
  assert.equal(seen(), '[b] d');
  const { cards: before } = shell();
  let draws = 0;
  const end = store.subscribe(() => {
    draws += 1;
  });
  // The hold is unchanged, so nothing is drawn again and the card list keeps its identity.
  shell().applyHold();
  end();
  assert.deepEqual([draws, shell().cards === before], [0, true]);

  // Two cards arrive, but e is of the far project and held back, so only f is marked.
  walk([['a@ b% c@ d e@ f%', '[b] d f! *']], stack);
  // Asking for c by name lets it through, and the next snapshot leaves it on the stack. An id that
  // the home does not have answers false.
  assert.equal(shell().focusCard('c'), true);
  assert.equal(shell().focusCard('gone'), false);
  walk([['a@ b% c@ d e@ f%', 'b [c] d f!']], stack);
  focusOn('far');
  assert.equal(seen(), 'a! [c] d e! *');
  // The permission for c ended with the earlier focus, so coming back to "near" holds it again.
  focusOn('near');
  assert.equal(seen(), '[b] d f! *');
  // A focus on an unknown project holds nothing back. Around b, that leaves a marked before it,
  // and c, e and f after it.
  focusOn('a project that is gone');
  assert.equal(seen(), 'a! [b] c! d e! f! *');
  assert.deepEqual(unreadAround(shell()), { before: 1, after: 3 });
});

test('every card that was put aside is asked back, unless the home is out of reach', async () => {
  const { shell, home } = stackOf({
    'amx:cards:minimize': (cardId) => {
      // The refusal for a must not stop the rest: b is still asked back and the list is read once
      // at the end. Card c was never put aside, so it is not asked for.
      if (cardId === 'a') throw new Error('Card is closed');
      return { ok: true };
    },
    'amx:cards:list': () => [...cards('a- b c')],
  });
  shell().applyCards(cards('a- b- c'));
  const view = {
    role: 'view',
    name: 'Studio',
    address: '',
    joinedAt: 0,
    readOnly: null,
    heardAt: null,
  } as const;
  shell().applyThisMac({ ...view, contact: 'closed' });
  // With contact closed, not a single request goes out, not even the one for the list.
  await shell().bringBackEveryCard();
  assert.deepEqual(home.asked, []);
  shell().applyThisMac({ ...view, contact: 'in-reach' });
  await shell().bringBackEveryCard();
  assert.deepEqual(home.asked, [
    ['amx:cards:minimize', 'a', false],
    ['amx:cards:minimize', 'b', false],
    ['amx:cards:list'],
  ]);
  assert.equal(shell().cards[1]?.minimized, undefined);
});

test("a task's record, browser and crewmate are one card, whose tabs take each other's place", () => {
  const { shell, seen } = walk([['a', '[a]']]);
  shell().openRecord('t');
  shell().openRecord('u');
  assert.equal(seen(), '[task:u] task:t a');
  shell().openBrowserView('t', { cardId: 'a', session: 's', generation: 1 });
  // Without a request of its own, this call finds the browser already open and shows that entry,
  // so `from` survives. A plain new entry would have dropped it.
  shell().openBrowserView('t');
  assert.equal(seen(), 'task:u [task:t] a');
  assert.deepEqual(shownEntry(shell()), {
    held: 'browser',
    id: 'task:t',
    browserTaskId: 't',
    from: { cardId: 'a', session: 's', generation: 1 },
    width: 'full',
  });
  assert.deepEqual(messageAim(shell()), { taskId: 't' });
  shell().applyCards(cards('a b c'));
  assert.equal(seen(), 'task:u [task:t] a b! c! *');
  // The crewmate's view takes over the id task:t, so closing the shown entry takes the whole card
  // off. Of the two marked cards, b is the one that comes up.
  shell().openCrewmateView('t');
  shell().closeRecord();
  assert.equal(seen(), 'task:u a [b] c!');
  assert.deepEqual(messageAim(shell()), { visibleCardId: 'b' });
  shell().closeTaskRecord('u');
  assert.equal(seen(), 'a [b] c!');
  // A home's card is shown now, which is not the window's own entry, so closing does nothing.
  shell().closeRecord();
  assert.equal(seen(), 'a [b] c!');
});

test('a browser that closes takes the request along that waits for its answer', async () => {
  const waiting = () => [...cards('a~ b')];
  const { shell, home, seen } = stackOf({
    'amx:cards:minimize': () => ({ ok: true }),
    'amx:cards:list': () => [...cards('a- b')],
  });
  shell().applyCards(waiting());
  shell().openBrowserView('t', { cardId: 'a', session: 's', generation: 1 });
  shell().closeRecord();
  // The entry closes at once, but card a leaves only after the home has put it aside and the list
  // has been read again.
  assert.equal(seen(), '[a] b');
  // Lets the chained promises of the request and the reading settle before looking at the result.
  await new Promise(setImmediate);
  assert.deepEqual(home.asked, [['amx:cards:minimize', 'a', true], ['amx:cards:list']]);
  assert.equal(seen(), '[b]');
});

test('the conversation comes back when what it opened goes', () => {
  const visit = { rounds: [], more: false, fallback: false, atFoot: true };
  const { shell, seen } = walk([['a b', '[a] b']]);
  shell().openConversation();
  shell().setConversationView('cards');
  shell().keepConversationVisit(visit);
  shell().openCardFromConversation('b');
  assert.equal(seen(), 'conversation: a [b]');
  // Card b was opened from the conversation, so its going brings the conversation back ahead of
  // the newly marked c. The note of what was opened is cleared, and the chosen view stays.
  shell().applyCards(cards('a b- c'));
  assert.equal(seen(), '[conversation:] a c! *');
  const [conversation] = shell().records;
  assert.deepEqual(conversation?.held === 'conversation' && conversation.conversation, { view: 'cards' });

  // No live card has this id, so a past card opens with the conversation as the entry to return
  // to.
  shell().openCardFromConversation('gone');
  assert.equal(seen(), '[past:gone] conversation: a c!');
  assert.deepEqual(messageAim(shell()), { pastCardId: 'gone' });
  shell().closeRecord();
  assert.equal(seen(), '[conversation:] a c!');
  assert.equal(shell().keptConversationVisit(), visit);
  // Opening at a round drops the kept visit, since the page is no longer to come back where it
  // was.
  shell().openConversation('round-1');
  assert.equal(shell().keptConversationVisit(), undefined);
  shell().keepConversationVisit(visit);
  // Closing the shown conversation goes through `closeConversation`, which forgets the visit as
  // well as removing the entry.
  shell().closeRecord();
  assert.equal(shell().keptConversationVisit(), undefined);
  assert.equal(seen(), 'a [c]');
});

test("a panel's cards come up in front when asked for, and behind what is read when not", () => {
  const { shell, seen } = walk([['a', '[a]']]);
  const clock = (id: string) => `panel:clock:${id}`;
  assert.equal(shell().emitPanelCard('clock', { title: 'One' }, false), 'card-1');
  // The window's entries stand ahead of the home's cards, so a card raised quietly while a is read
  // appears before it, marked but without a "*".
  assert.equal(seen(), `${clock('card-1')}! [a]`);
  shell().prevCard();
  assert.equal(seen(), `[${clock('card-1')}] a`);
  shell().keepPanelCard('clock', 'card-1', { scroll: 3 });
  // No card "other" is up, so this changes nothing and creates no entry.
  shell().keepPanelCard('clock', 'other', { scroll: 3 });
  shell().aimPanelCard('clock', 'card-1', 't');
  assert.deepEqual(messageAim(shell()), { taskId: 't' });
  // The revision count goes from 0 to 1 and the title is replaced, while the scroll position and
  // the aim outlast it.
  shell().emitPanelCard('clock', { id: 'card-1', title: 'One more', width: 'full' }, false);
  assert.deepEqual(shell().records, [
    {
      held: 'panel-card',
      id: clock('card-1'),
      panelCard: {
        panel: 'clock',
        id: 'card-1',
        title: 'One more',
        revision: 1,
        kept: { scroll: 3 },
        aim: 't',
      },
      width: 'full',
    },
  ]);
  // After a close, the same id starts over: nothing that the earlier card kept comes back.
  shell().closeRecord();
  shell().emitPanelCard('clock', { id: 'card-1' }, true);
  const [raisedAgain] = shell().records;
  assert.equal(raisedAgain?.held === 'panel-card' && raisedAgain.panelCard.kept, undefined);

  // One card is up already, so seven more, card-2 to card-8, fill the panel to its limit of eight.
  for (let count = 1; count < PANEL_OPEN_CARDS_MAX; count += 1) shell().emitPanelCard('clock', {}, false);
  const message = `${PANEL_OPEN_CARDS_MAX} cards open; close one with cards.close first`;
  // Being asked for does not get a ninth card past the limit. Revising card-1 still works, and the
  // other panel has its own limit and count.
  assert.throws(() => shell().emitPanelCard('clock', {}, true), { message });
  assert.equal(shell().emitPanelCard('clock', { id: 'card-1', title: 'Revised' }, false), 'card-1');
  assert.equal(shell().emitPanelCard('tides', {}, true), 'card-1');
  shell().closePanelCards('clock');
  assert.equal(seen(), '[panel:tides:card-1] a');
  // The refused card took no number and closing reset nothing, so the next id is card-9.
  assert.equal(shell().emitPanelCard('clock', {}, false), `card-${PANEL_OPEN_CARDS_MAX + 1}`);
  shell().closePanelCard('tides', 'card-1');
  assert.equal(seen(), `[${clock(`card-${PANEL_OPEN_CARDS_MAX + 1}`)}] a`);
});
