/*
 * Follows the cards that crewmates emit: how their pictures outlive the working copy, how replies
 * and choices reach the crewmate, and what becomes of them when a task closes. Card ids are built
 * from the task and the crewmate's own id, so cover on t1 becomes card-t1-cover. The model server
 * is scripted throughout, and a held request lets a test look at a card while the crewmate has yet
 * to answer.
 */
import assert from 'node:assert/strict';
import { readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { renderWake } from '../src/core/wakes/renderWake.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { untilInFrame } from './standins/frameDocuments.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { JPEG, MP4, WEBP } from './standins/smallMedia.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
const CARD = 'card-t1-cover';
/**
 * A part taken from the app's own resources, so the map is tested with the markup that the runbook
 * really holds.
 */
const MAP_PART = join(
  import.meta.dirname,
  '../resources/runbooks/architecture/advanced-architecture/map.html',
);
/**
 * Two plain pictures, a film with its poster, and the map. The replacement depends on the exact
 * text data-map> in the part; if that changed, it would quietly do nothing and the map would have
 * no source.
 */
const BODY = `<p>The cover opens in one step.</p>
<figure class="amx-pictures"><img src="shots/a.jpg" alt="Closed"><img src="shots/b.webp" alt="Open"></figure>
<figure data-amx-demo="shots/demo.mp4"><img src="shots/poster.png" alt="It opens"></figure>
${readFileSync(MAP_PART, 'utf8').replace('data-map>', 'data-map src="shots/map.json">')}`;
const MAP = {
  maps: { src: { boxes: [{ name: 'cover' }, { name: 'hinge' }], links: [{ from: 'cover', to: 'hinge' }] } },
};
/** 64 × 36, all black. */
const POSTER =
  'iVBORw0KGgoAAAANSUhEUgAAAEAAAAAkAQAAAAARdwE/AAAADUlEQVQY02NgGAWUAgABRAABLp9H3gAAAABJRU5ErkJggg==';

/**
 * Base64 carries the bytes through a shell command unharmed. The folder shots must exist first.
 */
const write = (name: string, base64: string) => `echo ${base64} | base64 -d > shots/${name}`;

async function crewHome(t: TestContext) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.core.dispose());
  return { server, home };
}

test("a crewmate's card shows its pictures and its map when its working copy is gone, and brings back what the captain says", async (t) => {
  const { server, home } = await crewHome(t);
  const { tasks, cards } = home.core.services;
  const files = {
    'a.jpg': JPEG,
    'b.webp': WEBP,
    'demo.mp4': MP4,
    'poster.png': Buffer.from(POSTER, 'base64'),
    'map.json': Buffer.from(JSON.stringify(MAP)),
  };
  const shoot = Object.entries(files).map(([name, bytes]) => write(name, bytes.toString('base64')));
  const actions = [{ id: 'keep', label: 'Keep it', default: true }];
  const card = { id: 'cover', title: 'The cover opens', body: BODY, actions };
  // The files are written in one call and the card is emitted in the next, since its body refers
  // to them.
  server.answer(
    { calls: [{ name: 'bash', args: { command: ['mkdir shots', ...shoot].join(' && ') } }] },
    { calls: [{ name: 'emit_card', args: card }] },
    'The cover opens.',
  );
  await home.commission('t1', 'Open the cover.', repository(join(folder, 'cover'), { a: 'a' }));
  await home.until(() => home.activity('t1') === 'idle');
  const shown = cards.shown(CARD);
  // Three pictures are kept: the map's data is not among them, and the film stands under its
  // poster, whose width is the 64. On failure the assertion prints the last turn, which is the
  // tool's answer to the card.
  assert.deepEqual(
    shown?.pictures?.map(({ width, demo }) => [width, demo?.kind]),
    [
      [8, undefined],
      [8, undefined],
      [64, 'mp4'],
    ],
    server.requests.at(-1)?.turns.at(-1)?.text,
  );
  const { worktreeDir = '' } = tasks.get('t1') ?? {};
  // With the folder moved away, the pictures and the map have to come from what was kept when the
  // card was emitted.
  renameSync(worktreeDir, `${worktreeDir}-gone`);
  const drawn: unknown[] = [];
  const allDrawn = Promise.withResolvers<void>();
  const { press } = await openWindow(t, home, {
    'amx:cards:picture': async (name: string) => {
      const picture = await home.core.dispatch('amx:cards:picture', [name]);
      // push returns the new length, so the third picture resolves the promise. A picture that is
      // missing counts too, and then shows up as undefined in the comparison.
      if (drawn.push(picture?.contentType) === 3) allDrawn.resolve();
      return picture;
    },
  });
  await allDrawn.promise;
  // Sorted, because the page may ask for its pictures in any order.
  assert.deepEqual(drawn.sort(), ['image/jpeg', 'image/png', 'image/webp']);
  // Two items for the two boxes of the map, cover and hinge.
  await untilInFrame('.map-drawing', "document.querySelectorAll('.map-item').length === 2");
  // Put back before the crewmate is spoken to, as its next turns need the working copy.
  renameSync(`${worktreeDir}-gone`, worktreeDir);

  // Held first, so that the card can be seen waiting for an answer before the crewmate gives one.
  const question = server.hold();
  await home.core.dispatch('amx:cards:reply', [CARD, 'Does it close again?']);
  assert.equal(cards.shown(CARD)?.awaiting, 'answer');
  const asked = (await question.asked).turns.at(-1)?.text ?? '';
  assert.match(
    asked,
    /The user replied under your card "The cover opens" \(card-t1-cover\):\nDoes it close again\?/,
  );
  // The crewmate learns the message's number only from this text, and its answer has to name it.
  // Once it does, the card stops waiting.
  const [, message] = /It is message (\d+) there/.exec(asked) ?? [];
  const answer = { card_id: 'cover', text: 'It does.', answers_message: Number(message) };
  question.release({ calls: [{ name: 'reply_in_thread', args: answer }] });
  await home.until(() => home.activity('t1') === 'idle' && cards.shown(CARD)?.awaiting === undefined);
  assert.deepEqual(
    cards.thread(CARD).messages.map(({ who, text }) => [who, text]),
    [
      ['captain', 'Does it close again?'],
      ['crewmate', 'It does.'],
    ],
  );

  const choice = server.hold();
  await press('Keep it');
  const chosen = (await choice.asked).turns.at(-1)?.text;
  assert.equal(chosen, `The user chose "Keep it" (keep) on your card "The cover opens" (${CARD}).`);
  choice.release('Kept.');
  await home.until(() => home.activity('t1') === 'idle');
  // A choice uses the card up, and nothing is left over for the crewmate to hear.
  assert.deepEqual([cards.has(CARD), home.core.services.inbox.allFor('t1')], [false, []]);
});

test('the captain reads a note, and its crewmate hears it, or accepts an answer, which ends its task', async (t) => {
  const { server, home } = await crewHome(t);
  const { tasks } = home.core.services;
  // Runs one whole task to idle: a card with the id a, then closing words, which makes two
  // requests. The marks are laid over the card's arguments.
  const show = async (id: string, deliverable: 'answer' | 'change', marks: object) => {
    server.answer(
      { calls: [{ name: 'emit_card', args: { id: 'a', title: 'It is 4', body: '', ...marks } }] },
      'It is 4.',
    );
    await home.commission(id, 'What is 2 + 2?', repository(join(folder, id), { a: 'a' }), undefined, {
      deliverable,
    });
    await home.until(() => home.activity(id) === 'idle');
  };
  const done = (id: string) => home.core.dispatch('amx:cards:note-done', [`card-${id}-a`, true]);
  await show('t1', 'answer', { answering: true });
  await done('t1');
  await home.until(() => tasks.get('t1')?.workspaceState === 'removed');
  // Accepting the answer closes the task without another word to the crewmate, so the count stays
  // at two.
  assert.deepEqual([tasks.get('t1')?.closedReason, server.requests.length], ['answered', 2]);
  await show('t2', 'change', {});
  // For an ordinary note the same action does start a turn, and the hold catches it.
  const heard = server.hold();
  await done('t2');
  const words = (await heard.asked).turns.at(-1)?.text ?? '';
  assert.match(
    words,
    /^Got it on your note "It is 4" \(card-t2-a\)\. Got it on an ordinary note acknowledges it/,
  );
  heard.release('Then I am done.');
  await home.until(() => home.activity('t2') === 'idle');
});

test('what is kept of the cards of a turn in which its task closes still reaches the captain', async (t) => {
  const { server, home } = await crewHome(t);
  const { tasks, cards } = home.core.services;
  const question = {
    id: 'q',
    title: 'Is it 5?',
    body: '',
    actions: [{ id: 'yes', label: 'Yes', default: true }],
  };
  // Both cards are emitted in one reply, and the hold after it keeps that turn open while the task
  // is closed.
  const emitted = [{ id: 'n', title: 'It was 4', body: '' }, question];
  server.answer({ calls: emitted.map((args) => ({ name: 'emit_card', args })) });
  const goesOn = server.hold();
  // Created without a crewmate, only so that t1 has a task to review. It is the one that hears the
  // answer later.
  tasks.create({ id: 'built', title: 'Build it', prompt: '', repoId: null, startPolicy: 'on-request' });
  const review = { kind: 'review', review_of: 'built' } as const;
  await home.commission('t1', 'Look at it.', repository(join(folder, 'late'), { a: 'a' }), undefined, review);
  await goesOn.asked;
  assert.equal(cards.shown('card-t1-n')?.awaiting, 'close-out');
  tasks.close('t1', { status: 'done', reason: 'finished', actor: 'captain' });
  await home.until(() => tasks.get('t1')?.workspaceState === 'removed');
  // Before the close the note was waiting for 'close-out'. Afterwards neither card waits, and both
  // carry an offer's id. A card that is missing fails under its own name.
  for (const id of ['card-t1-n', 'card-t1-q']) {
    const { awaiting, offerId } = cards.shown(id) ?? assert.fail(id);
    assert.deepEqual([awaiting, typeof offerId], [undefined, 'string'], id);
  }
  // The question was about that work, so its crewmate hears the answer.
  await home.core.dispatch('amx:cards:act', ['card-t1-q', 'yes', 'chrome']);
  const [told = assert.fail()] = home.core.services.inbox.allFor('built');
  assert.match(renderWake(told), /The user chose "Yes"/);
});
