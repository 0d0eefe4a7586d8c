import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type HomeAnswers, standInHome } from '../../../../../test/standins/standInHome.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import { CARD_REPLY_MAX_CHARS } from '../../../../shared/cards/limits.ts';
import { TURN_IMAGES_MAX } from '../../../../shared/records/attachment.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';
import type { HeldPicture } from '../../attachments/fileDestination.ts';
import { addPending, cancelPending } from '../../attachments/intakeStore.ts';
import { createShellStore } from '../shellStore.ts';
import { shownEntry } from '../stack/stack.ts';
import type { CardReading } from './cardAnswers.ts';
import { hasRoomForPicture } from './cardSliceReply.ts';
import { cardTakesReplies } from './cardTakesReplies.ts';
import { offerBringPicks, offerSecretFields } from './secretForms.ts';

/**
 * `default` is what makes a press wait for the required answers. `LATER` has no such flag, so it
 * goes out even with a required question open.
 */
const LAND = { id: 'land', label: 'Land it', default: true } as const;
const LATER = { id: 'later', label: 'Not now' } as const;
/**
 * A view whose contact is closed is the state in which presses, closing and minimizing find
 * changes switched off. The name comes back in the words shown on the card.
 */
const ASIDE: ThisMac = {
  role: 'view',
  name: 'Studio',
  address: '',
  joinedAt: 0,
  contact: 'closed',
  readOnly: null,
  heardAt: null,
};

/**
 * The given fields are spread last and so win over the rest. Card `a` starts with life `a-1` and
 * offer `a-o1`: a test that passes `a-2` makes it open anew, while `a-o2` alone is a new offer
 * within the same life.
 */
function card(id = 'a', fields: Partial<Card> = {}): Card {
  const rest = { author: 'crewmate', priority: 30, meta: '', body: '<p>x</p>', createdAt: 1 } as const;
  const opening = { lifecycleId: `${id}-1`, offerId: `${id}-o1`, seen: true };
  return { id, title: id, actions: [LATER, LAND], status: 'ready', ...rest, ...opening, ...fields };
}

/**
 * This protocol version is recent enough for the home to take notes, pictures and files with a
 * press. The test of an older home puts 15.2.0 in its place.
 */
const HEALTH = {
  ok: true,
  version: '1.0.0',
  platform: 'linux',
  protocolVersion: '16.0.0',
  capabilities: [],
  changes: [],
} as const;

/**
 * The answers of a test are spread over the two default ones, so it names just the channels that
 * it cares about. Without the health check's answer, a press that carries pictures or notes would
 * be refused.
 */
function shellOf(answers: HomeAnswers = {}, cards: readonly Card[] = [card(), card('b')]) {
  const home = standInHome({
    'amx:cards:act': () => ({}),
    'amx:app:healthcheck': () => ({ ...HEALTH, capabilities: [], changes: [] }),
    ...answers,
  });
  // Nothing can be read back from this storage and writes to it are dropped, so each store starts
  // without saved answers.
  const storage = { length: 0, key: () => null, getItem: () => null, setItem() {}, removeItem() {} };
  const store = createShellStore({ api: home.api, keySystem: 'ctrl', storage });
  const shell = () => store.getState();
  shell().applyCards(cards);
  /** What was asked on a channel, in order. */
  const sent = (channel = 'amx:cards:act') =>
    home.asked.filter(([asked]) => asked === channel).map(([, ...args]) => args);
  // The entry in view needn't be a card: after a choice that opens a browser it is the task's
  // entry, `task:t`.
  const shown = () => shownEntry(shell())?.id;
  return { home, store, shell, sent, shown };
}

/** Answers in the order that the test gives them, whenever it does. */
function onCue<Answer>() {
  // Each request adds its own resolver, so `asked[0]` belongs to the first one and `asked[1]` to
  // the second. A test can thereby settle an old request after a newer one has gone out.
  const asked: PromiseWithResolvers<Answer>[] = [];
  const answer = () => {
    const cue = Promise.withResolvers<Answer>();
    asked.push(cue);
    return cue.promise;
  };
  return { answer, asked };
}

/**
 * `setImmediate` fires after the promise callbacks that are queued, including those they queue in
 * turn. A press so gets past its body's answers and the health check and has its own request out
 * by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

const question = {
  kind: 'choice',
  control: 'radio',
  options: [],
  defaultBasis: 'none',
  gaps: [],
  complete: true,
} as const;
/** A body with two questions, of which the first needs an answer. */
function reading(...picks: readonly (readonly string[])[]): CardReading {
  // The place of a pick gives its question: `reading(['yes'], [])` answers `q0` with yes and
  // leaves `q1` empty, which makes 1 of 2 answered. `of` stays 2 whatever is passed, and since it
  // is above 0 the answers are sent along. Picks past the second are answers without a question.
  const answers = picks.map((values, place) => ({ name: `q${place}`, values: [...values], changed: true }));
  return {
    answered: picks.filter((values) => values.length > 0).length,
    of: 2,
    changed: 0,
    picked: 0,
    answers,
    questions: [
      { ...question, options: [], gaps: [], name: 'q0', required: true },
      { ...question, options: [], gaps: [], name: 'q1', required: false },
    ],
  };
}

/**
 * `id` and `preview` stay in the window. `carriedOf` sends the type, the data and a name that
 * isn't empty.
 */
const picture = (id: string): HeldPicture => ({
  id,
  name: id,
  preview: '',
  mimeType: 'image/png',
  data: 'AA==',
});

// Follows one press from start to receipt, with words, a picture and a note in the field and more
// typing while the request is out.
test('a choice takes along the answers and what stands in the field, and empties only what it sent', async () => {
  const cue = onCue<Record<string, never>>();
  const { store, shell, sent, shown } = shellOf({ 'amx:cards:act': cue.answer });
  const note = { start: 0, key: 'x', kind: 'paragraph', excerpt: 'x', comment: 'Why?' };
  shell().setReplyDraft('a', 'Check the light theme too');
  shell().attachReplyImages('a', [picture('p')]);
  shell().setReplyDraft('b', 'other');
  // The note is put straight into the state, past the picking of a place on the card. Having no
  // `id` and no `place`, it brings no marked picture and goes out unchanged.
  store.setState({ replyNotes: { a: [note] } });
  const press = shell().actOnCard('a', 'land', 'chrome', undefined, async () => reading(['yes'], []));
  // The press must have its request out before the field is changed below, because what it sends
  // is read from the field on the way there.
  await settled();
  assert.equal(shell().pendingCardActions.a?.actionId, 'land');
  assert.equal(shell().replyDrafts.a, 'Check the light theme too');
  // The first press is still pending, so this one returns before it asks the body or the home
  // anything.
  await shell().actOnCard('a', 'later');
  assert.equal(cue.asked.length, 1, 'a busy card takes no other press');
  // The new words begin with the ones already sent. On the receipt `withoutSent` cuts that
  // beginning off, which leaves ", and the dark one" in the field.
  shell().setReplyDraft('a', 'Check the light theme too, and the dark one');
  cue.asked[0]?.resolve({});
  await press;

  const [[cardId, actionId, source, value, submission] = []] = sent();
  assert.deepEqual([cardId, actionId, source], ['a', 'land', 'chrome']);
  // The words of the field travel as one more answer, `anything_else`, behind those of the body's
  // questions.
  assert.deepEqual(value, {
    answers: [
      ...reading(['yes'], []).answers,
      { name: 'anything_else', values: [], changed: true, written: 'Check the light theme too' },
    ],
    notes: [note],
    images: [{ name: 'p', mimeType: 'image/png', data: 'AA==' }],
  });
  // The submission also has a random id, so only the named parts are compared. `reading` is fresh
  // because the body answered when it was asked.
  assert.partialDeepStrictEqual(submission, {
    offerId: 'a-o1',
    lifecycleId: 'a-1',
    reading: 'fresh',
    questions: reading().questions,
  });
  assert.equal(shown(), 'b');
  assert.deepEqual(shell().pendingCardActions, {});
  assert.deepEqual(shell().replyDrafts, { a: ', and the dark one', b: 'other' });
  assert.deepEqual([shell().replyImages, shell().replyNotes], [{}, {}]);
});

// The picture makes the press ask for the home's version first, and the refusal comes before any
// request to act. Once the picture is gone there is nothing that an older home couldn't take, so
// the same press goes out, and starting it clears the old error.
test('a home that takes no notes, pictures or files with a choice gets nothing', async () => {
  const older = { ...HEALTH, protocolVersion: '15.2.0', capabilities: [], changes: [] };
  const { shell, sent, shown } = shellOf({ 'amx:app:healthcheck': () => older });
  shell().attachReplyImages('a', [picture('p')]);
  await shell().actOnCard('a', 'land');
  assert.deepEqual(sent(), []);
  assert.deepEqual([shown(), shell().cardActionErrors.a], ['a', 'Send the notes as a reply first']);
  shell().removeReplyImage('a', 'p');
  await shell().actOnCard('a', 'land');
  assert.deepEqual([shown(), shell().cardActionErrors], ['b', {}]);
});

// A press asks the body once without moving the focus. If a required answer is missing, it puts
// the refusal on the card and asks again, this time with the focus going to the open question.
test('the recommended choice waits for every question that needs an answer, another one does not', async () => {
  const focused: boolean[] = [];
  const collect = async (focus: boolean) => {
    focused.push(focus);
    // A pick of nothing but a space counts as no answer, because values are trimmed before they
    // are judged. The answer to `q1` doesn't help, since `q0` is the required one.
    return reading([' '], ['x']);
  };
  const { shell, sent, shown } = shellOf();
  await shell().actOnCard('a', 'land', 'chrome', undefined, collect);
  assert.deepEqual(sent(), []);
  assert.equal(shell().cardActionErrors.a, 'Answer every question the card asks first.');
  assert.deepEqual([shell().pendingCardActions, focused], [{}, [false, true]]);
  await shell().actOnCard('a', 'later', 'chrome', undefined, collect);
  // The blank pick is sent as it stands: trimming serves to judge whether a question is answered
  // and doesn't change the answers.
  assert.deepEqual(sent()[0]?.[3], { answers: reading([' '], ['x']).answers });
  assert.equal(shown(), 'b');
});

// When the body gives nothing, the press falls back on the reading last stored for the card, and
// the submission says so. The reading of `b` has an `of` of 0, so it contributes no answers, and
// with an empty field no value is sent at all.
test('a body that does not answer gives what it last told, and one without questions nothing', async () => {
  const { shell, sent } = shellOf();
  shell().setCardAnswers('a', reading(['yes'], []));
  shell().setCardAnswers('b', { answered: 0, of: 0, changed: 0, picked: 0, answers: [] });
  await shell().actOnCard('a', 'land', 'chrome', undefined, async () => undefined);
  await shell().actOnCard('b', 'land');
  const [[, , , value, submission] = [], [, , , none] = []] = sent();
  assert.deepEqual(value, { answers: reading(['yes'], []).answers });
  assert.partialDeepStrictEqual(submission, { reading: 'fallback', questionsGap: 'no-fresh-reading' });
  assert.equal(none, undefined);
});

test('answers past what one press carries send nothing', async () => {
  const { shell, sent } = shellOf();
  // Five picks of 10,000 characters make 50,000, more than one press may carry. The size is
  // checked in the window, so the home isn't asked and the reason stays on the card.
  const long = Array.from({ length: 5 }, () => ['x'.repeat(10_000)]);
  await shell().actOnCard('a', 'later', 'chrome', undefined, async () => reading(...long));
  assert.deepEqual(sent(), []);
  assert.match(shell().cardActionErrors.a ?? '', /too long/);
});

// A refusal in the answer and a request that throws must end alike: the words on the card, the
// field untouched and nothing pending, so that the card can be pressed again.
test('a refused or failed press leaves the card and its field, and the next one starts afresh', async () => {
  const replies: (() => { refusal: string; effect: { kind: 'open'; target: 'settings' } })[] = [
    () => ({ refusal: 'The choice is unavailable.', effect: { kind: 'open', target: 'settings' } }),
    () => {
      throw new Error('The host did not accept the action.');
    },
  ];
  const { shell, shown } = shellOf({ 'amx:cards:act': () => replies.shift()?.() ?? {} });
  shell().setReplyDraft('a', 'words');
  for (const words of ['The choice is unavailable.', 'The host did not accept the action.']) {
    const press = shell().actOnCard('a', 'land');
    // The press runs without a pause up to its first `await`, and the old error is cleared before
    // that. In the second round this shows that the words of the first are gone at once.
    assert.equal(shell().cardActionErrors.a, undefined);
    await press;
    assert.equal(shell().cardActionErrors.a, words);
    assert.deepEqual([shown(), shell().view, shell().replyDrafts.a], ['a', 'home', 'words']);
    assert.deepEqual(shell().pendingCardActions, {});
  }
  await shell().actOnCard('a', 'land');
  assert.equal(shown(), 'b');
});

// A press with the source `frame` rejects and leaves no error on the card, since the script that
// asked is the one to hear of it. It sends the script's own value in place of the answers and the
// field, so the words typed there are still in the field after it succeeds.
test("the body's own script hears why its press failed, and its value goes as it is", async () => {
  let refusal: string | undefined = 'This action is available only from the card controls.';
  const { shell, sent, shown } = shellOf({ 'amx:cards:act': () => (refusal ? { refusal } : {}) });
  shell().setReplyDraft('a', 'words');
  await assert.rejects(shell().actOnCard('a', 'land', 'frame', { speed: 3 }), { message: refusal });
  assert.deepEqual([shell().cardActionErrors, shell().pendingCardActions, shown()], [{}, {}, 'a']);
  refusal = undefined;
  await shell().actOnCard('a', 'land', 'frame', { speed: 3 });
  assert.deepEqual(sent()[1]?.slice(2, 4), ['frame', { speed: 3 }]);
  assert.deepEqual([shown(), shell().replyDrafts.a], ['b', 'words']);
});

// A pending press is known by its object and not by its card. A late receipt finds another object,
// or none, and then takes neither the newer press nor the card away.
test('a receipt settles only its own press', async () => {
  const cue = onCue<Record<string, never>>();
  const { shell, shown } = shellOf({ 'amx:cards:act': cue.answer });
  const first = shell().actOnCard('a', 'land');
  await settled();
  // The card leaves while its request is out, and its pending press is dropped with it.
  shell().applyCards([card('b')]);
  assert.deepEqual(shell().pendingCardActions, {});
  // The card is back in a new life, so it can be pressed again although the first request hasn't
  // been answered. `b` came into view meanwhile, hence the focus on `a` before the press.
  shell().applyCards([card('a', { lifecycleId: 'a-2' }), card('b')]);
  shell().focusCard('a');
  const second = shell().actOnCard('a', 'later');
  await settled();
  cue.asked[0]?.resolve({});
  await first;
  assert.deepEqual([shell().pendingCardActions.a?.actionId, shown()], ['later', 'a']);
  cue.asked[1]?.resolve({});
  await second;
  assert.equal(shown(), 'b');

  const third = shell().actOnCard('b', 'land');
  await settled();
  // Same card and same life, but a new offer: that is enough to drop the pending press, so the
  // receipt that follows leaves the card up.
  shell().applyCards([card('b', { offerId: 'b-o2' })]);
  cue.asked[2]?.resolve({});
  await third;
  assert.deepEqual([shell().pendingCardActions, shown()], [{}, 'b'], 'a new offer is not what was pressed');
});

// The new offer arrives between the start of the press and the sending. `applyCards` drops the
// pending press, and `actOnCard` looks for it again after asking the body, so the captain's choice
// can't land on terms that weren't shown when it was made.
test('a card that changes while its body is asked is not pressed', async () => {
  const { shell, sent, shown } = shellOf();
  await shell().actOnCard('a', 'land', 'chrome', undefined, async () => {
    shell().applyCards([card('a', { offerId: 'a-o2', title: 'Other terms' }), card('b')]);
    return undefined;
  });
  assert.deepEqual([sent(), shown(), shell().pendingCardActions], [[], 'a', {}]);
});

// The press looks the card up before anything else and returns when it isn't there. The words
// outlast the card's leaving, because a field is emptied by a new opening and not by an absence.
test('a card that has left is not pressed while it is still drawn', async () => {
  const { shell, sent } = shellOf();
  shell().setReplyDraft('a', 'words');
  shell().applyCards([card('b')]);
  await shell().actOnCard('a', 'land');
  assert.deepEqual([sent(), shell().replyDrafts.a], [[], 'words']);
});

test('a choice leads where its effect says', async () => {
  const browser = { taskId: 't', session: 's', generation: 1, cardId: 'a' };
  // Each row holds the effect, the section it should lead to, the state field that tells the
  // section what to start, and that field's value. The private site names `settings` as its target
  // yet leads to `integrations`, and the last row starts nothing, so its field stays null.
  const cases = [
    [
      { target: 'projects', signIn: 'gitlab:code.example.com' },
      'projects',
      'pendingForgeSignIn',
      'gitlab:code.example.com',
    ],
    [{ target: 'devices', make: 'link' }, 'devices', 'pendingDeviceArrival', { make: 'link' }],
    [{ target: 'devices', remove: 'mac-1' }, 'devices', 'pendingDeviceArrival', { remove: 'mac-1' }],
    [
      { target: 'settings', privateSite: 'wiki.example' },
      'integrations',
      'pendingPrivateSite',
      'wiki.example',
    ],
    [{ target: 'projects', folder: true }, 'projects', 'pendingProjectFolder', true],
    [{ target: 'subscriptions' }, 'subscriptions', 'pendingPrivateSite', null],
  ] as const;
  for (const [effect, section, field, arrival] of cases) {
    const { shell } = shellOf({ 'amx:cards:act': () => ({ effect: { kind: 'open', ...effect } }) });
    assert.equal(shell().openSettings(section), false, 'a section that the window lacks opens nothing');
    // A section can be opened only after the window has been offered it, so this has to come
    // before the press.
    shell().offerSettings([section]);
    await shell().actOnCard('a', 'land');
    assert.deepEqual([shell().view, shell().settingsSection], ['settings', section]);
    assert.deepEqual(shell()[field], arrival);
  }
  // A browser effect leads to the task's entry on the home view and not to Settings. With `stays`
  // the card is still among the cards and its field keeps the words, though another entry is now
  // in view.
  const { shell, shown } = shellOf({
    'amx:cards:act': () => ({ stays: true, effect: { kind: 'open', target: 'browser', browser } }),
  });
  shell().setReplyDraft('a', 'words');
  await shell().actOnCard('a', 'land');
  assert.deepEqual([shown(), shell().view, shell().replyDrafts.a], ['task:t', 'home', 'words']);
  assert.ok(shell().cards.some(({ id }) => id === 'a'));
  assert.deepEqual(shell().pendingCardActions, {});
});

// `stays` ends the press like any success, but the card isn't taken out and its field isn't
// emptied.
test('a card that its choice left up is there as before', async () => {
  const { shell, shown } = shellOf({ 'amx:cards:act': () => ({ stays: true }) });
  shell().setReplyDraft('a', 'words');
  await shell().actOnCard('a', 'land');
  assert.deepEqual([shown(), shell().replyDrafts.a], ['a', 'words']);
  assert.deepEqual([shell().pendingCardActions, shell().cardActionErrors], [{}, {}]);
});

test('an ended card takes what stands in its field along, and any other is left in the ordinary way', async () => {
  const ended = card('e', { actions: [], ended: { at: 1, by: 'crewmate' } });
  const ok = () => ({ ok: true }) as const;
  const { shell, home } = shellOf({ 'amx:cards:note-done': ok, 'amx:cards:close': ok }, [ended, card('n')]);
  // With an empty field an ended card is simply closed. Closing leaves the window's own list of
  // cards alone, so the same card can be closed again below, this time with words.
  await shell().closeCard('e', true);
  shell().setReplyDraft('e', 'Thanks');
  shell().setReplyDraft('n', 'words');
  await shell().closeCard('e', true);
  // This card hasn't ended, so its words are not sent and stay in the field. The `false` says that
  // the body wasn't drawn, which reaches the home as `unreadable`.
  await shell().closeCard('n', false);
  const written = { name: 'anything_else', values: [], changed: true, written: 'Thanks' };
  assert.deepEqual(
    home.asked.filter(([channel]) => channel.startsWith('amx:cards:')),
    [
      ['amx:cards:close', 'e', undefined],
      ['amx:cards:note-done', 'e', true, { answers: [written] }],
      ['amx:cards:close', 'n', { unreadable: true }],
    ],
  );
  assert.deepEqual(shell().replyDrafts, { n: 'words' });
});

test('while the home is out of reach a card is neither closed nor put aside', async () => {
  const { store, shell, home } = shellOf();
  shell().applyThisMac(ASIDE);
  // Counted after the setup, so that the comparison at the end covers just the three ways to leave
  // a card.
  const before = home.asked.length;
  // The methods are called apart from the store's state. That works because they reach it through
  // `get` and `set` and never use `this`.
  for (const leave of [shell().closeCard, shell().minimizeCard, shell().pressNote]) {
    await leave('a', true);
    assert.equal(shell().cardActionErrors.a, 'Changes are off until Studio is back');
    // Emptied after each round, so that every method has to set the words itself and can't pass on
    // those of the one before.
    store.setState({ cardActionErrors: {} });
  }
  assert.equal(home.asked.length, before);
});

test('a reply goes out trimmed and whole, and a refused one stays in the field', async () => {
  let refuse = false;
  const message = { id: 1, cardId: 'a', who: 'captain', text: 'x', at: 1 } as const;
  const { shell, sent, shown } = shellOf({
    'amx:cards:reply': (cardId) => {
      if (refuse) throw new Error('Card is closed');
      return { cardId, messages: [message] };
    },
  });
  // One character past the limit: the reply is held back without an error, and the words stay in
  // the field.
  shell().setReplyDraft('a', 'x'.repeat(CARD_REPLY_MAX_CHARS + 1));
  await shell().sendReply('a');
  assert.deepEqual(sent('amx:cards:reply'), []);
  shell().setReplyDraft('a', '\nthe second option is wrong\n\nkeep the first\n  ');
  await shell().sendReply('a');
  // Trimming takes off the outer line breaks and spaces and keeps the blank line in the middle.
  // With nothing but words in the field, the reply is a plain string and not an object.
  assert.equal(sent('amx:cards:reply')[0]?.[1], 'the second option is wrong\n\nkeep the first');
  assert.deepEqual([shell().replyDrafts, shell().threads.a, shown()], [{}, [message], 'a']);

  refuse = true;
  // Kept for comparison: a refused reply leaves its words in the field and makes no new request
  // for the focus.
  const { focusRequest } = shell();
  shell().setReplyDraft('a', 'again');
  await shell().sendReply('a');
  assert.deepEqual([shell().replyErrors.a, shell().replyDrafts.a], ['Card is closed', 'again']);
  assert.equal(shell().focusRequest, focusRequest);
});

test('a reply takes as many pictures as it may carry, and goes without words too', async () => {
  const { shell, sent } = shellOf({ 'amx:cards:reply': (cardId) => ({ cardId, messages: [] }) });
  // One picture more than a reply may carry. As many as fit are taken in order, and the one left
  // over brings up the notice.
  const many = Array.from({ length: TURN_IMAGES_MAX + 1 }, (_, place) => picture(`p${place}`));
  shell().attachReplyImages('a', many);
  assert.equal(shell().replyImages.a?.length, TURN_IMAGES_MAX);
  assert.deepEqual(shell().replyNotices, { a: 'pictures-max' });
  // Sending by itself takes away just the notice about files in preparation, so this one has to be
  // dismissed for the notices to end up empty.
  shell().dismissReplyNotice('a');
  await shell().sendReply('a');
  const images = many.slice(0, TURN_IMAGES_MAX).map(({ name, mimeType, data }) => ({ name, mimeType, data }));
  // An empty text is allowed here because the pictures count as content. With pictures the reply
  // is an object that names its text and images.
  assert.deepEqual(sent('amx:cards:reply')[0]?.[1], { text: '', images });
  assert.deepEqual([shell().replyImages, shell().replyNotices], [{}, {}]);
});

test("a reply waits for its own card's files", async () => {
  const { shell, sent } = shellOf({ 'amx:cards:reply': (cardId) => ({ cardId, messages: [] }) });
  // Files in preparation are kept by card id, so this holds back `b` and lets the reply of `a`
  // out.
  addPending('b', [{ id: 'f', name: 'notes.txt' }]);
  for (const id of ['a', 'b']) {
    shell().setReplyDraft(id, 'words');
    await shell().sendReply(id);
  }
  assert.deepEqual([shell().replyDrafts, shell().replyNotices], [{ b: 'words' }, { b: 'files-preparing' }]);
  cancelPending('b', 'f');
  // Both calls start before either answer is there. The first marks the card as sending before it
  // waits, so the second returns at once. With the reply of `a` that makes two requests.
  await Promise.all([shell().sendReply('b'), shell().sendReply('b')]);
  assert.equal(sent('amx:cards:reply').length, 2, 'pressed twice, it goes once');
  assert.deepEqual(shell().replyNotices, {}, 'nothing is being prepared any more');
});

// All three ways stop before a press begins, so nothing is pending and no request goes out.
// Closing counts here because an ended card would send its field along; an ordinary one can be
// closed while files are prepared.
test('a choice and the press of a note wait for the files that go along', async () => {
  const ended = card('e', { actions: [], ended: { at: 1, by: 'crewmate' } });
  const { shell, home, shown } = shellOf({}, [card('a'), ended]);
  for (const id of ['a', 'e']) addPending(id, [{ id: 'f', name: 'notes.txt' }]);
  await shell().actOnCard('a', 'land');
  await shell().pressNote('e', true);
  await shell().closeCard('e', true);
  assert.deepEqual(
    home.asked.filter(([channel]) => channel.startsWith('amx:cards:')),
    [],
  );
  assert.deepEqual([shown(), shell().replyNotices], ['a', { a: 'files-preparing', e: 'files-preparing' }]);
  // The files in preparation would outlive this test's store, so they are cancelled for both
  // cards.
  for (const id of ['a', 'e']) cancelPending(id, 'f');
});

test('what was picked and typed in a card goes when it opens anew', () => {
  const { shell } = shellOf();
  shell().setCardAnswers('a', reading(['yes'], []));
  shell().setReplyDraft('a', 'words');
  // A new offer in the same life keeps both the picks and the words.
  shell().applyCards([card('a', { title: 'Revised', offerId: 'a-o2' }), card('b')]);
  assert.deepEqual([Object.keys(shell().cardAnswers), shell().replyDrafts], [['a'], { a: 'words' }]);
  // The picks go as soon as the card is missing from a snapshot, while the words wait for it to
  // open again.
  shell().applyCards([card('b')]);
  assert.deepEqual([shell().cardAnswers, shell().replyDrafts], [{}, { a: 'words' }]);
  // The card comes back after an absence, which counts as opening anew, and this is what empties
  // its field.
  shell().applyCards([card('a', { lifecycleId: 'a-2' }), card('b')]);
  assert.deepEqual(shell().replyDrafts, {});
});

test('a note waits in its field, can be worded anew, and takes its marked picture along', async () => {
  const { shell, sent } = shellOf({ 'amx:cards:reply': (cardId) => ({ cardId, messages: [] }) });
  const note = { id: 'n1', start: 0, key: 'k', kind: 'picture', excerpt: 'A window', comment: 'Why?' };
  const picture = { mimeType: 'image/jpeg', data: 'AAAA' };
  // `sent` is the picture that travels with the note. `source`, `size` and `number` stay in the
  // window.
  const marked = { source: 'data:', size: { width: 1, height: 1 }, number: 1, sent: picture };
  shell().togglePointAt('a');
  shell().pickAnnotation({ cardId: 'a', note, box: { top: 0, right: 0, bottom: 0, left: 0 } });
  shell().queueNote('a', note, marked);
  assert.deepEqual([shell().pointAtCard, shell().annotationPick], ['a', null]);
  // The same `id` replaces the note's wording and adds no second note. No picture is passed this
  // time, and the one marked before stays with the note.
  shell().queueNote('a', { ...note, comment: 'How?' });
  const pictures = Array.from({ length: TURN_IMAGES_MAX }, (_, place) => ({
    id: `${place}`,
    name: '',
    preview: '',
    mimeType: 'image/png' as const,
    data: 'BBBB',
  }));
  // The marked picture already takes one of the places, so one of these is left out although their
  // number alone is within the limit.
  shell().attachReplyImages('a', pictures);
  assert.equal(shell().replyNotices.a, 'pictures-max');
  assert.equal(hasRoomForPicture(shell(), 'a'), false);
  await shell().sendReply('a');
  const [, reply] = sent('amx:cards:reply')[0] ?? [];
  // Marked pictures are listed ahead of attached ones, so the note's picture is the first in the
  // reply.
  assert.partialDeepStrictEqual(reply, { notes: [{ ...note, comment: 'How?' }], images: [picture] });
  assert.deepEqual([shell().replyNotes, shell().markedPictures], [{}, {}]);
});

test("the captain writes under a card that somebody answers, and the app's own are answered by nobody", () => {
  // Each row lays its fields over a crewmate's card and says whether the captain may write under
  // it. A crewmate's card takes replies unless `replies` is false. The app's own takes none unless
  // a crewmate answers it, with corrections as the exception.
  const cases: readonly [string, Partial<Card>, boolean][] = [
    ['card-t1-ask', {}, true],
    ['card-t1-ask', { replies: false }, false],
    ['card-limit', { author: 'host' }, false],
    ['card-approval', { author: 'host', answeredBy: 'crewmate' }, true],
    // In words they can ask to keep a correction, or have it worded anew.
    ['card-correction-5', { author: 'host' }, true],
  ];
  for (const [id, fields, takes] of cases) assert.equal(cardTakesReplies(card(id, fields)), takes, id);
});

test('Save sends what the fields hold by a request of its own, and only what was kept leaves them', async () => {
  const values = [{ field: 's1', value: 'tr0ub4dor' }];
  let answer: { kept: boolean; words?: string } = { kept: false, words: 'Fill in every field first.' };
  const secretForm = { kind: 'fields', fields: [{ id: 's1', name: 'API key' }] } as const;
  const { shell, sent } = shellOf(
    {
      'amx:secrets:keep': () => {
        // The error quotes the typed value on purpose, to show that its message doesn't get into
        // the state.
        if (answer.words === 'lost') throw new Error(`"${values[0]?.value}" is refused.`);
        return answer;
      },
    },
    [card('a', { secretForm: { ...secretForm, fields: [...secretForm.fields] } })],
  );
  let cleared = 0;
  // The form's values are registered outside the store and read at the moment of the press.
  // `cleared` counts how often the fields were told to empty themselves, which must happen only
  // after the home has kept the values.
  const leave = offerSecretFields('a', { read: () => values, clear: () => (cleared += 1) });
  await shell().actOnCard('a', 'land');
  assert.deepEqual([shell().cardActionErrors.a, cleared], ['Fill in every field first.', 0]);
  answer = { kept: false, words: 'lost' };
  await shell().actOnCard('a', 'land');
  // The whole state is searched, not just the card's error, so the value may not turn up in any
  // other field either.
  assert.doesNotMatch(JSON.stringify(shell()), /tr0ub4dor/, 'a failure that quotes a value is not told');
  assert.equal(cleared, 0);
  answer = { kept: true };
  await shell().actOnCard('a', 'land');
  assert.deepEqual([shell().cardActionErrors.a, shell().pendingCardActions, cleared], [undefined, {}, 1]);
  assert.deepEqual(sent('amx:secrets:keep').at(-1), [{ pass: 'land', values }]);
  // A secret form's press never goes through the ordinary request to act, which would record it.
  assert.deepEqual(sent(), []);
  leave();
});

test('Bring sends the ticked rows, asks for one, and reads a file without any', async () => {
  const rows = [{ id: 's1', name: 'API_KEY' }];
  // Each row gives the form, the ticked rows and the number of requests. Rows with none ticked are
  // refused in the window. A form without rows has nothing to tick, so it goes out with an empty
  // list even though no picks were registered.
  const cases: readonly [Card['secretForm'], readonly string[] | undefined, number][] = [
    [{ kind: 'picks', rows }, [], 0],
    [{ kind: 'picks', rows }, ['s1'], 1],
    [{ kind: 'picks', rows: [] }, undefined, 1],
  ];
  for (const [secretForm, picked, times] of cases) {
    const { shell, sent } = shellOf({ 'amx:secrets:bring': () => ({ ok: true }) }, [
      card('a', { secretForm }),
    ]);
    const leave = picked && offerBringPicks('a', () => picked);
    await shell().actOnCard('a', 'land');
    assert.deepEqual(
      sent('amx:secrets:bring'),
      Array.from({ length: times }, () => [{ pass: 'land', picked: picked ?? [] }]),
    );
    // An error and a request exclude each other: the card has words exactly when nothing was sent.
    assert.equal(shell().cardActionErrors.a === undefined, times === 1);
    leave?.();
  }
});
