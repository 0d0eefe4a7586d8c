/*
 * Drives CaptainOpens against a scripted browser engine, so that no real page, folder server or
 * project site is involved. Each test builds its own set with one helper, gets a browser into some
 * state through the task browsers, and then presses reopen or openPage. What comes out is checked
 * in the returned outcome, in the browser's fact and in lists that the helper's callbacks fill.
 * Most reopen tests have to stop the browser first, since an open one is refused.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { ScriptedEngine } from '../../../../test/standins/scriptedBrowser.ts';
import { taskBrowsersHere } from '../../../../test/standins/taskBrowsersHere.ts';
import { browserLine } from '../../../shared/taskWords/browserFact.ts';
import { AgentPrograms } from '../../processes/agentPrograms.ts';
import { keptPagesIn } from '../keptPages.ts';
import { eyesFor } from '../reading/crewEyes.ts';
import { PageStarts } from '../starts/pageStarts.ts';
import { CaptainOpens, type CaptainOpensOptions, type PageUnanswered } from './captainOpens.ts';

const SITE = 'http://localhost:5173';
const SERVED = 'http://127.0.0.1:4444';

function opensHere(options: Partial<CaptainOpensOptions> = {}) {
  const engine = new ScriptedEngine({
    'https://shop.example/': { title: 'Shop' },
    [`${SERVED}/docs/plan.html`]: { title: 'Plan' },
  });
  const said = new Set<string>();
  // With a limit of one, a second task's browser is already too many. The arrow reads `starts`
  // only when it is called, which lets this line stand before the one that creates it, as that one
  // needs `here.folder`.
  const here = taskBrowsersHere(engine, { max: 1, isStarting: (taskId) => starts.starting(taskId) });
  const starts: PageStarts = new PageStarts({
    ...{ folder: join(here.folder, 'tasks'), programs: new AgentPrograms(), shellOf: () => undefined },
    answers: async () => false,
    // The fact is read while the program's state changes, since the finished reopen no longer
    // shows what was said in between. A set keeps each wording once, in the order of first
    // appearance.
    onStarting: (taskId) => {
      const fact = here.browsers.fact(taskId);
      said.add(fact ? browserLine(fact, false).words : 'none');
    },
  });
  const unanswered: PageUnanswered[] = [];
  const closed: string[] = [];
  const opens = new CaptainOpens({
    ...{ browsers: here.browsers, starts },
    // Each close adds its folder, so the length of `closed` counts closed servers even where the
    // folder is the same.
    serve: async (folder) => ({ folder, origin: SERVED, close: async () => void closed.push(folder) }),
    keptFolder: () => undefined,
    ownerOfPort: () => undefined,
    onUnanswered: (_, page) => unanswered.push(page),
    // Nothing ever answers at a local port, so a reopen runs the start that was kept for its
    // address, if there is one.
    answers: async () => false,
    ...options,
  });
  return { ...here, engine, starts, opens, unanswered, closed, said };
}

test('a stopped browser opens again where it was, and its crewmate hears once that nothing answers', async () => {
  const { browsers, folder, starts, opens, unanswered, said } = opensHere();
  assert.equal((await opens.reopen('t')).ok, false, 'it had none');
  await browsers.open('t', { url: `${SITE}/cart`, origin: SITE, note: 'opened' });
  assert.equal((await opens.reopen('t')).ok, false, 'it is open');
  starts.keep('t', { url: SITE, command: 'echo no; exit 3', folder, waitMs: 5_000 });
  // Both rounds fail to load the page, but the second finds the task among those already told and
  // reports nothing.
  for (const _ of ['once', 'again']) {
    await browsers.stopByCaptain('t');
    assert.deepEqual(await opens.reopen('t'), { ok: true });
  }
  const fact = browsers.fact('t');
  assert(fact?.state === 'open');
  // The first open is generation 1 and the two reopens make 2 and 3. The address keeps `/cart`,
  // although the start was kept for the bare site.
  assert.deepEqual([fact.generation, fact.url, fact.control], [3, `${SITE}/cart`, undefined]);
  assert.deepEqual([...said], ["its page's program is starting", 'you stopped it']);
  const log = join(folder, 'tasks', 't', 'page-start.log');
  assert.deepEqual(unanswered, [
    {
      ...{ site: 'localhost:5173', url: `${SITE}/cart`, once: 'page-unanswered:run-1:t:1' },
      start: { command: 'echo no; exit 3', exit: 3, log },
    },
  ]);
  await browsers.closeTask('t');
  assert.equal((await opens.reopen('t')).ok, false, 'its task closed');
});

test('a page that the captain had is read as carefully once it opens again, also by the next run of the app', async () => {
  const { browsers, folder, opens } = opensHere();
  const url = 'https://shop.example/?code=theirs';
  const browser = await browsers.open('t', { url, note: 'opened' });
  browsers.handTo(browser, 'captain');
  await browser.selected.page.load(url);
  browsers.handTo(browser, undefined);
  await browsers.stopByCaptain('t');
  await opens.reopen('t');
  const again = browsers.current('t');
  // Within one run the address comes back whole, query included; the one read from `quit.json`
  // below has lost it.
  assert.deepEqual([again?.selected.url, again && eyesFor(again).isCareful], [url, true]);

  await browsers.closeAll();
  const kept = keptPagesIn(join(folder, 'quit.json')).of('t');
  assert.equal(kept?.fact.url, 'https://shop.example/');
  const next = taskBrowsersHere(new ScriptedEngine(), { kept: keptPagesIn(join(folder, 'quit.json')) });
  const opening = { url: 'https://shop.example/', note: 'opened' };
  const held = await next.browsers.open('t', { ...opening, again: true });
  assert.equal(eyesFor(held).isCareful, true);
  await next.browsers.stopByCaptain('t');
  // Without `again` this counts as a new visit, so the care owed to the captain's page does not
  // carry over.
  const own = await next.browsers.open('t', opening);
  assert.equal(eyesFor(own).isCareful, false, 'its crewmate went there itself');
});

test('two presses at once open one browser', async () => {
  const { browsers, opens } = opensHere();
  await browsers.open('t', { url: 'https://shop.example/', note: 'opened' });
  await browsers.stopByCaptain('t');
  // The second call comes while the first is still pending and gets the same promise, hence two
  // equal successes.
  assert.deepEqual(await Promise.all([opens.reopen('t'), opens.reopen('t')]), [{ ok: true }, { ok: true }]);
});

test('a program of another task never shows its page in a task’s browser', async () => {
  const { browsers, opens } = opensHere({ ownerOfPort: () => 'another' });
  await browsers.open('t', { url: SITE, origin: SITE, note: 'opened' });
  await browsers.stopByCaptain('t');
  // The owner `another` differs from `t`, so the reopen is refused before any browser is opened.
  assert.equal((await opens.reopen('t')).ok, false);
  assert.equal(browsers.isOpen('t'), false);
});

test('a page of the project opens in the captain’s hands, and its folder is served as long as the browser', async () => {
  const { browsers, engine, opens, notes, closed } = opensHere();
  const page = { folder: '/code/shop', path: 'docs/plan.html' };
  const opened = await opens.openPage('t', page);
  assert.deepEqual(opened, { ok: true, handle: { session: 'run-1', generation: 1 } });
  assert.deepEqual(notes, ['t: you opened docs/plan.html from its project in its browser']);
  assert.equal(engine.openPages[0]?.title(), 'Plan');
  const full = await opens.openPage('u', page);
  // The refusal's words are fixed and say four, whatever limit the helper sets.
  assert(!full.ok && full.text.includes('Four task browsers'));
  assert.deepEqual(closed, ['/code/shop'], 'a server without a browser is closed');
  await browsers.stopByCaptain('t');
  assert.equal(closed.length, 2);
  // The folder is remembered from the first opening and served anew, and the path is taken from
  // the stopped page's address.
  assert.deepEqual(await opens.reopen('t'), { ok: true });
  assert.equal(engine.openPages[0]?.title(), 'Plan');
});

test('a folder that can’t be served leaves the open page in the captain’s hands', async () => {
  const { browsers, engine, opens } = opensHere({ serve: () => Promise.reject(new Error('no port')) });
  const browser = await browsers.open('t', { url: 'https://shop.example/', note: 'opened' });
  await browser.selected.page.load('https://shop.example/');
  const refused = await opens.openPage('t', { folder: '/code/shop', path: 'docs/plan.html' });
  assert(!refused.ok && refused.text.includes("could not serve this project's files"));
  // An open browser is handed over before its folder is served, so the failure comes after the
  // handover and before any load.
  assert.deepEqual([browser.control, engine.openPages[0]?.title()], ['captain', 'Shop']);
});
