/*
 * Checks how cards hand over the browser of a task, first when a card is put together and then
 * when it is pressed. handoffActions and withBrowser settle the buttons and the attachment, and
 * CardBrowserClicks carries out the presses. The browsers are stubs that read local variables at
 * each call, so a test changes the situation by assigning to them between steps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TaskBrowserFact } from '../../shared/browser/taskBrowser.ts';
import type { CardAction } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import type { TaskBrowserOutcome } from '../../shared/channels/browser.ts';
import { type BrowsersOfCards, handoffActions, withBrowser } from './cardBrowserActions.ts';
import { type BrowsersOfClicks, CardBrowserClicks } from './cardBrowserClicks.ts';
import type { CardClick } from './cardClick.ts';

const HANDLE = { session: 's', generation: 2 };
const OFFER = { site: 'shop.example', savedAt: 1 };
const LEAVE: CardAction = { id: 'leave', label: 'Leave waiting' };
const SIGN_IN: CardAction = { id: 'sign-in', label: 'Sign in', default: true };
const CARD = { title: 'Sign in', body: '', actions: [LEAVE, SIGN_IN] };

test('a request leads with the captain’s own hands, and offers a kept sign-in beside them', () => {
  // Writes each action as one line, so that order, label, default and effect are compared
  // together. An action without an open effect gets no last word.
  const read = (...of: Parameters<typeof handoffActions>) =>
    handoffActions(...of).map(({ id, label, default: first, effect }) =>
      [id, label, first && 'first', effect?.kind === 'open' && (effect.savedSignIn ? 'lends' : 'takes')]
        .filter(Boolean)
        .join(', '),
    );
  assert.deepEqual(read([LEAVE, SIGN_IN], true, undefined), [
    'leave, Leave waiting',
    'sign-in, Sign in, first, takes',
  ]);
  // The input order is turned round here: the card's other action comes before the sign-in
  // wherever it stood.
  assert.deepEqual(read([SIGN_IN, LEAVE], true, OFFER), [
    'leave, Leave waiting',
    'sign-in, Sign in, first, takes',
    'use-saved-sign-in, Use your sign-in for shop.example, lends',
  ]);
  // Once the kept sign-in has failed, its retry moves ahead and the manual one is relabelled, yet
  // the manual one stays the default.
  assert.deepEqual(read([LEAVE, SIGN_IN], true, { ...OFFER, failedAt: 2 }), [
    'leave, Leave waiting',
    'use-saved-sign-in, Try the kept sign-in again, lends',
    'sign-in, Sign in myself, first, takes',
  ]);
  // With no action to build on, one that takes control is added under the same id.
  assert.deepEqual(read([], false, undefined), ['sign-in, Take control, first, takes']);
});

test('a card reaches for the browser that its task has, and pauses none that is gone', () => {
  const asked: unknown[] = [];
  let fact: TaskBrowserFact | undefined;
  const browsers: BrowsersOfCards = {
    fact: () => fact,
    requestHelp: (...request) => {
      asked.push(request);
      // Gives a handle only while there is a fact, so a task without a browser is refused after
      // the request was made.
      return fact && HANDLE;
    },
    savedSignInFor: () => undefined,
  };
  const emit = (browser: NonNullable<Parameters<typeof withBrowser>[1]['browser']>) =>
    withBrowser('t', { ...CARD, browser }, browsers).attachment;
  const handoff = { after: 'order', signIn: true } as const;
  assert.throws(() => emit({ handoff }), /^Error: Card refused: this task has no browser to hand over\.$/);
  fact = { ...HANDLE, state: 'stopped', site: 's', url: '', stopped: 'idle', at: 1 };
  assert.throws(() => emit({ handoff }), /browser has stopped, so there is nothing to hand over/);
  // The count is still the one from the first refusal: a stopped browser is recognised from its
  // fact, before any help is requested.
  assert.equal(asked.length, 1, 'a stopped one is not asked');
  // A button that merely shows the browser is allowed on a stopped one, since it hands nothing
  // over.
  assert.deepEqual(emit({ button: 'See it' }), { kind: 'browser', label: 'See it', taskId: 't', ...HANDLE });
  assert.deepEqual(emit({ page: 'a.html' }), { kind: 'page', taskId: 't', path: 'a.html' });
  fact = { ...HANDLE, state: 'open', site: 's', url: '', title: '', size: { width: 800, height: 600 } };
  const attachment = emit({ handoff });
  // Narrows the type as well as checking that the handoff was kept.
  assert(attachment?.kind === 'browser' && attachment.handoff);
  assert.deepEqual(asked.at(-1), ['t', handoff]);
});

test('taking the browser leaves its card up, and a kept sign-in answers it only once it was lent', async () => {
  let isOpen = true;
  let outcome: TaskBrowserOutcome = { ok: true };
  const steered: (string | undefined)[] = [];
  const told: string[] = [];
  let withdrawn = 0;
  const browsers: BrowsersOfClicks = {
    session: 's',
    isOpen: () => isOpen,
    takeControl: async () => outcome,
    grantSavedSignIn: async () => outcome,
    withdrawHelp: () => {
      withdrawn += 1;
    },
  };
  const clicks = new CardBrowserClicks({
    browsers,
    steer: ({ gone }) => {
      steered.push(gone);
      return {};
    },
    taskTitle: () => 'The shop',
    tell: (text) => told.push(text),
  });
  const card = (session = 's') =>
    ({
      ...{ id: 'c', author: 'crewmate', priority: 1, title: 'T', meta: '', body: '', actions: [] },
      ...{ status: 'ready', createdAt: 1 },
      attachment: { kind: 'browser', label: 'L', taskId: 't', session, generation: 2, handoff: true },
    }) satisfies Card;
  const click = (savedSignIn?: true, session?: string): CardClick => ({
    ...{ card: card(session), by: 'captain' },
    action: { ...SIGN_IN, effect: { kind: 'open', target: 'browser', ...(savedSignIn && { savedSignIn }) } },
    sent: { answers: [], notes: [], images: [], files: [], fileWords: '' },
  });
  const press = async (...of: Parameters<typeof click>) => {
    // A click answers either at once or with a first step still to run, and this brings both to
    // one result.
    const answer = clicks.click(click(...of));
    return 'first' in answer ? answer.first() : answer;
  };
  const taken = await press();
  // Taking control must not answer the card, so the outcome stays and carries the handle for the
  // window to open.
  assert('stays' in taken);
  assert.deepEqual(taken.effect?.browser, { taskId: 't', cardId: 'c', ...HANDLE });
  // No stays here: the sign-in was lent, so the card counts as answered.
  assert.deepEqual(await press(true), {});
  outcome = { ok: false, text: 'None is kept.' };
  // A failed loan keeps the card up and tells why, whereas failing to take control, below,
  // rejects.
  assert.deepEqual(await press(true), { stays: true });
  assert.match(told[0] ?? '', /not used for "The shop": None is kept\. Its browser is still paused/);
  await assert.rejects(press(), /None is kept/);
  // The browser is still there, so the steer has no gone reason, and the request for help is
  // withdrawn once afterwards has run.
  await clicks.steer(click()).afterwards?.();
  assert.deepEqual([steered.splice(0), withdrawn], [[undefined], 1]);
  // The outcome is still a failure, so these presses would reject or stay if they tried the
  // browser. They steer instead: a closed browser gives stopped, and a card from another session
  // gives quit, even with a kept sign-in.
  isOpen = false;
  await press();
  await press(true, 'an earlier run');
  assert.deepEqual(steered, ['stopped', 'quit']);
});
