import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../test/standins/standInHome.ts';
import type { ConversationRound } from '../../../shared/records/conversation.ts';
import { EMPTY_FIRST_RUN } from '../../../shared/records/firstRun.ts';

/** Forty rounds of the past, and what the window hears while it is open. */
const past: ConversationRound[] = Array.from({ length: 40 }, (_, place) => {
  // Round 0 falls on time 0, for which neither a time nor a day heading is drawn. The others
  // follow a second apart up to 39_000, and the tests send from 50_000 onwards.
  const said = { id: `ask-${place}`, askId: `ask-${place}`, at: 1_000 * place, sentAt: 1_000 * place };
  return { kind: 'message', ...said, you: `Message ${place}`, reply: { text: `Reply ${place}` } };
});
/**
 * Compared whole in the last test, so a link opened by any earlier one would show there.
 */
const openedPages: string[] = [];
const answers: HomeAnswers = {
  'amx:app:open-external': (address) => {
    openedPages.push(address);
    return { ok: true };
  },
  'amx:app:first-run': () => EMPTY_FIRST_RUN,
  'amx:app:fence': () => ({ ok: true }),
  'amx:converse': () => ({ ok: true }),
  'amx:cards:list': () => [],
  'amx:conversation:last-turn': () => null,
  'amx:conversation:state': () => ({ busy: false }),
  'amx:conversation:thread': ({ limit, before }) => {
    // Pages backwards and leaves out the round named by `before`. With 40 rounds and a limit of
    // 15, the first read gives places 25 to 39; before 'ask-25' gives 10 to 24; before 'ask-10'
    // gives 0 to 9 with `more` false, as 10 is not above 15.
    const end = before === undefined ? past.length : past.findIndex(({ id }) => id === before);
    return { rounds: past.slice(Math.max(0, end - limit), end), more: end > limit };
  },
};
const stage = new PageStage(CALM, answers);
const opened = stage.open('window');
after(() => stage.close());

/**
 * The strip may hold older and leaving rounds as well; the newest is the one with neither mark.
 */
const NEWEST = 'document.querySelector(".last-turn-round:not([data-older], [data-leaving])")';
const PAGE = 'document.querySelector("[data-conversation]")';
const SCROLLER = 'document.querySelector(".conversation-scroller")';
const SAID = 'document.querySelector("[data-last-turn] + [role=status]").textContent';

test('a message is followed on the strip from its sending to its answer, which is said once', async () => {
  const { window, person, until } = await opened;
  await until(`${NEWEST}?.textContent.includes('Reply 39')`);
  assert.equal(await person.read(SAID), '', 'what was answered long ago is not said');

  const said = { askId: 'ask-new', sentAt: 50_000 };
  // Added before the event is pushed, so that a thread read which follows it finds the round.
  past.push({
    kind: 'message',
    id: said.askId,
    at: said.sentAt,
    ...said,
    you: 'New',
    reply: null,
    waiting: true,
  });
  window.push('amx:event', { type: 'user_turn', text: 'New', ...said });
  window.push('amx:event', { type: 'steerwright_state', busy: true });
  await until(`${NEWEST}.textContent.includes('Working…')`);
  await until(`document.querySelectorAll('.last-turn-round[data-older]').length === 1`);
  assert.equal(await person.read(`${NEWEST}.querySelectorAll('button, a, [tabindex]').length`), 0);

  // The round in `past` keeps its null reply, so 'Done' can come from this event alone.
  window.push('amx:event', { type: 'steerwright_reply', text: 'Done', askId: said.askId });
  window.push('amx:event', { type: 'steerwright_state', busy: false });
  await until(`${NEWEST}.querySelector('button')?.textContent === 'Done'`);
  await until(`!${NEWEST}.textContent.includes('Working…')`);
  assert.equal(await person.read(`${NEWEST}.querySelectorAll('button').length`), 1);
  assert.equal(await person.read(SAID), 'Done');
});

test('a press on a round opens the conversation there, and earlier rounds come in without a jump', async () => {
  const { person, until } = await opened;
  // 'New' from the test before is the newest round, which makes Message 39 the older one on the
  // strip.
  await person.click('.last-turn-round[data-older] .last-turn-bubble');
  await until(`${PAGE}?.querySelector('[data-opened-at]')?.textContent.includes('Message 39')`);
  const isInView = `(() => {
    const round = ${PAGE}.querySelector('[data-opened-at]').getBoundingClientRect();
    const room = ${SCROLLER}.getBoundingClientRect();
    return round.top >= room.top && round.bottom <= room.bottom;
  })()`;
  await until(isInView);
  await until(`document.querySelector('[data-last-turn]').inert`);

  // Whoever writes has begun to do something else: their growing message takes the page nowhere.
  await person.read(`(document.querySelector('textarea').focus(), ${SCROLLER}.scrollTop = -200)`);
  // Shift writes nothing, yet its keydown ends the hold in usePlace. Without it, the resize below
  // would centre the opened round again.
  await person.press('Shift');
  const topOf = (selector: string) => `${PAGE}.querySelector('${selector}').getBoundingClientRect().top`;
  // Measured from the scroller's top, so a move of the whole card does not count.
  const opened39 = `Math.round(${topOf('[data-opened-at]')} - ${topOf('.conversation-scroller')})`;
  const [height, top] = [await person.read(`${SCROLLER}.clientHeight`), await person.read(opened39)];
  const grow = (growth: string) =>
    person.read(`document.documentElement.style.setProperty('--prompt-growth', '${growth}')`);
  await grow('80px');
  await until(`${SCROLLER}.clientHeight === ${height} - 80`);
  // The card may still ease to its height by some pixels.
  assert(Math.abs(Number(await person.read(opened39)) - Number(top)) < 20);
  await grow('0px');

  // Places run from 0 at the foot down to clientHeight - scrollHeight at the oldest round: with
  // heights of 400 and 3000 that is -2600. Getting there makes readAhead ask for earlier rounds.
  await person.read(`${SCROLLER}.scrollTop = ${SCROLLER}.clientHeight - ${SCROLLER}.scrollHeight`);
  await until(`${PAGE}.textContent.includes('Message 0')`);
  await until(`!${PAGE}.textContent.includes('Reading earlier rounds…')`);
  const place = `${SCROLLER}.scrollTop`;
  // Rounds added above move the top further off while the place stays. If 3000 grows to 6000, the
  // top becomes -5600 and the reader is still at -2600; equal values would mean a jump to the top.
  assert.notEqual(
    await person.read(place),
    await person.read(`${SCROLLER}.clientHeight - ${SCROLLER}.scrollHeight`),
  );
});

test('the page comes back where it was, and shows its cards', async () => {
  const { window, person, until } = await opened;
  const card = {
    id: 'card-1',
    title: 'Merge it?',
    author: 'steerwright',
    priority: 30,
    meta: '',
    body: '',
  } as const;
  window.push('amx:cards', [
    {
      ...card,
      createdAt: 1,
      seen: true,
      status: 'ready',
      actions: [{ id: 'yes', label: 'Yes', default: true }],
    },
  ]);
  await until(`document.querySelector('[data-card-pager]')`);
  // The wheel event comes first because it ends the hold in usePlace, which could otherwise undo
  // the new place on a resize.
  await person.read(`(${SCROLLER}.dispatchEvent(new WheelEvent('wheel')), ${SCROLLER}.scrollTop = -1000)`);
  // Gives the key of the round under the middle of the scroller, or undefined when the middle
  // falls between rounds, hence the wait before it is kept.
  const read = `(() => {
    const { x, y, width, height } = ${SCROLLER}.getBoundingClientRect();
    return document.elementsFromPoint(x + width / 2, y + height / 2)
      .find((element) => element.dataset.round)?.dataset.round;
  })()`;
  await until(read);
  const before = await person.read(read);
  await person.read(`document.querySelector('[role=radiogroup] input:not(:checked)').click()`);
  await until(`${PAGE}.dataset.conversation === 'cards' && ${PAGE}.textContent.includes('Waiting on you')`);
  await person.read(`${PAGE}.querySelector('.conversation-card').click()`);
  await until(
    `document.querySelector('[data-stage-entry=shown] [data-card-title]')?.textContent === 'Merge it?'`,
  );
  // With its card gone the stack shows the conversation again, still in the cards view, which is
  // now empty.
  window.push('amx:cards', []);
  await until(`${PAGE}?.textContent.includes('No cards yet.')`);
  // Mounts the rounds anew. A kept visit makes ConversationRounds ignore the round it was opened
  // at, so the earlier place returns rather than Message 39.
  await person.read(`document.querySelector('[role=radiogroup] input:not(:checked)').click()`);
  await until(`${SCROLLER} && ${read} === ${JSON.stringify(before)}`);
});

test('whoever reads the newest round goes on reading at the foot as more is said', async () => {
  const { window, person, until } = await opened;
  await person.read(`(${SCROLLER}.dispatchEvent(new WheelEvent('wheel')), ${SCROLLER}.scrollTop = 0)`);
  const said = { id: 'ask-last', askId: 'ask-last', at: 60_000, sentAt: 60_000, you: 'One more' };
  past.push({ kind: 'message', ...said, reply: null, waiting: true });
  const last = `${PAGE}.querySelector('[data-round]:last-child')`;
  window.push('amx:event', { type: 'user_turn', text: 'One more', askId: 'ask-last', sentAt: 60_000 });
  await until(`${last}.textContent.includes('Working…')`);
  // Nine lines make the answer taller than the 'Working…' it replaces, so the content grows under
  // the reader.
  const words = Array.from({ length: 9 }, () => 'A long answer.').join('\n');
  window.push('amx:event', { type: 'steerwright_reply', text: words, askId: 'ask-last' });
  await until(`${last}.textContent.includes('A long answer.')`);
  // The place is counted from the foot, so staying there means exactly 0 whatever the height.
  assert.equal(await person.read(`${SCROLLER}.scrollTop`), 0);
});

test('what is sent shows, wherever the page was, and whoever reads further up is told of the answer', async () => {
  const { window, person, until } = await opened;
  const isAtFoot = `${SCROLLER}?.scrollTop === 0`;
  // -900 lies well beyond the 40 pixels within which a reader still counts as being at the foot.
  const readAbove = () =>
    person.read(`(${SCROLLER}.dispatchEvent(new WheelEvent('wheel')), ${SCROLLER}.scrollTop = -900, 0)`);
  const send = async () => {
    await person.read('document.querySelector("[data-message-field=main-message]").focus()');
    await person.press('x');
    await person.press('Enter');
    await until(isAtFoot);
  };
  await readAbove();
  await send();
  await readAbove();
  await person.read(`${PAGE}.querySelector('[role=radiogroup] input:not(:checked)').click()`);
  await until(`${PAGE}.dataset.conversation === 'cards'`);
  // Sent from the cards view this time, and it must still end at the foot of the rounds.
  await send();

  await readAbove();
  const button = `${PAGE}.querySelector('.conversation-newer button')`;
  await until(`${SCROLLER}.scrollTop < -800`);
  // Being further up is not enough for the button: no answer has come since the foot was last
  // seen.
  assert.equal(await person.read(button), null);
  const said = { askId: 'ask-above', sentAt: 70_000 };
  window.push('amx:event', { type: 'user_turn', text: 'From the phone', ...said });
  window.push('amx:event', { type: 'steerwright_reply', text: 'Here.', askId: said.askId });
  await until(button);
  await person.click('.conversation-newer button');
  // Reaching the foot marks the newest answer as seen, which takes the button away.
  await until(`${isAtFoot} && ${button} === null`);
});

test('an answer is drawn with its code, lists and links, and loads nothing', async () => {
  const { window, person, until } = await opened;
  // The fence holds markup that must stay text, the image line holds addresses that must not load,
  // and twenty columns make a table wider than the page.
  const text = [
    'Here is **the plan** for `tides.ts`:',
    '1. Read the [table](https://a.example/tides)\n   - *twice* a day',
    '```ts\nexport const tides = [1, 2]; // <b>no</b>\n```',
    '![pixel](https://a.example/p.png) <img src="https://a.example/q.png" onerror="window.ran = 1">',
    `| ${'Tide | '.repeat(20)}\n|${'---|'.repeat(20)}`,
  ].join('\n\n');
  const said = { askId: 'ask-how', sentAt: 80_000 };
  past.push({ kind: 'message', id: said.askId, at: said.sentAt, ...said, you: 'How?', reply: { text } });
  window.push('amx:event', { type: 'user_turn', text: 'How?', ...said });
  window.push('amx:event', { type: 'steerwright_reply', text, askId: 'ask-how' });
  const answer = `${PAGE}.querySelector('[data-round]:last-child .conversation-words')`;
  await until(`${answer}?.querySelector('pre')`);
  // Links are drawn as spans with a role, so even `a` has to count 0 under `loads`. The two scroll
  // values show that the wide table scrolls in its own box and does not widen the answer.
  const read = `({
    code: getComputedStyle(${answer}.querySelector('pre > code')).fontFamily.includes('Mono'),
    marks: ${answer}.querySelectorAll('strong, em, :not(pre) > code, [role=link], li > ul').length,
    loads: ${answer}.querySelectorAll('img, a, b, script, iframe').length,
    scrolls: [${answer}.querySelector('.answer-table'), ${answer}].map((part) => part.scrollWidth > part.clientWidth),
  })`;
  assert.deepEqual(await person.read(read), {
    code: true,
    marks: 7,
    loads: 0,
    scrolls: [true, false],
  });
  await person.click('.conversation-words [role=link]');
  // What the page asked for has come by the time that it answers.
  await person.read('0');
  assert.deepEqual(openedPages, ['https://a.example/tides']);
  // A picture is written only when PICTURES names a folder.
  if (process.env.PICTURES) writeFileSync(`${process.env.PICTURES}/answer.png`, await person.picture());
});
