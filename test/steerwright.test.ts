/*
 * Puts a real home before a scripted model server and checks what the captain sees, what the model
 * reads and what the record keeps, through failures, restarts and a kill. A test queues answers
 * with `answer` before it speaks, or holds a request to act while a turn is running. It then waits
 * for a number of ended turns, counted from that home's start, before it looks at cards, rounds,
 * tasks and inbox. Homes on the same folder share a record, so a later one shows what outlived the
 * earlier.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { EMOTE_SHOWN } from '../src/core/steerwright/tools/appEmote.ts';
import { STEERWRIGHT_RECIPIENT } from '../src/core/storage/inbox/recipients.ts';
import { type ModelAnswer, ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const FAILURE_CARD = 'card-zw-turn-failure';
/**
 * Shaped like an API key and put into the server's error messages, so that the tests can look for
 * it wherever such a message might be kept.
 */
const KEY = 'sk-live1234567890abcdefghij';

async function modelServer(t: TestContext): Promise<ModelServer> {
  const server = await ModelServer.start();
  // Makes the server speak the plain dialect; the last test turns this on again to check the other
  // one.
  server.isOllama = false;
  t.after(() => server.close());
  return server;
}

async function startHome(t: TestContext, folder: string, endpoint?: string): Promise<TalkingHome> {
  // Without an endpoint the home has to find its model in the folder's record, which is what the
  // restart tests rely on.
  const home = await TalkingHome.start(folder, endpoint);
  t.after(() => home.core.dispose());
  return home;
}

/** What the captain said in the newest request, as the model read it. */
function captainsWords({ requests }: ModelServer): string {
  // Drops all that stands before the first `[user]` mark: `context[user]\nhello` gives `hello`.
  // With no mark, or no request yet, the result is empty. Several marked messages are joined with
  // nothing between them.
  return requests.at(-1)?.turns.at(-1)?.text.split('[user]\n').slice(1).join('') ?? '';
}

test('a failure says what happened, and Retry serves the message once, until it is answered', async (t) => {
  const server = await modelServer(t);
  const refusal = (status: number, message: string, headers = {}) => ({
    status,
    headers,
    body: { error: { message } },
  });
  const cases: readonly (readonly [ModelAnswer, RegExp])[] = [
    [refusal(429, 'Rate limit reached', { 'retry-after': '7200' }), /allowance is used up/],
    [refusal(500, `no luck with ${KEY}`), /fault of its own/],
    [{ text: ['Half ', 'an ', 'answer'], breaksOff: true }, /connection dropped/],
  ];
  const folder = testFolder(t);
  const home = await startHome(t, folder, `${server.url}/v1`);
  // Each case takes two turns, the failed one and its retry, so the case at place 2 waits for
  // turns 5 and 6.
  for (const [place, [answer, words]] of cases.entries()) {
    // Both answers are queued before the message is sent: the failure meets the message, and `All
    // well.` meets the retry.
    server.answer(answer, 'All well.');
    await home.say(`hello ${place}`);
    await home.turnsEnded(2 * place + 1);
    const [card, ...others] = home.cards;
    // The leftover cards are compared too, so a failure that raised a second card would be caught.
    assert.deepEqual([card?.id, card?.title, others], [FAILURE_CARD, 'Your steerwright hit a problem', []]);
    assert.match(card?.body ?? '', words);
    const [failed] = (await home.rounds()).slice(-1);
    assert.match(JSON.stringify(failed), words);
    const [question] = home.core.services.tasks.list().filter(({ title }) => title === `hello ${place}`);
    assert.match(question?.outcome ?? '', /^hit a problem: /);

    await home.press(FAILURE_CARD, 'retry-steerwright');
    await home.turnsEnded(2 * place + 2);
    // The retry carries the message alone, without a second copy from the failed turn.
    assert.equal(captainsWords(server), `hello ${place}`);
    const [answered] = (await home.rounds()).slice(-1);
    // If the round is not a message, the left side is `false` and the comparison fails.
    assert.deepEqual(answered?.kind === 'message' && answered.reply, {
      text: 'All well.',
      eligibility: 'completed',
    });
    assert.equal(home.core.services.tasks.get(question?.id ?? '')?.outcome, 'All well.');
    // The answer clears both the card and the inbox, so nothing is left to be served again.
    assert.deepEqual([home.cards, home.core.services.inbox.allFor(STEERWRIGHT_RECIPIENT)], [[], []]);
  }
  // Three cases make six requests. More would mean that something was tried again without a press.
  assert.equal(server.requests.length, 2 * cases.length);
  const { turns = [] } = server.requests.at(-1) ?? {};
  assert.equal(turns.filter(({ role }) => role === 'user').length, cases.length, 'failed words are not kept');
  assert.equal(home.core.services.tasks.list().length, cases.length, 'a message is filed once');
  await home.core.dispose();
  // The database is read after the home is disposed, along with files beside it that share its
  // name's beginning. As `latin1` each byte becomes one character, so the key can be found within
  // binary data.
  for (const file of readdirSync(folder)) {
    if (!file.startsWith('steerwright.db')) continue;
    assert.equal(readFileSync(join(folder, file), 'latin1').includes(KEY), false, file);
  }
  assert.equal(JSON.stringify(home.events).includes(KEY), false);
});

test('the steerwright looks up what was asked before, in the record and by its key', async (t) => {
  const server = await modelServer(t);
  const home = await startHome(t, testFolder(t), `${server.url}/v1`);
  server.answer('The moon pulls.');
  await home.say('what is a tide?');
  await home.turnsEnded(1);
  const { key } = home.core.services.tasks.list()[0] ?? assert.fail();
  const look = (args: object) => ({ calls: [{ name: 'tasks', args: { ...args } }] });
  // Three lookups and the closing words are four requests but one turn. The misspelt `staus` must
  // be refused by name, not ignored, since the model would otherwise take an unfiltered list for a
  // filtered one.
  server.answer(look({ text: 'TIDE', staus: 'done' }), look({ text: 'TIDE' }), look({ key }), 'The moon.');
  await home.say('what did I ask of tides?');
  await home.turnsEnded(2);
  // The result of showing an emote is also a tool turn; it is left out so that the three lookups
  // can be taken by position.
  const answers =
    server.requests.at(-1)?.turns.filter(({ role, text }) => role === 'tool' && text !== EMOTE_SHOWN) ?? [];
  const [refused, listed, whole] = answers.map(({ text }) => text);
  assert.match(refused ?? '', /staus: this tool has no such field/);
  // `TIDE` finds `tide`, so case doesn't matter. The count is 1 although the message now being
  // answered speaks of tides too.
  assert.match(listed ?? '', /^1 of 1 matching task:(.|\n)*"what is a tide\?"/);
  assert.match(whole ?? '', /"outcome": "The moon pulls\."/);
  assert.match(server.requests.at(-1)?.system ?? '', /your tools, and nothing else: .*\btasks\b/);
});

test('a runbook of the captain’s own holds from the next turn on, in the conversation that there is', async (t) => {
  const server = await modelServer(t);
  const folder = testFolder(t);
  const home = await startHome(t, folder, `${server.url}/v1`);
  const asks = async (turn: number) => {
    await home.say(`question ${turn}`);
    await home.turnsEnded(turn);
    return server.requests.at(-1);
  };
  assert.match((await asks(1))?.system ?? '', /^# Common workflows$/m);
  const words = { id: 'short', name: 'Short', description: '', author: 'You', version: '1.0.0' };
  const own = join(folder, 'fleet/personal/runbooks/short');
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, 'runbook.json'), JSON.stringify({ ...words, steerwright: 'short.md' }));
  writeFileSync(join(own, 'short.md'), '# Short answers\n\nI prefer short answers.\n');
  // Turning this runbook off takes its heading out of the next system prompt, while the files
  // written above add the captain's own, both without a restart.
  home.core.services.runbooks.set('sequences', false);
  const { system = '', turns = [] } = (await asks(2)) ?? {};
  // Without the `m` flag, `$` means the end of the whole prompt, so the captain's own runbook must
  // come last.
  assert.match(system, /# Short answers\n\nI prefer short answers\.$/);
  assert.doesNotMatch(system, /# Common workflows/);
  // Two user turns show that the changed prompt went to the same conversation, not to a new one.
  assert.equal(turns.filter(({ role }) => role === 'user').length, 2);
});

test('a question is answered in one turn, by an emote and words or by a note that the captain closes', async (t) => {
  const server = await modelServer(t);
  const home = await startHome(t, testFolder(t), `${server.url}/v1`);
  const { tasks, inbox } = home.core.services;
  // No answer is queued for this one, so the server gives its usual `Aye.`.
  await home.say('two and two?');
  await home.turnsEnded(1);
  const note = { title: 'Eight', body: '<p>Four and four make eight.</p>' };
  server.answer({ calls: [{ name: 'emit_card', args: note }] }, { text: 'It is on the card.', calls: [] });
  await home.say('and four and four?');
  await home.turnsEnded(2);
  const asks = () =>
    tasks.capture
      .listAsks()
      .map(({ delivery, reply, acceptedAt }) => [
        delivery,
        reply && 'text' in reply && reply.text,
        acceptedAt !== null,
      ]);
  // Words count as accepted once they are given. A card covers its question at once, under its
  // title, but is accepted only when the captain closes it.
  assert.deepEqual(asks(), [
    ['covered', 'Aye.', true],
    ['covered', 'Eight', false],
  ]);
  const card = home.cards.find(({ title }) => title === 'Eight') ?? assert.fail();
  await home.core.dispatch('amx:cards:close', [card.id]);
  assert.deepEqual(asks()[1], ['covered', 'Eight', true]);
  // One request for the first question and two for the second, the card and the words after it.
  // Closing the card asks the model nothing.
  assert.deepEqual([server.requests.length, inbox.allFor(STEERWRIGHT_RECIPIENT)], [3, []]);
});

test('a refused sign-in has a card of its own, which goes once the steerwright answers', async (t) => {
  const server = await modelServer(t);
  const home = await startHome(t, testFolder(t), `${server.url}/v1`);
  server.answer({ status: 401, body: { error: { message: `Incorrect API key provided: ${KEY}` } } });
  await home.say('hello');
  await home.turnsEnded(1);
  const [card, ...others] = home.cards;
  // A refused sign-in must raise this card in place of the general failure card, not beside it.
  assert.deepEqual([card?.id, card?.title, others], ['card-zw-auth', 'A provider needs sign in', []]);
  assert.match(card?.body ?? '', /did not accept its sign-in.+Claude/);
  // Retries through the service, not by a button; the message must still be served, and the card
  // must go once it is answered.
  home.core.services.steerwright.retryConverse();
  await home.turnsEnded(2);
  assert.deepEqual([captainsWords(server), home.cards], ['hello', []]);
});

test('the captain is greeted by the start that finds an answering steerwright, and once', async (t) => {
  const server = await modelServer(t);
  const folder = testFolder(t);
  const setUp = await startHome(t, folder, `${server.url}/v1`);
  await setUp.core.dispose();
  for (const start of ['the first', 'the next']) {
    const home = await startHome(t, folder);
    // The start's name stands on both sides, so it can't fail the comparison but tells which start
    // did. Exactly one card both times shows that the second start adds no second greeting.
    assert.deepEqual([home.cards.map(({ title }) => title), start], [['How we work'], start]);
    await home.core.dispose();
  }
});

test('what the captain says meanwhile reaches the running turn, and the conversation outlives a restart', async (t) => {
  const server = await modelServer(t);
  const folder = testFolder(t);
  const first = await startHome(t, folder, `${server.url}/v1`);
  // Holds the first request open, so that the second message surely comes while the turn is
  // running.
  const request = server.hold();
  await first.say('What is two plus two?');
  await request.asked;
  await first.say('And three plus three?');
  // Queued before the release, because the turn asks again for the second message as soon as the
  // first answer is in.
  server.answer('Six.');
  request.release('Four.\n\nThat is certain.');
  await first.turnsEnded(1);
  assert.equal(captainsWords(server), 'And three plus three?');
  const busy = first.events.flatMap((event) => (event.type === 'steerwright_state' ? event.busy : []));
  // Two requests but one change to busy and one back: the second message joined the turn and
  // didn't start another.
  assert.deepEqual([server.requests.length, busy], [2, [true, false]]);
  await first.core.dispose();

  const second = await startHome(t, folder);
  const said = (await second.rounds()).map((round) => round.kind === 'message' && [round.you, round.reply]);
  // `text` has the answer on one line, and `words` keeps its paragraphs. `Six.` has no `words`, as
  // there the two would be the same.
  assert.deepEqual(said, [
    [
      'What is two plus two?',
      { text: 'Four. That is certain.', words: 'Four.\n\nThat is certain.', eligibility: 'completed' },
    ],
    ['And three plus three?', { text: 'Six.', eligibility: 'completed' }],
  ]);
  assert.equal((await second.core.dispatch('amx:app:first-run', [])).gateOpen, false);
  await second.say('And in words?');
  await second.turnsEnded(1);
  const { turns = [] } = server.requests.at(-1) ?? {};
  // The model gets its earlier answers back with their paragraphs, so the conversation is rebuilt
  // from the full words and not from the one-line text.
  assert.deepEqual(
    turns.filter(({ role }) => role === 'assistant').map(({ text }) => text),
    ['Four.\n\nThat is certain.', 'Six.'],
  );
});

test('a home that is killed in the middle of a turn loses nothing, and serves nothing twice', async (t) => {
  const server = await modelServer(t);
  const folder = testFolder(t);
  const program = fileURLToPath(new URL('standins/talkingHome.ts', import.meta.url));
  const request = server.hold();
  // A process of its own is needed, since a kill must strike the whole home with no chance to tidy
  // up.
  const child = spawn(process.execPath, [program, folder, `${server.url}/v1`, 'hello there'], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  t.after(() => child.kill('SIGKILL'));
  // Waits until the model has been asked, so the kill falls after the message was served and
  // before it was answered.
  const { turns } = await request.asked;
  assert.match(turns.at(-1)?.text ?? '', /the tide turns(.|\n)*hello there/);
  child.kill('SIGKILL');
  // The dead process must be gone before another home opens the same folder.
  await once(child, 'exit');

  // Set up before the home starts, because the start itself leads to a request; holding it lets
  // the record be looked at before the answer changes it.
  const retry = server.hold();
  const home = await startHome(t, folder);
  const { inbox, tasks, ticker } = home.core.services;
  // Looks an hour ahead, so that an entry which is put off for a while is still counted as
  // pending.
  const laterToday = ticker.now() + 3_600_000;
  const due = inbox
    .pending(STEERWRIGHT_RECIPIENT, laterToday)
    .flatMap(({ text, cuts }) => (text === undefined ? [] : [[text, cuts]]));
  // The wake is back with one cut counted against it. The message is not in the inbox; it stands
  // in the record as a task that hit a problem.
  assert.deepEqual(due, [['[zw-op] the tide turns', 1]], 'the wake is served again, the message is not');
  assert.deepEqual(
    tasks.list().map(({ title, outcome }) => [title, outcome]),
    [['hello there', 'hit a problem: the app closed before this turn ended']],
  );
  const asked = (await retry.asked).turns.at(-1)?.text ?? '';
  // The model is told that the message went unanswered and so can answer it now, without the
  // message being served a second time.
  assert.match(asked, /has no answer to their message .*"hello there"/);
  retry.release('Aye.');
  await home.turnsEnded(1);
  const [ask = assert.fail()] = tasks.capture.listAsks();
  assert.deepEqual([ask.delivery, ask.reply], ['covered', { text: 'Aye.', eligibility: 'completed' }]);
  // The late answer replaces the failed outcome on the same task, so no second task is filed and
  // no card remains.
  assert.deepEqual([home.cards, tasks.list().map(({ outcome }) => outcome)], [[], ['Aye.']]);
});

test('a server that is down keeps the message waiting, and one that speaks Ollama is asked its way', async (t) => {
  const server = await modelServer(t);
  server.isOllama = true;
  const gone = await ModelServer.start();
  const home = await startHome(t, testFolder(t), `${gone.url}/v1`);
  const { url } = gone;
  // Started and then closed to get an address where nothing listens any more. The home was started
  // in between, so its seat points there.
  await gone.close();
  await assert.rejects(home.seatOn(`${url}/v1`), /does not answer\..*save again/);
  await home.say('hello');
  // Waits for a card, not for an ended turn, since the message is kept waiting while the server is
  // down.
  await home.until(() => home.cards.length > 0);
  assert.match(home.cards[0]?.body ?? '', /The server at 127\.0\.0\.1:\d+ does not answer/);
  // It only talks: a model that uses no tools is offered none.
  server.modelFacts = { capabilities: ['completion'] };
  await home.seatOn(`${server.url}/v1`);
  await home.press(FAILURE_CARD, 'retry-steerwright');
  await home.turnsEnded(1);
  // The message that waited is the first thing the new server is asked, and in the Ollama dialect
  // although the address given ends in `/v1`.
  assert.deepEqual([captainsWords(server), server.requests[0]?.dialect, home.cards], ['hello', 'ollama', []]);
  await assert.rejects(home.say(' '), /nothing to send/);
  // An address without its scheme is refused with a hint at what it has to begin with.
  const refused = home.seatOn('127.0.0.1:11434');
  await assert.rejects(refused, /begins with http/);
});
