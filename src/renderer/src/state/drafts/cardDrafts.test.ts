import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { standInHome } from '../../../../../test/standins/standInHome.ts';
import { TestCards } from '../../../../../test/standins/testCards.ts';
import { CardDrafts } from '../../../../core/cards/cardDrafts.ts';
import type { CardAnswer } from '../../../../shared/cards/answers.ts';
import type { CardDraft, CardDraftChange, CardDraftResult } from '../../../../shared/cards/draft.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';
import type { WindowStorage } from '../../common/windowStorage.ts';
import type { CardReading } from '../cards/cardAnswers.ts';
import { createShellStore } from '../shellStore.ts';
import { startCardDrafts } from './cardDrafts.ts';
import { DRAFT_QUIET_MS } from './draftSync.ts';
import { holdsUnsentWords } from './unsentWords.ts';

const CARD = 'card-t1-1';
const NOTE: CardNote = { start: 0, key: 'k', kind: 'paragraph', excerpt: 'x', comment: 'Ask Ada' };

/**
 * An empty `value` becomes an empty list, which is a question without an answer. With `changed`
 * false the value is only what the card recommends, not a choice of the captain's.
 */
function pick(name: string, value: string, changed = true): CardAnswer {
  return { name, values: value === '' ? [] : [value], changed };
}

/**
 * `changed` and `picked` stay 0 here even when an answer's own `changed` flag is true, so what the
 * tests show rests on the flags of the single answers.
 */
function reading(...answers: readonly CardAnswer[]): CardReading {
  return { answered: answers.length, of: answers.length, changed: 0, picked: 0, answers: [...answers] };
}

/**
 * Keeps its values in memory. A restarted window is given the same object, so what was stored
 * outlives the window that stored it.
 */
function kept(): WindowStorage {
  const values = new Map<string, string>();
  return {
    get length() {
      return values.size;
    },
    key: (place) => [...values.keys()][place] ?? null,
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: (key) => void values.delete(key),
  };
}

/** Lets everything run that waits for nothing but its turn. */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/** One home with a card, and the windows that show it. */
function homeWithWindows(t: TestContext, changes: readonly string[] = ['card-drafts']) {
  const stack = new TestCards(t);
  stack.tasks.file('t1');
  stack.emit();
  const windows = new Set<Window>();
  const drafts = new CardDrafts({
    db: stack.tasks.db,
    // The window that made the change is in the set too, so it hears its own draft come back as
    // well as the answer to its request.
    push: (draft) => {
      for (const window of windows) window.hear(draft);
    },
  });
  // Nothing here calls this by itself: after `stack.emit()` the windows still show the old stack
  // until a test calls it or applies the snapshot to one of them.
  const tellStack = () => {
    for (const { store } of windows) store.getState().applyCards(stack.cards.snapshot());
  };

  class Window {
    readonly storage: WindowStorage;
    /** What the window sent, as it was answered. */
    readonly sent: CardDraftChange[] = [];
    readonly home;
    readonly store;
    readonly drafts;
    isTyping = false;
    /** Takes the place of the home's answer. */
    instead: ((change: CardDraftChange) => Promise<CardDraftResult>) | undefined;
    readonly #pauses = new Set<{ readonly run: () => void; readonly at: number }>();
    #links = 0;
    #now = 0;

    constructor(storage = kept()) {
      this.storage = storage;
      this.home = standInHome({
        'amx:app:healthcheck': () => ({
          ok: true,
          version: '1.0.0',
          platform: 'linux',
          protocolVersion: '16.0.0',
          capabilities: [],
          changes: [...changes],
        }),
        'amx:cards:drafts': () => this.#reached(() => drafts.read()),
        'amx:cards:draft': (cardId, change) => {
          // Recorded before the home is reached, so `sent` also counts a request that fails
          // because the window is away, and one that the home turns down.
          this.sent.push(change);
          if (this.instead) return this.instead(change);
          // `drafts` is the home's shared `CardDrafts`; the window's own side of it is
          // `this.drafts`.
          return this.#reached(() => drafts.change(cardId, change));
        },
      });
      this.store = createShellStore({ api: this.home.api, keySystem: 'ctrl', storage });
      this.drafts = startCardDrafts(this.store, this.home.api, {
        storage,
        isTypingReply: () => this.isTyping,
        later: (run, ms) => {
          // The pause is due on this window's own clock, which starts at 0 and moves in `after`,
          // so no test waits for real time to pass.
          const pause = { run, at: this.#now + ms };
          this.#pauses.add(pause);
          return () => void this.#pauses.delete(pause);
        },
      });
      windows.add(this);
    }

    get isAway(): boolean {
      return !windows.has(this);
    }
    set isAway(isAway: boolean) {
      if (isAway) {
        windows.delete(this);
        return;
      }
      // The window joins the set before the new place is applied, since applying it sets off
      // requests that would throw while it still counted as away. `linkBack` grows by one so that
      // each return differs from the last.
      windows.add(this);
      this.#links += 1;
      const place: ThisMac = { role: 'home', left: null, linkBack: this.#links };
      this.store.getState().applyThisMac(place);
    }

    get words(): string {
      return this.store.getState().replyDrafts[CARD] ?? '';
    }

    get picks(): string {
      const { answers = [] } = this.store.getState().cardAnswers[CARD] ?? {};
      // Sorted by name so that the order of answering doesn't matter: q picked as a and r as x
      // read 'q=a r=x'. Recommended answers are listed too, whatever their flag.
      return answers
        .map(({ name, values }) => `${name}=${values}`)
        .sort()
        .join(' ');
    }

    /** Shows the home's stack. */
    async begin(): Promise<this> {
      // The cards go in before the flag that lets the drafts be read, so a draft finds its card
      // there. The window called `behind` in a test below takes the other order.
      this.store.getState().applyCards(stack.cards.snapshot());
      this.store.setState({ cardsSnapshotLoaded: true });
      await settled();
      return this;
    }

    hear(draft: CardDraft): void {
      this.home.push('amx:cards:draft', draft);
    }

    write(words: string): void {
      this.store.getState().setReplyDraft(CARD, words);
    }

    /** Answers in the body, which then tells all of its answers. */
    answer(...answers: readonly CardAnswer[]): void {
      // `setCardAnswers` is given the whole reading, so the answers to other questions are carried
      // over; without them, answering r would drop an earlier q.
      const before = this.store.getState().cardAnswers[CARD]?.answers ?? [];
      const others = before.filter(({ name }) => !answers.some((answer) => answer.name === name));
      this.store.getState().setCardAnswers(CARD, reading(...others, ...answers));
    }

    async after(ms = DRAFT_QUIET_MS): Promise<void> {
      this.#now += ms;
      for (const pause of this.#pauses) {
        // A pause that is due exactly now runs. It leaves the set before it runs, and one that it
        // starts with a positive wait lies in the future, so this loop skips it.
        if (pause.at > this.#now) continue;
        this.#pauses.delete(pause);
        pause.run();
      }
      await settled();
    }

    /** The window's program starts anew; what it stored is there again. */
    async restart(): Promise<Window> {
      // Pauses that are still open don't run, so a change not yet sent survives only through the
      // storage. The new window has an empty `sent` and a clock at 0.
      windows.delete(this);
      this.drafts.end();
      return new Window(this.storage).begin();
    }

    #reached<Answer>(answer: () => Answer): Answer {
      if (this.isAway) throw new Error('Studio is out of reach.');
      return answer();
    }
  }
  return { stack, drafts, tellStack, open: () => new Window().begin(), blank: () => new Window() };
}

test('words typed letter by letter go once the captain pauses, and nobody answers them', async (t) => {
  const { open } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  for (const words of ['Y', 'Ye', 'Yes']) {
    one.write(words);
    await one.after(80);
  }
  assert.deepEqual([one.sent, other.words], [[], '']);
  await one.after();
  await other.after();
  // 'Y' and 'Ye' were overtaken before the pause ran out, so one change goes. The other window
  // shows the words but sends nothing, or the two would answer each other without end.
  assert.deepEqual([one.sent.map(({ words }) => words), other.sent, other.words], [['Yes'], [], 'Yes']);
  assert.deepEqual([holdsUnsentWords(one.store.getState(), one.storage)], [false]);
  other.write('Yes, please');
  assert.ok(holdsUnsentWords(other.store.getState(), other.storage), 'a restart would lose them');
  await other.after();
  assert.deepEqual([one.words, one.sent.length], ['Yes, please', 1]);
  // Notes set straight in the store travel the same way as words do.
  one.store.setState({ replyNotes: { [CARD]: [NOTE] } });
  await one.after();
  assert.deepEqual(other.store.getState().replyNotes, { [CARD]: [NOTE] });
});

test('drafts are read once the stack is there and when the link is back, and never from a home without them', async (t) => {
  const asked = (window: { home: { asked: readonly (readonly [string, ...unknown[]])[] } }) =>
    window.home.asked
      .filter(([channel]) => channel.startsWith('amx:cards:draft'))
      .map(([channel]) => channel);
  const { blank } = homeWithWindows(t);
  const window = blank();
  await settled();
  assert.deepEqual(asked(window), []);
  await window.begin();
  assert.deepEqual(asked(window), ['amx:cards:drafts']);
  window.isAway = true;
  window.isAway = false;
  await settled();
  assert.equal(asked(window).length, 2);

  window.write('Yes');
  await window.after();
  const behind = blank();
  // The flag is set while the stack is still empty, so the draft arrives for a card that the
  // window doesn't know and has to be held until `begin` brings it.
  behind.store.setState({ cardsSnapshotLoaded: true });
  await settled();
  assert.equal((await behind.begin()).words, 'Yes', 'the card came after its draft');

  // This home lists no 'card-drafts' among its changes, so the window neither reads drafts nor
  // sends its words.
  const older = await homeWithWindows(t, []).open();
  older.write('Yes');
  await older.after();
  assert.deepEqual(asked(older), []);
});

test('two windows that answer different questions keep both, and of the same question the later answer', async (t) => {
  const { open, drafts } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  one.answer(pick('q', 'a'), pick('r', '', false));
  other.answer(pick('q', 'z', false), pick('r', 'x'));
  await Promise.all([one.after(), other.after()]);
  assert.deepEqual([one.picks, other.picks], ['q=a r=x', 'q=a r=x'], 'what is only recommended is no answer');
  assert.deepEqual([one.sent, other.sent].flat().length, 2);

  other.answer(pick('q', 'b'));
  // Both now hold an unsent answer to q. The c reaches the home first, but the other window keeps
  // its b; when b is sent it is the later one and wins in both.
  one.answer(pick('q', 'c'));
  await one.after();
  assert.equal(other.picks, 'q=b r=x', 'not sent yet, so it stays');
  await other.after();
  await one.after();
  // Four changes were taken: q=a, r=x, q=c and q=b, which makes revision 4.
  assert.deepEqual([one.picks, drafts.read()[0]?.revision], ['q=b r=x', 4]);

  other.answer(pick('q', 'z', false));
  await other.after();
  assert.equal(one.picks, 'q=z r=x', 'back to what is recommended');
  // A window that draws another version finds that its card recommends what was picked.
  other.answer(pick('r', 'x', false));
  await other.after();
  assert.equal(drafts.read()[0]?.revision, 5);
});

test('what changes while a request is out goes after its answer, once the captain pauses', async (t) => {
  const { open, drafts } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  const cue = Promise.withResolvers<void>();
  one.instead = async (change) => {
    await cue.promise;
    return drafts.change(CARD, change);
  };
  one.write('Yes');
  await one.after();
  one.write('');
  // One millisecond short of the pause, so the emptied field is still unsent when the answer to
  // 'Yes' comes. That answer must neither bring 'Yes' back nor send the change early.
  await one.after(DRAFT_QUIET_MS - 1);
  other.answer(pick('q', 'a'));
  await other.after();
  cue.resolve();
  await settled();
  assert.deepEqual([one.sent.length, one.words, other.words, one.picks], [1, '', 'Yes', 'q=a']);
  await one.after();
  // An emptied field goes as '', not as a missing `words`, which would leave the old words
  // standing in the other window.
  assert.deepEqual([one.sent.at(-1)?.words, other.words], ['', '']);

  one.write('All of it');
  const isSettled = one.drafts.settle();
  // `settle` sends before it first waits: the third change is counted without the clock having
  // moved.
  assert.equal(one.sent.length, 3);
  await isSettled;
  assert.equal(other.words, 'All of it');
});

test("an answer that was overtaken on its way leaves the newer window's words", async (t) => {
  const { open, drafts } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  one.instead = async (change) => {
    // The home takes 'Yes' first, then 'No' from the other window, and its push arrives before
    // this older answer is returned. Taking the answer at face value would put 'Yes' back.
    const answer = drafts.change(CARD, change);
    other.write('No');
    await other.after();
    return answer;
  };
  one.write('Yes');
  await one.after();
  await settled();
  assert.deepEqual([one.words, other.words, drafts.read()[0]?.words], ['No', 'No', 'No']);
});

test('back in reach, a window sends what it changed, but for what others changed meanwhile', async (t) => {
  const { open } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  one.answer(pick('q', 'a'));
  await one.after();
  one.isAway = true;
  one.answer(pick('q', 'b'), pick('r', 'x'));
  one.write('Yes');
  await one.after();
  other.answer(pick('q', 'c'));
  await other.after();
  // The push of q=c passed this window by, so it still shows its own b.
  assert.equal(one.picks, 'q=b r=x');
  one.isAway = false;
  await settled();
  for (const window of [one, other]) assert.deepEqual([window.picks, window.words], ['q=c r=x', 'Yes']);
  // Of what was changed while away, q had been changed at the home since, so c stands; r had not,
  // so it is sent.
  assert.deepEqual(one.sent.at(-1)?.answers, [pick('r', 'x')]);
});

test('a restarted window takes back its words, and sends only what it had not sent', async (t) => {
  const { open, drafts } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  one.write('Yes');
  one.answer(pick('q', 'a'), pick('s', 'recommended', false));
  await one.after();
  one.answer(pick('r', 'x'));
  const again = await one.restart();
  assert.deepEqual([again.words, again.picks], ['Yes', 'q=a r=x s=recommended']);
  // The restart came before the pause ran out, so r is all that was left to send. The words and q
  // are in revision 1 already, hence `since: 1` and no `words`.
  assert.deepEqual(again.sent, [
    { since: 1, lifecycle: drafts.read()[0]?.lifecycle, answers: [pick('r', 'x')] },
  ]);
  assert.deepEqual([other.words, other.picks], ['Yes', 'q=a r=x']);
  const third = await again.restart();
  assert.deepEqual([third.sent, third.words], [[], 'Yes']);
});

test('words from another window wait while the captain is in the field, and give way to theirs', async (t) => {
  const { open } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  one.isTyping = true;
  for (const words of ['Early', 'Late']) {
    other.write(words);
    await other.after();
  }
  // Both drafts have arrived and are held back; `settleWords` then shows the latest, 'Late', and
  // sends nothing for it.
  assert.equal(one.words, '');
  one.isTyping = false;
  one.drafts.settleWords();
  await one.after();
  assert.deepEqual([one.words, one.sent], ['Late', []]);

  one.isTyping = true;
  other.write('Other');
  await other.after();
  // Typing after 'Other' has arrived makes the captain's words the newer ones, so what was held is
  // dropped instead of replacing them.
  one.write('Late again');
  await one.after();
  one.isTyping = false;
  one.drafts.settleWords();
  assert.deepEqual([one.words, other.words], ['Late again', 'Late again']);
});

test('a card that opens anew starts empty everywhere, and takes nothing of the opening before', async (t) => {
  const { open, stack, drafts, tellStack } = homeWithWindows(t);
  const [one, other, closed] = [await open(), await open(), await open()];
  for (const window of [one, closed]) {
    window.write('Yes');
    window.answer(pick('q', 'a'));
    await window.after();
  }
  one.write('Yes, and');
  stack.cards.close(CARD, { actor: 'crewmate', taskId: 't1' });
  stack.emit();
  await one.after();
  // The change belonged to the opening that has ended, so the home keeps none of it. The other
  // window still shows 'Yes' because nobody has told it of the new stack.
  assert.deepEqual([drafts.read(), other.words], [[], 'Yes'], 'a late change leaves nothing');

  // The home's stack reaches one window later than the draft of another.
  other.store.getState().applyCards(stack.cards.snapshot());
  other.write('Anew');
  await other.after();
  // The draft for the new opening is here already, but this window still shows the old card, so it
  // waits for the stack.
  assert.equal(one.words, 'Yes, and');
  tellStack();
  assert.deepEqual([one.words, one.picks, other.picks], ['Anew', '', '']);
  const restarted = await closed.restart();
  assert.deepEqual([restarted.words, restarted.picks, restarted.sent], ['Anew', '', []]);

  // No `emit` follows this time, so the card stays away and the words written next have nowhere to
  // go.
  stack.cards.close(CARD, { actor: 'crewmate', taskId: 't1' });
  one.write('Too late');
  tellStack();
  await one.after();
  const bases = Array.from({ length: one.storage.length }, (_, place) => one.storage.key(place));
  // The two are 'Yes' and 'Yes, and'; 'Too late' is not sent, and the storage keeps no key for a
  // card that is gone.
  assert.deepEqual([one.sent.length, bases], [2, []]);
  assert.equal(holdsUnsentWords(one.store.getState(), one.storage), false);
});

test('what is too large goes once, and holds nothing else up', async (t) => {
  const { open } = homeWithWindows(t);
  const [one, other] = [await open(), await open()];
  // Thirty answers of 3,000 characters make 90,000. They are sent once and not tried again, and
  // the later words go without them.
  one.answer(...Array.from({ length: 30 }, (_, place) => pick(`q${place}`, 'x'.repeat(3_000))));
  await one.after();
  one.write('Yes');
  await one.after();
  assert.deepEqual(
    one.sent.map(({ answers, words }) => [answers?.length, words]),
    [
      [30, undefined],
      [undefined, 'Yes'],
    ],
  );
  assert.deepEqual([other.words, other.picks], ['Yes', '']);
});

test('a drawing that moves by itself is no answer, and holds no words up', async (t) => {
  const one = await homeWithWindows(t).open();
  const moving = { name: 'angle', kind: 'opaque', control: 'staged', options: [], gaps: ['opaque'] };
  const questions = [{ ...moving, defaultBasis: 'authored' as const, required: false, complete: false }];
  one.write('Yes');
  // Ten steps of 80 ms move the clock by 800 ms with a new angle before each. The words still go
  // once within that time, so the angle neither restarts their pause nor travels with them.
  for (let angle = 0; angle < 10; angle += 1) {
    one.store.getState().setCardAnswers(CARD, { ...reading(pick('angle', `${angle}`)), questions });
    await one.after(80);
  }
  assert.deepEqual(
    one.sent.map(({ words, answers }) => [words, answers]),
    [['Yes', undefined]],
  );
});

test('however three windows change a card, they end with the same, and then rest', async (t) => {
  const { open, drafts } = homeWithWindows(t);
  let seed = 7;
  // The fixed seed makes each run take the same steps, so a failure can be repeated. The first
  // draw turns 7 into 337,897, which picks window 1 of three; the second ends in 8, which takes it
  // out of reach.
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const windows = [await open(), await open(), await open()];
  for (let step = 0; step < 600; step += 1) {
    const place = random(windows.length);
    const window = windows[place] ?? assert.fail();
    const what = random(10);
    // Keeps the last five characters, so '12345' with a 6 added becomes '23456'.
    if (what < 3) window.write(`${window.words}${step % 10}`.slice(-5));
    else if (what < 6) {
      const value = random(4);
      // A value of 0 stands for going back to what is recommended.
      window.answer(pick('qrs'[random(3)] ?? 'q', `${value}`, value > 0));
    } else if (what < 8) await window.after(random(2 * DRAFT_QUIET_MS));
    else if (what === 8) window.isAway = !window.isAway;
    else if (!window.isAway) windows[place] = await window.restart();
  }
  for (const window of windows) if (window.isAway) window.isAway = false;
  // Three rounds let late changes cross between the windows. The round after the count must send
  // nothing more, which shows that they don't keep answering each other.
  for (let round = 0; round < 3; round += 1) for (const window of windows) await window.after();
  const counts = windows.map(({ sent }) => sent.length);
  for (const window of windows) await window.after();
  const [draft] = drafts.read();
  // Recommended answers stay with the window that drew them, so only the captain's own choices can
  // be compared with the home's draft.
  const changed = (answers: readonly CardAnswer[]) => answers.filter((answer) => answer.changed);
  for (const window of windows) {
    assert.equal(window.words, draft?.words ?? '');
    const { answers = [] } = window.store.getState().cardAnswers[CARD] ?? {};
    const byName = (one: CardAnswer, other: CardAnswer) => (one.name < other.name ? -1 : 1);
    assert.deepEqual(changed(answers).sort(byName), changed(draft?.answers ?? []).sort(byName));
  }
  assert.deepEqual(
    windows.map(({ sent }) => sent.length),
    counts,
  );
});
