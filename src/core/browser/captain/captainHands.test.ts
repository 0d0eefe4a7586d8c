/*
 * Checks how the captain takes over a task's browser, works in it and gives it back, and how
 * sign-ins are kept, granted, limited to their sites and removed. A scripted engine plays the
 * browser, and its pages log what was done to them. The usual path is to open a browser and get
 * its handle, ask for help, take control with that handle and return it, which reports to
 * `returned`. Tests then read the browser's fact, the selected page and the sign-in store. Where
 * work goes on after a call has answered, they wait one turn of the event loop before looking.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { ScriptedEngine, ScriptedPage } from '../../../../test/standins/scriptedBrowser.ts';
import { taskBrowsersHere } from '../../../../test/standins/taskBrowsersHere.ts';
import type { HostCookie } from '../../../shared/browser/engine.ts';
import type { TaskBrowserFact } from '../../../shared/browser/taskBrowser.ts';
import type { BrowserViewer } from '../../actor.ts';
import { keptPagesIn } from '../keptPages.ts';
import type { TaskBrowsersOptions } from '../taskBrowsers.ts';
import { type BrowserReturned, CaptainHands } from './captainHands.ts';
import { KeptProfile } from './keptProfile.ts';
import { PageFeed } from './pageFeed.ts';
import { pictureToMark } from './pictureToMark.ts';
import { WebSignIns } from './webSignIns.ts';

const SHOP = 'https://shop.example/';
const SITES = {
  [SHOP]: { title: 'Shop' },
  'https://login.example/': { title: 'Sign in' },
  'https://elsewhere.example/': { title: 'Elsewhere' },
};
/**
 * The leading dot makes the cookie count for subdomains too. The site it belongs to is written
 * without the dot, as in shop.example.
 */
const COOKIE: HostCookie = {
  ...{ name: 'session', value: 'secret', domain: '.shop.example', path: '/', secure: true, httpOnly: true },
};

/**
 * Wires the scripted engine, the task browsers, the sign-in store, the kept profile and the
 * captain's hands together, as one set for one test. The options reach only the task browsers.
 */
function handsHere(options: Partial<TaskBrowsersOptions> = {}) {
  const engine = new ScriptedEngine(SITES);
  const here = taskBrowsersHere(engine, options);
  const { browsers, folder, notes } = here;
  const signIns = new WebSignIns(join(folder, 'sign-ins'), () => 7);
  // The user name marks pages that go through the kept profile's guard, so a test can tell them
  // from a task's plain pages.
  const kept = { host: '127.0.0.1', port: 9, username: 'kept', password: 'word', close: () => {} };
  const profile = new KeptProfile({
    ...{ engine, signIns, startGuard: async () => kept, visitedFile: join(folder, 'visited.json') },
  });
  const returned: BrowserReturned[] = [];
  const hands = new CaptainHands({
    ...{ browsers, signIns, profile },
    // Only the report is collected, not the first argument, so tests that use several tasks tell
    // the reports apart by their browser handle.
    onReturned: (_, one) => returned.push(one),
    note: (taskId, words) => notes.push(`${taskId}: ${words}`),
  });
  // Answers the handle that the captain's calls must present. Session and generation together name
  // one browser, so a handle for an earlier one can't act on its successor.
  const open = async (task: string, url = SHOP) => {
    const browser = await browsers.open(task, { url, note: 'opened' });
    await browser.selected.page.load(url);
    return { session: browsers.session, generation: browser.generation };
  };
  // Fails the test unless the browser is open. A stopped browser has to be read through
  // browsers.fact itself.
  const fact = (task: string): Extract<TaskBrowserFact, { state: 'open' }> => {
    const found = browsers.fact(task);
    assert(found?.state === 'open');
    return found;
  };
  // Looks the page up anew at each call, because taking on or losing a sign-in replaces the
  // selected page with another object.
  const shown = (task: string) => browsers.current(task)?.selected.page as ScriptedPage;
  return { ...here, engine, signIns, profile, hands, returned, open, fact, shown };
}

test('only the browser that the captain was shown is taken, used and given back', async () => {
  const { browsers, hands, returned, open, fact, shown } = handsHere();
  const handle = await open('t');
  // Each of these is wrong in one field only, so both the generation and the session have to be
  // compared.
  const others = [
    { ...handle, generation: 2 },
    { ...handle, session: 'run-0' },
  ];
  for (const other of others) assert.equal((await hands.takeControl('t', other)).ok, false);
  assert.equal(fact('t').control, undefined);
  assert.deepEqual(hands.requestHelp('t', { after: 'pay' }), handle);
  assert.equal(fact('t').control, 'waiting');
  assert.deepEqual(await hands.takeControl('t', handle), { ok: true });
  assert.equal(shown('t').options.kept, undefined, 'no sign-in was asked for');
  for (const other of others) assert.equal((await hands.returnControl('t', other)).ok, false);
  assert.deepEqual([fact('t').control, returned], ['captain', []]);
  await hands.input('t', handle, [{ kind: 'text', text: 'mine' }, { kind: 'reload' }]);
  assert.deepEqual(await hands.returnControl('t', handle, { words: 'done' }), { ok: true });
  // The handle is still the right one, but control has gone back, and that alone must stop the
  // input. The page's log below shows that nothing of it was typed.
  const late = await hands.input('t', handle, [{ kind: 'text', text: 'late' }]);
  assert.equal(late.ok, false);
  assert.deepEqual(
    shown('t').did.filter((did) => did.startsWith('type')),
    ['type mine'],
  );
  // The report joins what was asked for (`after`) with what the captain said on returning
  // (`words`). The two refused returns above left no report.
  assert.deepEqual(returned, [
    {
      ...{ site: 'shop.example', after: 'pay', words: 'done', browser: handle },
      once: 'browser-returned:run-1:1:1',
    },
  ]);
  // A crash while the captain holds the page ends the browser. Returning it then fails and adds no
  // second report.
  await hands.takeControl('t', handle);
  shown('t').end('crashed');
  assert.equal((await hands.returnControl('t', handle)).ok, false);
  assert.equal(returned.length, 1);
  assert.equal(browsers.fact('t')?.state, 'stopped');
});

test('a sign-in that the captain keeps serves later tasks by click and by rule, and ends with its removal', async () => {
  const { engine, browsers, signIns, profile, hands, returned, open, fact, shown, notes } = handsHere();
  const handle = await open('a');
  // Asking with signIn makes the next takeControl open a page of the kept profile in place of the
  // task's plain one.
  hands.requestHelp('a', { signIn: true });
  await hands.takeControl('a', handle);
  // Read only after control was taken, since the page that was selected before has been replaced.
  const page = shown('a');
  assert.deepEqual([page.options.kept, page.options.proxy.username, page.url()], [true, 'kept', SHOP]);
  const nothing = await hands.returnControl('a', handle, {
    keep: { site: 'shop.example', automatic: false },
  });
  // Control goes back even though there was nothing to keep: the result is ok and carries a
  // warning, not a refusal.
  assert(nothing.ok && nothing.warning, 'nobody signed in');
  assert.deepEqual(signIns.records(), []);

  await hands.takeControl('a', handle);
  // The captain passes through login.example on the way back to the shop, so that site belongs to
  // the sign-in. news.example also gets a cookie but is never visited, which sets it apart in the
  // checks below.
  await page.load('https://login.example/');
  await engine.keptCookies.set([
    COOKIE,
    { ...COOKIE, domain: 'login.example' },
    { ...COOKIE, domain: 'news.example' },
  ]);
  await page.load(`${SHOP}`);
  await nextTurn();
  assert.equal(fact('a').keepAs, 'shop.example');
  // 'example' is only the ending of the visited names and not a site whose page was open, so
  // nothing is kept under it.
  const unnamed = await hands.returnControl('a', handle, { keep: { site: 'example', automatic: true } });
  assert(unnamed.ok && unnamed.warning, 'no page was there');
  await hands.takeControl('a', handle);
  await hands.returnControl('a', handle, { keep: { site: 'shop.example', automatic: false } });
  assert.deepEqual(signIns.get('shop.example')?.via, ['login.example']);

  const second = await open('b');
  // A saved sign-in is on record by now, but it can be granted only to a task that has asked for
  // help.
  assert.equal((await hands.grantSavedSignIn('b', second)).ok, false, 'it waits for nobody');
  hands.requestHelp('b', { site: 'shop.example', signIn: true, after: 'order' });
  assert.equal(fact('b').offer?.site, 'shop.example');
  // A sign-in can't be reported as failed before it was given. The same call succeeds after the
  // grant.
  assert.equal(hands.markSavedSignInFailed('b', 'shop.example'), false);
  assert.deepEqual(await hands.grantSavedSignIn('b', second), { ok: true });
  // The grant answers the request by itself: the page is signed in and control is with nobody, as
  // the captain never had to take it.
  assert.deepEqual([fact('b').kept, fact('b').saved, fact('b').control], [true, ['shop.example'], undefined]);
  assert.deepEqual(returned.at(-1), {
    ...{ site: 'shop.example', after: 'order', saved: true, browser: second },
    once: 'browser-saved-sign-in:run-1:1:shop.example',
  });
  assert.equal(browsers.current('b')?.wasHeld, true, 'the page may show what is the captain’s');
  assert(hands.markSavedSignInFailed('b', 'shop.example'));
  assert.equal(notes.at(-1), 'b: said your sign-in at shop.example did not sign its page in');

  // The signed-in page refuses to leave for a site outside its sign-in. One turn later the task is
  // at that address in a plain page, so it gets there without the kept cookies.
  assert.deepEqual(await shown('b').load('https://elsewhere.example/'), {
    ok: false,
    code: 'ERR_BLOCKED_BY_CLIENT',
  });
  await nextTurn();
  assert.deepEqual([shown('b').options.kept, shown('b').url()], [undefined, 'https://elsewhere.example/']);

  const entry = signIns.get('shop.example');
  // The rule is set by site and entry id together. Once it is on, task c gets the signed-in page
  // below without any request for help.
  assert(entry && signIns.setRule('shop.example', entry.id, true));
  await open('c', 'https://elsewhere.example/');
  const third = browsers.current('c');
  assert(third);
  await hands.pageFor(third, `${SHOP}orders`);
  assert.deepEqual([fact('c').kept, fact('c').saved], [true, ['shop.example']]);
  // A signed-in page can't open a page of its own at another site either. Going there through
  // pageFor works, and gives up the signed-in page.
  assert.equal(await shown('c').opensPage('https://elsewhere.example/'), undefined);
  await hands.pageFor(third, 'https://elsewhere.example/');
  assert.equal(fact('c').kept, undefined);

  // Removal covers the site and the sign-in pages noted in its `via`, so the cookies of
  // login.example go too. No entry covers news.example, and its cookie stays.
  await profile.remove('shop.example');
  const left = await engine.keptCookies.all();
  assert.deepEqual(
    left.map(({ domain }) => domain),
    ['news.example'],
  );
  assert(engine.forgotten.includes('https://shop.example'));
  assert.deepEqual(signIns.records(), []);
});

test('a sign-in that is asked for while the captain has the page can be kept once they take that on', async () => {
  const { engine, signIns, hands, open, fact, shown } = handsHere();
  const handle = await open('t');
  await hands.takeControl('t', handle);
  // The captain is already at work in the plain page, so the request must not swap it under their
  // hands. Only their next takeControl does.
  hands.requestHelp('t', { signIn: true });
  assert.deepEqual([fact('t').kept, fact('t').control], [undefined, 'captain'], 'they go on undisturbed');
  assert.deepEqual(await hands.takeControl('t', handle), { ok: true });
  assert.deepEqual([fact('t').kept, fact('t').control, shown('t').url()], [true, 'captain', SHOP]);
  await hands.takeControl('t', handle);
  // The count would rise to 3 if the second press opened another page.
  assert.equal(engine.openPages.length, 2, 'a second press changes nothing');
  await engine.keptCookies.set([COOKIE]);
  const keep = { site: 'shop.example', automatic: false };
  // Matching the whole result also rules out a warning, so the sign-in was really kept.
  assert.deepEqual(await hands.returnControl('t', handle, { keep }), { ok: true });
  assert.equal(signIns.records().length, 1);
});

test('a kept sign-in given for one site opens no other, whatever the page shows or leads to', async () => {
  const { browsers, engine, signIns, hands, open, fact, shown } = handsHere();
  // Both sites have a sign-in on record and neither has a rule. What is refused below is therefore
  // refused for want of a grant, not for want of a sign-in.
  for (const site of ['shop.example', 'login.example']) signIns.record(site, false, []);
  const handle = await open('t', 'https://login.example/');
  hands.requestHelp('t', { site: 'shop.example', signIn: true });
  // The grant is for the shop while the page shows login.example. It is noted in `saved`, but no
  // signed-in page opens until the task goes to the shop.
  assert.deepEqual(await hands.grantSavedSignIn('t', handle), { ok: true });
  assert.deepEqual([fact('t').saved, fact('t').kept], [['shop.example'], undefined]);
  assert.equal(shown('t').url(), 'https://login.example/');
  assert.deepEqual(
    engine.pages.filter(({ options }) => options.kept),
    [],
  );
  const browser = browsers.current('t');
  assert(browser);
  await hands.pageFor(browser, SHOP);
  assert.equal(fact('t').kept, true);
  assert.equal(hands.mayGo(browser, 'https://login.example/'), false);

  // A site that leads on while the sign-in is being given.
  const second = await open('u');
  hands.requestHelp('u', { site: 'shop.example', signIn: true });
  const load = ScriptedPage.prototype.load;
  // Replaced on the prototype because the signed-in page doesn't exist yet. Only kept pages are
  // led on to login.example, and plain ones load what they were told.
  ScriptedPage.prototype.load = function (this: ScriptedPage, url) {
    return load.call(this, this.options.kept ? 'https://login.example/' : url);
  };
  try {
    await hands.grantSavedSignIn('u', second);
    await nextTurn();
  } finally {
    // All tests in this file share the class, so the original must come back even when the grant
    // throws.
    ScriptedPage.prototype.load = load;
  }
  // The task ends up where the site led it, but in a plain page, so the shop's sign-in doesn't
  // travel along.
  assert.deepEqual([fact('u').kept, fact('u').url], [undefined, 'https://login.example/']);
});

test('a signed-in page may go where its task was let before the app quit, and nothing more comes of that', async () => {
  const first = handsHere();
  const quit = join(first.folder, 'quit.json');
  // Takes either set of objects, so the same steps can run before and after the quit. The sign-in
  // must be on record and the help asked for before the grant can succeed.
  const grant = async ({ signIns, hands, open }: typeof first, task: string, site: string) => {
    signIns.record(site, false, []);
    const handle = await open(task, `https://${site}/`);
    hands.requestHelp(task, { site, signIn: true });
    assert.deepEqual(await hands.grantSavedSignIn(task, handle), { ok: true });
  };
  await grant(first, 't', 'shop.example');
  await first.browsers.closeAll();

  // Starts a second set that reads the pages kept in the first one's folder, as the app would
  // after a restart.
  const next = handsHere({ kept: keptPagesIn(quit) });
  const { browsers, signIns, hands, open, fact } = next;
  signIns.record('shop.example', false, []);
  await open('t', 'https://elsewhere.example/');
  const own = browsers.current('t');
  assert(own);
  // What was granted before the quit doesn't sign the page in again, although the site has a
  // sign-in on record.
  await hands.pageFor(own, SHOP);
  assert.deepEqual(
    [fact('t').kept, fact('t').saved],
    [undefined, undefined],
    'the captain is asked each time',
  );
  await browsers.stopByCaptain('t');
  for (const task of ['t', 'u']) await grant(next, task, 'login.example');
  // Both tasks were granted login.example only. Task t may still go on to the shop because it was
  // let there before the quit, while u never was.
  const mayShop = (task: string) => hands.mayGo(browsers.current(task) ?? assert.fail(), SHOP);
  assert.deepEqual([mayShop('t'), mayShop('u')], [true, false]);
  // The earlier permission lasts only as long as the sign-in itself.
  signIns.remove('shop.example');
  assert.equal(mayShop('t'), false);
  await browsers.closeAll();
  // The grant from before the quit is carried on, ahead of the new one.
  assert.deepEqual(keptPagesIn(quit).of('t')?.signIns, ['shop.example', 'login.example']);
});

test('a page that the captain takes is not changed by a command that was opening another', async () => {
  const { browsers, engine, signIns, hands, open, shown } = handsHere();
  // With the rule on, pageFor goes for a signed-in page by itself, which gives the captain
  // something to interrupt.
  signIns.record('shop.example', true, []);
  const handle = await open('t', 'https://elsewhere.example/');
  const browser = browsers.current('t');
  assert(browser);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds the engine in the middle of opening a page until resolve is called.
  engine.opens = promise;
  // Not awaited here, since it can't finish before resolve below. The turn that follows lets it
  // get as far as the engine.
  const led = hands.pageFor(browser, SHOP);
  await nextTurn();
  await hands.takeControl('t', handle);
  resolve();
  await led;
  assert.equal(shown('t').url(), 'https://elsewhere.example/');
  // The page that was being opened is gone again, and the one the captain took is the only one
  // left.
  assert.equal(engine.openPages.length, 1);
});

test('a site that the captain keeps again keeps the sign-in pages from before', async () => {
  const { signIns } = handsHere();
  signIns.record('shop.example', false, ['login.example']);
  // The second record adds to the earlier sign-in pages, so removing the site later still reaches
  // login.example.
  signIns.record('shop.example', true, ['pay.example']);
  assert.deepEqual(signIns.get('shop.example')?.via, ['login.example', 'pay.example']);
});

test('a site asks the captain while they hold its page, and nobody else', async () => {
  const { engine, hands, open, fact, shown } = handsHere();
  const handle = await open('t');
  // By default `ended` never settles, so an ask stays open until it is answered or the page is
  // given back.
  const asks = (kind: 'camera' | 'passkey', ended = new Promise<void>(() => {})) =>
    shown('t').options.events.onAsk({ kind, url: SHOP, ended });
  assert.equal(await asks('camera'), false);
  await hands.takeControl('t', handle);
  // Left pending on purpose: the promise settles only when the captain answers, and awaiting it
  // here would hang the test.
  const allowed = asks('camera');
  const { ask } = fact('t');
  assert(ask);
  assert.equal(hands.answerAsk('t', { ...handle, generation: 4 }, ask.id, 'once').ok, false);
  assert.equal(hands.answerAsk('t', handle, ask.id, 'once').ok, true);
  assert.equal(await allowed, true);
  // An answer uses up the ask, so its id is no good a second time.
  assert.equal(hands.answerAsk('t', handle, ask.id, 'once').ok, false);
  const { promise: withdrawn, resolve } = Promise.withResolvers<void>();
  const second = asks('camera', withdrawn);
  // The site withdraws its question, which counts as a no and clears it from the fact.
  resolve();
  assert.equal(await second, false);
  assert.equal(fact('t').ask, undefined);
  // A passkey is refused even while the captain holds the page. They are told about it instead of
  // being asked.
  assert.equal(await asks('passkey'), false);
  assert.match(fact('t').told ?? '', /passkey/);
  shown('t').options.events.onDialog('confirm: Pay now?');
  assert.match(fact('t').told ?? '', /dismissed: confirm: Pay now\?$/);
  const given: (readonly string[])[] = [];
  const choose = async (files: readonly string[]) => void given.push(files);
  shown('t').options.events.onFileChooser({ multiple: false, choose });
  const { ask: file } = fact('t');
  assert.equal(file?.kind, 'file');
  // The chooser takes a single file, so of the two paths only the first is passed on.
  await hands.chooseFiles('t', handle, file?.id ?? '', ['/code/a.png', '/code/b.png']);
  assert.deepEqual(given, [['/code/a.png']]);
  const open_ = asks('camera');
  await hands.returnControl('t', handle);
  // Giving the page back answers an open ask with no, so nothing stays pending once the captain
  // has left.
  assert.equal(await open_, false);
  // The camera that was allowed earlier is taken away again on return.
  assert(engine.openPages[0]?.did.includes('revoke'));
});

test('a sign-in that was not kept ends with the last browser that has it, also after a crash', async () => {
  const { engine, browsers, profile, hands, open } = handsHere();
  // Plays what an earlier run left behind: cookies in the kept profile, and a visited address on
  // file, without any sign-in on record.
  await engine.keptCookies.set([{ ...COOKIE, domain: 'old.example' }, COOKIE]);
  profile.visited('https://old.example/');
  const names = async () => (await engine.keptCookies.all()).map(({ domain }) => domain);
  for (const task of ['a', 'b']) {
    const handle = await open(task);
    hands.requestHelp(task, { signIn: true });
    await hands.takeControl(task, handle);
    assert.deepEqual(await names(), ['.shop.example'], 'nobody keeps the other');
  }
  // Both browsers share the cookies of the kept profile, so stopping the first must not clear them
  // while the second still uses them.
  await browsers.stopByCaptain('a');
  await nextTurn();
  assert.deepEqual(await names(), ['.shop.example'], 'the captain still has it open');
  await browsers.stopByCaptain('b');
  await nextTurn();
  assert.deepEqual(await names(), []);
});

test('what the captain points at is covered where they typed, and not sent where it shows a key', async () => {
  const { browsers, hands, open, shown } = handsHere();
  const handle = await open('t');
  // Taking and returning the page marks it as one that the captain held, and that is when typed
  // values have to be covered.
  await hands.takeControl('t', handle);
  shown('t').show({ elements: [{ role: 'textbox', target: 4, name: 'Card', value: '4111 1111 1111 1111' }] });
  await hands.returnControl('t', handle);
  const browser = browsers.current('t');
  assert(browser);
  assert(await pictureToMark(browser));
  // The 4 is the target of the card field, handed to the capture so that the field is covered.
  assert.equal(shown('t').did.at(-1), 'capture 4');
  shown('t').show({ elements: [{ role: 'StaticText', name: 'Your key: sk-live_4eC39HqLyjWDarjtT1' }] });
  // Plain text that looks like a key has no field to cover, so there is no picture at all.
  assert.equal(await pictureToMark(browser), undefined);
});

test('a page makes pictures only while a window watches it, and of the page that is selected', async () => {
  const { browsers, open, shown } = handsHere();
  const feed = new PageFeed(browsers);
  // Collects the listeners for a closed window, so that the test can play the closing at its end.
  const gone: (() => void)[] = [];
  const viewer: BrowserViewer = { show: () => {}, onGone: (listener) => void gone.push(listener) };
  // The window may start watching before the task has a browser. The follow after opening connects
  // the two.
  feed.watch('t', viewer);
  await open('t');
  feed.follow('t');
  const first = shown('t');
  assert.equal(first.did.join(), 'watch');
  const second = await first.opensPage('https://login.example/');
  // The page that the site opened is now the selected one, and following again moves the pictures
  // over to it.
  feed.follow('t');
  assert.deepEqual([first.did.at(-1), second?.did.at(-1)], ['unwatch', 'watch']);
  const browser = browsers.current('t');
  assert(browser);
  browsers.handTo(browser, 'captain');
  // A resize by the captain reaches both pages, not just the selected one, and handing back
  // restores 1280 on both.
  await browsers.resize(browser, { width: 1900, height: 1000 });
  assert.deepEqual([first.size.width, second?.size.width], [1900, 1900]);
  browsers.handTo(browser, undefined);
  assert.deepEqual([first.size.width, second?.size.width], [1280, 1280], 'its crewmate’s own');
  for (const end of gone) end();
  assert.equal(second?.did.at(-1), 'unwatch');
});
