/*
 * Opens one card in three windows that share a single core and checks that picks and typed words
 * made in one appear in the others. The core's events are pushed to all three windows, and their
 * calls go back to that core, with the draft calls counted on the way. The test covers a failed
 * save, typing in two windows, and a reload straight after typing. At the end the third window,
 * where nobody picked or wrote anything, sends the answers. The steps build on one another, so the
 * expected text and counts are sums of what came before.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CORE_INVOKE_CHANNELS } from '../src/shared/ipc.ts';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { CALM, PageStage, type ShownPage } from './standins/page.ts';
import type { HomeAnswers } from './standins/standInHome.ts';
import { testCore } from './standins/testCore.ts';

const CARD = 'card-zw-release';
/**
 * None of the choices is checked, so a question made here starts as open and the card counts 0
 * answers.
 */
const ask = (name: string, ...values: readonly string[]) =>
  `<fieldset><legend>${name}?</legend>${values
    .map((value) => `<label><input type="radio" name="${name}" value="${value}"> ${value}</label>`)
    .join('')}</fieldset>`;
const SHOWN = `document.querySelector('[data-entry-id="${CARD}"]')`;
const FIELD = `${SHOWN}?.querySelector('[data-message-field=reply]')`;
const COUNT = `${SHOWN}?.querySelector('[data-card-questions]')?.textContent`;
const BODY = `${SHOWN}?.querySelector('[data-card-body] iframe')`;
/**
 * Unlike the others, this has no optional step after the card and throws while the card is absent.
 * Where it is waited for, a test of the drawn card comes first.
 */
const GO_ON = `[...${SHOWN}.querySelectorAll('[data-card-actions] button')].find((each) => each.textContent.startsWith('Go on'))`;

const settled = (ms = 400) => new Promise((resolve) => setTimeout(resolve, ms));

test('one card is answered from three windows, and what each holds is never lost', async (t) => {
  const core = await testCore(t);
  const { cards } = core.services;
  // The id stays the same, so raising again while the card is up revises it and does not add a
  // second one.
  const raise = (body: string) =>
    cards.put({
      id: CARD,
      author: 'steerwright',
      priority: 30,
      title: 'Release it?',
      meta: 'steerwright',
      body,
      actions: [{ id: 'go', label: 'Go on', default: true }],
    });
  raise(ask('when', 'today', 'tomorrow') + ask('where', 'everywhere', 'here'));

  const drafts: unknown[] = [];
  let fails = false;
  const answers: HomeAnswers = {
    ...Object.fromEntries(
      CORE_INVOKE_CHANNELS.map((channel) => [
        channel,
        (...args: readonly unknown[]) => {
          if (channel === 'amx:cards:draft') {
            // Recorded before the failure is thrown, so a draft that could not be saved still
            // counts as sent.
            drafts.push(args);
            if (fails) throw new Error('The disk is full.');
          }
          return Reflect.apply(core.dispatch, undefined, [channel, args]);
        },
      ]),
    ),
    'amx:app:fence': () => ({ ok: true }),
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
  };
  const stages = Array.from({ length: 3 }, () => new PageStage(CALM, answers));
  for (const stage of stages) t.after(() => stage.close());
  const [one, two, three] = await Promise.all(stages.map((stage) => stage.open('window')));
  if (!one || !two || !three) return assert.fail('three windows');
  const pages = [one, two, three];
  // Without this the windows would not hear of one another, as the core's events reach them by no
  // other way here.
  core.events.subscribe((channel, payload) => {
    for (const { window } of pages) window.push(channel, payload);
  });
  const everywhere = (expression: string) => Promise.all(pages.map(({ until }) => until(expression)));
  /** Picks the first answer of the first open question, to which a press that lacks one leads. */
  const pick = async ({ person, until }: ShownPage) => {
    await until(`${SHOWN}?.querySelector('[data-drawn=true]') && !${GO_ON}.disabled`);
    await settled();
    // Go on does not send while a question is open. It moves the focus into the card's body, where
    // the space then checks the choice that has it.
    await person.read(`${GO_ON}.click()`);
    await until(`document.activeElement === ${BODY}`);
    await settled();
    await person.press(' ');
  };

  await everywhere(`${COUNT}?.startsWith('0 of 2')`);
  await settled(1_000);
  assert.deepEqual(drafts, [], 'looking at a card changes nothing');
  await pick(one);
  await everywhere(`${COUNT}?.startsWith('1 of 2')`);
  // The second window is led to the second question because the first is already answered there,
  // by the pick made in the other window.
  await pick(two);
  await everywhere(`${COUNT}?.startsWith('2 of 2')`);

  const write = (page: ShownPage, words: string) =>
    page.person.read(`(() => {
      const field = ${FIELD};
      field.focus();
      field.setSelectionRange(field.value.length, field.value.length);
      document.execCommand('insertText', false, ${JSON.stringify(words)});
    })()`);
  // The save of "Not " fails, but the window keeps the words. The next save carries the whole
  // field, so the others get "Not before " and not just the last word.
  fails = true;
  await write(two, 'Not ');
  await settled(1_000);
  fails = false;
  await write(two, 'before ');
  await everywhere(`${FIELD}?.value === 'Not before '`);
  // The second window still has the focus in its field, so the new word must not change the text
  // under the captain's hands. It comes in once the field is left.
  await write(one, 'noon');
  await settled(1_000);
  assert.equal(await two.person.read(`${FIELD}.value`), 'Not before ', 'the captain is still in that field');
  await two.person.read(`${FIELD}.blur()`);
  await two.until(`${FIELD}.value === 'Not before noon'`);
  await write(one, ', please');
  // Comes with no pause after the typing, so words that were not yet saved have to survive the
  // reload.
  await one.window.reload();
  await everywhere(`${FIELD}?.value === 'Not before noon, please'`);
  await everywhere(`${COUNT}?.startsWith('2 of 2')`);
  await settled(1_000);
  // The count is taken after a second of rest and compared after a longer one, to show that
  // windows do not answer one another's updates with new drafts.
  const sent = drafts.length;
  await settled(1_500);
  assert.equal(drafts.length, sent, 'once nobody types, nothing goes out');

  // A revision recommends an answer: that is no answer of the captain's.
  raise(
    ask('when', 'today', 'tomorrow') +
      ask('where', 'everywhere', 'here') +
      ask('how', 'slowly').replace('type=', 'checked type='),
  );
  // The earlier two answers survive the revision, and the choice that comes checked counts as the
  // third.
  await everywhere(`${COUNT}?.startsWith('3 of 3')`);
  await settled(1_000);
  assert.equal(drafts.length, sent);

  // Sent from the window that took no part, so the answers must be the shared ones. The
  // recommended choice goes along with changed as false, which keeps it apart from the captain's
  // picks.
  await three.person.read(`${GO_ON}.click()`);
  await everywhere(`!${SHOWN}`);
  const choice = core.services.cardStore.observations(CARD).find(({ kind }) => kind === 'action');
  assert.partialDeepStrictEqual(choice?.payload, {
    carried: {
      answers: [
        { name: 'when', values: ['today'], changed: true },
        { name: 'where', values: ['everywhere'], changed: true },
        { name: 'how', values: ['slowly'], changed: false },
        { name: 'anything_else', values: [], changed: true, written: 'Not before noon, please' },
      ],
    },
  });
  // The same id after the card was answered starts over: the old pick of today and the old words
  // must not come back.
  raise(ask('when', 'today', 'tomorrow'));
  await everywhere(`${COUNT}?.startsWith('0 of 1') && ${FIELD}.value === ''`);
});
