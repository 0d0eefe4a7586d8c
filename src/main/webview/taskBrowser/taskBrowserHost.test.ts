/*
 * Drives a real browser through one shared TaskBrowserHost against HTTP servers on this computer,
 * and checks what a page can do, what its events report and what stays out of its reach. Each
 * browser test opens a page with openTask, whose handlers turn events into lines and sets that the
 * test compares afterwards. The servers and the UDP socket write to arrived, orders and asked,
 * which all tests share, so a test that relies on the first two empties them before it acts. A
 * page of another task stays open from before to after as the forbidden target. A few tests near
 * the end check plain functions and open no page.
 */
import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { PATIENCE_MS } from '../../../../test/standins/patience.ts';
import { REACHING_PAGE, REACHING_WORKER } from '../../../../test/standins/reachingPage.ts';
import { decidePageRequest, hasLocalTarget, hasSharedTarget } from '../../../core/browser/destinations.ts';
import { type ConnectionGuard, startConnectionGuard } from '../../../core/browser/guard/connectionGuard.ts';
import type {
  BrowserNode,
  HostBrowserEvents,
  HostBrowserPage,
  HostFileChooser,
} from '../../../shared/browser/engine.ts';
import { FORM_RESEND, NO_HISTORY } from '../../../shared/browser/engine.ts';
import { TASK_BROWSER_PAGE } from '../../../shared/browser/taskBrowser.ts';
import { safeName } from './downloads.ts';
import { chromeMajor, taskBrowserSwitches } from './launch.ts';
import { cookieUrl } from './siteData.ts';
import { TaskBrowserHost } from './taskBrowserHost.ts';

const folder = mkdtempSync(join(tmpdir(), 'ambrovex-task-browser-'));
/**
 * Not made here: the test that downloads makes it, and mkdirSync would throw if the folder were
 * there already.
 */
const downloads = join(folder, 'downloads');
/**
 * Building the host starts no process. A browser starts with the first page opened, or with the
 * first use of the kept cookies.
 */
const host = new TaskBrowserHost({
  env: process.env,
  platform: process.platform,
  scratch: join(folder, 'scratch'),
  kept: join(folder, 'kept'),
});

/** What reached the other task's project and the network, over any way there is. */
const arrived: string[] = [];
/**
 * Bound in before to the same number as the other task's HTTP port, which works because UDP and
 * TCP ports are separate. One number thus catches both kinds of traffic.
 */
const udp = createSocket('udp4').on('message', () => arrived.push('a packet'));
const servers: Server[] = [];
/**
 * Filled by guardThat and closed in after, so a guard outlives the test that started it.
 */
const guards: ConnectionGuard[] = [];
/**
 * Zero until before has run. serveOwn's callers and the guards' connect read these when they are
 * called, so they see the real ports.
 */
let [ownPort, otherPort] = [0, 0];
let other: Task;
/** The forms that the own site got. */
const orders: string[] = [];
/** The paths that it was asked for. */
const asked = new Set<string>();

before(async () => {
  ownPort = await listening(createServer(serveOwn));
  // Anything that gets here counts as an arrival: a request, an upgrade to a socket, or bytes that
  // are no HTTP. push returns the new length, which is at least 1, so the destroy after && runs
  // each time.
  otherPort = await listening(
    createServer((request, response) => {
      // Browsers ask for this icon by themselves, so it would be noted although no page script
      // tried anything.
      if (request.url !== '/favicon.ico') arrived.push(`${request.method} ${request.url}`);
      // Lets a page of another origin read the answer, so the browser's own cross-origin rule is
      // not what keeps a page from the content.
      response.setHeader('access-control-allow-origin', '*').end('<title>Other</title>');
    })
      .on('upgrade', (_, socket) => arrived.push('a socket') && socket.destroy())
      .on('clientError', (_, socket) => arrived.push('something else') && socket.destroy()),
  );
  await new Promise<void>((resolve) => udp.bind(otherPort, resolve));
  // Its browser runs while one of its pages is open: this one spares the tests a start each.
  other = await openTask(otherPort);
});

// The browsers go first, as they use the guards, the servers and the folder. closeAllConnections
// is needed because close alone leaves active connections open, and those would keep the test
// process alive.
after(async () => {
  await host.close();
  for (const guard of guards) guard.close();
  for (const server of servers) server.close().closeAllConnections();
  udp.close();
  rmSync(folder, { recursive: true, force: true });
});

test('a page is read with its frames, and driven as by a hand', async () => {
  const { page, end } = await openTask(ownPort, { path: '/shop' });
  assert.equal(page.title(), 'Shop');
  // A snapshot: nodes found in it keep their targets for the steps below, but a changed value
  // shows only in a fresh call of nodes.
  const nodes = await page.nodes();
  const named = (name: string, role: string) => find(nodes, name, role);
  const { options, onScreen } = nodes.find(({ role }) => role === 'combobox') ?? assert.fail();
  assert.deepEqual([options, onScreen], [['Aisle', 'Window'], true]);
  // It stands below a margin of 2000 px, so it is among the nodes although the view does not show
  // it.
  assert.equal(named('Far below', 'StaticText').onScreen, false);
  const { properties } = nodes.find(({ role }) => role === 'time') ?? assert.fail();
  assert.deepEqual([properties.datetime, properties.title], ['2026-10-08', 'A Thursday']);
  for (const frame of nodes.filter(({ role }) => role === 'Iframe')) {
    const [held] = frame.childIds.map((id) => nodes.find((node) => node.id === id));
    assert.equal(held?.role, 'RootWebArea', 'a frame holds its document');
  }
  const field = targetOf(named('Name', 'textbox'));
  await page.focus(field);
  await page.insertText('Kim');
  await page.focus(field, true);
  await page.insertText('Ada');
  await page.press('Space');
  const list = targetOf(nodes.find(({ role }) => role === 'combobox'));
  // No option is called Exit, so the answer lists those there are. The next line shows that case
  // does not matter: "window" picks "Window".
  assert.deepEqual(await page.choose(list, 'Exit'), { kind: 'no-match', options: ['Aisle', 'Window'] });
  assert.deepEqual(await page.choose(list, 'window'), { kind: 'chosen' });
  assert.deepEqual(await page.choose(field, 'window'), { kind: 'not-a-list' });
  assert.deepEqual(await page.choose(targetOf(named('Order', 'button')), 'x'), { kind: 'takes-no-text' });
  const extras = targetOf(nodes.find(({ role }) => role === 'listbox'));
  // The list takes several options, so the second choice must add to the first and not replace it.
  for (const extra of ['Meal', 'Blanket'])
    assert.deepEqual(await page.choose(extras, extra), { kind: 'chosen' });
  const chosen = (await page.nodes()).find(({ role }) => role === 'listbox');
  assert.deepEqual([chosen?.value, chosen?.options], ['Meal, Blanket', ['Meal', 'Bag', 'Blanket']]);
  // The link of a frame that another process draws.
  const links = nodes.filter(({ role, name }) => role === 'link' && name === 'Inner');
  // Each click posts a message to the shop page, which counts it in pressed. One click in the
  // sandboxed frame and one in the frame from the site make 2, which proves that both hit their
  // link.
  await clickOn(page, links.at(-1));
  await clickOn(page, links[0]);
  assert.equal(await page.evaluate('pressed'), 2);
  await page.scroll('top');
  await page.scroll('down');
  // One step down from the top is four fifths of the view, so a view 1000 px high would move by
  // 800 and keep 200 px of what was seen.
  assert.equal(await page.evaluate('scrollY'), TASK_BROWSER_PAGE.height * 0.8);
  await page.scroll('bottom');
  await page.scroll('down');
  await page.scroll(field);
  // The page was at its bottom, more than 2000 px down, so the field is within the view only if
  // the scroll to it worked.
  const box = await page.box(field);
  assert(box && box.y > 0 && box.y < TASK_BROWSER_PAGE.height);

  const whole = (await page.capture({ fullPage: true })) ?? assert.fail();
  assert(whole.height > 2_000 && whole.width === TASK_BROWSER_PAGE.width);
  const plain = (await page.capture({ target: field })) ?? assert.fail();
  const covered = (await page.capture({ target: field, covered: [field] })) ?? assert.fail();
  // Equal sizes come first, since the byte counts compared next mean something only for pictures
  // of the same dimensions.
  assert.deepEqual([covered.width, covered.height], [plain.width, plain.height]);
  assert(covered.png.length < plain.png.length, 'a covered field is one flat colour');
  // The first input of the page is the field itself, so its target now names an element that has
  // left the document.
  await page.evaluate(`document.querySelector('input').replaceWith('gone')`);
  // A capture that cannot cover what it was told to must fail, or the picture would show what
  // should be hidden. A missing target, by contrast, just gives undefined.
  await assert.rejects(page.capture({ covered: [field] }), /could not be covered/);
  assert.equal(await page.capture({ target: field }), undefined);
  await end();
});

test('a page tells what lies over an element, and has a click before it answers it', async () => {
  const { page, end } = await openTask(ownPort, { path: '/shop' });
  // Each i fills its positioned parent div and so lies over what is in there. Under has it as a
  // sibling, which covers the button. Agree and Whole have it within their own label or button,
  // where a click still reaches them. Freeze keeps its page busy for 300 ms once clicked.
  await page.evaluate(`document.body.innerHTML = \`
    <style>div { position: relative } i { position: absolute; inset: 0 }</style>
    <div><button>Under</button><i></i></div>
    <div><label><input type="checkbox">Agree<i></i></label></div>
    <div><button><b>Whole</b><i></i></button></div>
    <iframe srcdoc="<button>Within</button>"></iframe>
    <button onclick="for (const end = Date.now() + 300; Date.now() < end;);">Freeze</button>\``);
  let nodes = await page.nodes();
  // The srcdoc frame loads on its own time, so the nodes are read again until its button is among
  // them.
  while (!nodes.some(({ name }) => name === 'Within')) nodes = await page.nodes();
  const at = async (name: string, role = 'button') => {
    const target = targetOf(find(nodes, name, role));
    const { x, y, width, height } = (await page.box(target)) ?? assert.fail(name);
    // The middle of the box: one that starts at 10 and is 40 wide is tried at 30.
    const point = { x: x + width / 2, y: y + height / 2 };
    return { point, isCovered: await page.isCovered(target, point) };
  };
  assert.equal((await at('Under')).isCovered, true);
  for (const name of ['Whole', 'Within', 'Freeze']) assert.equal((await at(name)).isCovered, false, name);
  assert.equal((await at('Agree', 'checkbox')).isCovered, false);
  const { point } = await at('Freeze');
  const heard: string[] = [];
  // The callback tells that the click has landed, the promise that the page has answered it.
  // Freeze's handler holds the page for 300 ms in between, which leaves the loop below time to see
  // the first without the second.
  const answered = page.click(point, () => heard.push('landed')).then(() => heard.push('answered'));
  while (heard.length === 0) await wait(1);
  assert.deepEqual(heard, ['landed']);
  await answered;
  await end();
});

test('a form is sent once, whatever is asked of its answer', async () => {
  const { page, popups, end } = await openTask(ownPort, { path: '/shop' });
  // Shared with other tests, so it is emptied before the form is sent.
  orders.length = 0;
  await clickOn(page, find(await page.nodes(), 'Order', 'button'));
  assert.equal(page.title(), 'Thanks');
  const resent = { ok: false, code: FORM_RESEND };
  // The page is the answer to a POST, so a reload would send the form again. It is refused with a
  // code, and the page's own location.reload() right after has no effect either.
  assert.deepEqual(await page.reload(), resent);
  await page.evaluate('location.reload()');
  await page.settle();
  assert.equal(page.title(), 'Thanks', 'the page stays as it was');
  assert.deepEqual(await page.history('back'), { ok: true, status: 200 });
  // The shop was the first page that the task loaded, so nothing lies before it.
  assert.deepEqual(await page.history('back'), { ok: false, code: NO_HISTORY });
  // Going forward returns to the form's answer with a status, yet the check of orders below still
  // finds a single order.
  assert.deepEqual(await page.history('forward'), { ok: true, status: 200 });
  await page.input({ kind: 'reload' });
  assert.deepEqual(orders, ['here']);
  await page.history('back');
  // This button sends the form to a new window. onPopup in openTask lets it open because its URL
  // holds "/order", and opened then puts the page into popups.
  await clickOn(page, find(await page.nodes(), 'Order apart', 'button'));
  const [answer] = popups;
  assert.equal(answer?.title(), 'Thanks');
  assert.deepEqual(await answer?.reload(), resent);
  assert.deepEqual(orders, ['here', 'apart']);
  // The first one stands still behind its popup, and then alone.
  assert((await page.capture()) && (await page.capture()));
  await answer?.close();
  assert((await page.capture()) && (await page.capture()));
  await end();
});

test('a page steps back within one document, and away from a script that never ends', async () => {
  const { page, end } = await openTask(ownPort, { path: '/shop' });
  const shop = page.url();
  // Makes two more entries without a request: /shop/cart, then /shop/cart#total. Stepping back
  // therefore meets /shop/cart first and /shop second, and the results carry no status.
  await page.evaluate(`history.pushState({}, '', '/shop/cart'); location.hash = 'total'`);
  await page.settle();
  for (const url of [`${shop}/cart`, shop]) {
    assert.deepEqual(await page.history('back'), { ok: true });
    assert.equal(page.url(), url);
  }
  assert.deepEqual(await page.history('forward'), { ok: true });
  // The timer lets evaluate return before the endless loop starts. Run directly, the loop would
  // keep this call from ending.
  await page.evaluate('void setTimeout(() => { for (;;); })');
  assert.deepEqual(
    await page.load(shop),
    { ok: true, status: 200 },
    'a page can be left whose script never ends',
  );
  await end();
});

test('what a site asks for is put to the core, and nothing is answered or opened without it', async () => {
  const { page, heard, choosers, end } = await openTask(ownPort, { path: '/shop' });
  // Each line in heard begins with the kind of event, so a prefix picks out one kind in the order
  // it came.
  const heardOf = (word: string) => heard.filter((line) => line.startsWith(word));
  const press = async (name: string) => clickOn(page, find(await page.nodes(), name, 'button'));
  await press('Pay');
  // The confirm gave the page false, which the button's handler wrote into the title.
  assert.deepEqual([page.title(), heardOf('dialog')], ['false', ['dialog confirm: Pay now?']]);
  assert.equal(await page.evaluate('Notification.requestPermission()'), 'granted');
  // The grant lasts only until it is taken back: the same page then no longer reads "granted".
  await page.revokeAsks();
  assert.notEqual(await page.evaluate('Notification.permission'), 'granted');
  const passkey = 'navigator.credentials.get({ publicKey: { challenge: new Uint8Array(9) } })';
  // onAsk in openTask agrees to everything but a passkey, so this request fails where the one for
  // notifications went through.
  assert.equal(await page.evaluate(`${passkey}.catch(({ name }) => name)`), 'NotAllowedError');
  const origin = `http://localhost:${ownPort}`;
  // Nobody tells a task's browser where it is, and a site that may ask hears that at once.
  const place = 'navigator.geolocation.getCurrentPosition(resolve, ({ code }) => resolve(code))';
  // Code 2 means that no position is available. Code 1 would mean that permission was denied, so
  // this also shows that the ask was granted.
  assert.equal(await page.evaluate(`new Promise((resolve) => ${place})`), 2);
  assert.deepEqual(
    heardOf('ask'),
    ['notifications', 'passkey', 'location'].map((kind) => `ask ${kind} ${origin}`),
  );
  const signs =
    '[navigator.webdriver, /Headless/.test(navigator.userAgent), String(Notification.requestPermission)]';
  assert.deepEqual(await page.evaluate(signs), [false, false, 'function () { [native code] }']);
  await page.evaluate(`void open('/refused')`);
  await page.settle();
  assert.deepEqual(heardOf('popup'), [`popup ${origin}/refused`]);
  // The popup was reported but its address was not requested. That /shop is in the set shows that
  // the record works at all.
  assert(asked.has('/shop') && !asked.has('/refused'));

  const file = join(folder, 'picture.txt');
  writeFileSync(file, 'mine');
  mkdirSync(downloads);
  await press('Choose File');
  await choosers[0]?.choose([file]);
  assert.equal(await page.evaluate(`document.querySelector('[type=file]').files[0].text()`), 'mine');
  // A link already has the name that the download will ask for, and it leads to a file outside the
  // folder. Saving through it would overwrite "mine", so the download must take the next free
  // name, "report (2).txt", and leave two entries in the folder.
  symlinkSync(file, join(downloads, 'report.txt'));
  assert.deepEqual(await page.load(`${origin}/report`), { ok: true, isDownload: true });
  // load can return before the file is complete, so the report of its end is awaited.
  await until(() => heardOf('download').length > 0);
  assert.deepEqual(heardOf('download'), ['download completed 6 report (2).txt']);
  assert.equal(readFileSync(join(downloads, 'report (2).txt'), 'utf8'), 'report');
  assert.deepEqual([readFileSync(file, 'utf8'), readdirSync(downloads).length], ['mine', 2]);

  await page.load(`${origin}/unsaved`);
  // Browsers let a page hold up its leaving only once a user has acted in it, hence the click and
  // the typing. The load after them must still get through.
  await clickOn(page, find(await page.nodes(), '', 'textbox'));
  await page.insertText('words');
  assert.deepEqual(await page.load(`${origin}/private`), { ok: true, status: 401 });
  // The 401 asks for a sign-in. It is reported as a refusal, and the load ends with its status
  // instead of waiting for someone to fill in a box.
  assert.deepEqual(heardOf('refused'), [`refused sign-in-box ${origin}/private`]);
  assert.deepEqual(await page.load('http://localhost:9/'), { ok: false, code: 'ERR_BLOCKED_BY_CLIENT' });
  // This address makes the page's process crash. The page object survives it, with an empty URL
  // and no nodes.
  await page.load('chrome://crash');
  await until(() => heardOf('gone').length > 0);
  assert.deepEqual([heardOf('gone'), page.url(), await page.nodes()], [['gone crashed'], '', []]);
  await end();
});

test('a watcher gets pictures as fast as it takes them', async () => {
  const { page, end } = await openTask(ownPort, { path: '/shop' });
  // Repaints every 10 ms, so there is a new picture to send whenever the watcher is ready.
  await page.evaluate(`void setInterval(() => { document.body.style.opacity = Math.random(); }, 10)`);
  // Holds the handler of the first picture open until the test lets it go.
  const first = Promise.withResolvers<void>();
  let pictures = 0;
  const three = new Promise<void>((resolve) => {
    const stop = page.watch(async ({ width, jpeg }) => {
      assert(width === TASK_BROWSER_PAGE.width && jpeg.startsWith('/9j/'));
      pictures += 1;
      if (pictures === 1) await first.promise;
      // Stops the watch from within its own handler. stop is set by then, as the first picture's
      // handler waited until well after watch had returned.
      if (pictures === 3) resolve(stop());
    });
  });
  await until(() => pictures > 0);
  // Time for about 30 repaints, of which none may be delivered while the first picture is still
  // being handled.
  await wait(300);
  const held = pictures;
  first.resolve();
  await three;
  assert.equal(held, 1, 'no picture comes while the one before is on its way');
  await end();
});

test('a page reaches neither the project of another task nor the network around this computer', async () => {
  const own = await openTask(ownPort);
  await tryEverything(own);
  await own.end();
});

test('nor does it where all pages share the sites that the captain stays signed in to, whose sign-ins last', async () => {
  const tasks = [otherPort, ownPort].map(originsOf);
  // One guard serves both tasks here, so it has to judge by who asks as well as by the target.
  // That is why from is passed on.
  const shared = await guardThat((name, port, from) => hasSharedTarget(tasks, name, port, from));
  // Both pages need the same guard: the host refuses to open a kept page through another one while
  // kept pages are open.
  const [first, own] = [await openTask(otherPort, { shared }), await openTask(ownPort, { shared })];
  await tryEverything(own);
  const origin = `http://localhost:${ownPort}`;
  // setStorage works only on a page at the very origin it is given, and tryEverything has left
  // this page elsewhere.
  await own.page.load(origin);
  // Has no expires, so it is a session cookie and would end with its browser process.
  const cookie = {
    name: 'sign-in',
    value: '1',
    domain: 'localhost',
    path: '/',
    secure: false,
    httpOnly: true,
  };
  await own.page.cookies.set([cookie]);
  await own.page.setStorage('local', { origin, items: [['key', 'word']] });
  await assert.rejects(
    own.page.setStorage('local', { origin: 'http://localhost', items: [] }),
    /The page is at/,
  );
  await Promise.all([first.page.close(), own.page.close()]);
  // Both kept pages are closed and the cookie is still there, since the kept process runs on
  // without pages. The other task's page, in a browser of its own, sees none of it.
  assert.deepEqual(await host.keptCookies.all(), [cookie]);
  assert.deepEqual(await other.page.cookies.all(), []);
  const later = await openTask(ownPort, { shared });
  assert.deepEqual(await later.page.storage('local'), { origin, items: [['key', 'word']] });
  // The page leaves the site before its data is cleared, so the later read comes from a newly
  // loaded document.
  await later.page.load('about:blank');
  await host.forget([origin]);
  // Cookies are removed by name and domain, apart from the storage that forget clears by origin.
  await host.keptCookies.remove([cookie]);
  await later.page.load(origin);
  assert.deepEqual(await later.page.storage('local'), { origin, items: [] });
  assert.deepEqual(await host.keptCookies.all(), []);
  await later.end();
});

test('the browser runs on a profile and a pipe of its own, and reaches this computer through the guard as well', () => {
  const proxy = { host: '127.0.0.1', port: 4711 };
  const switches = taskBrowserSwitches({
    profile: '/p',
    headless: true,
    asRoot: false,
    agent: 'Agent',
    proxy,
  });
  // Chromium by default skips the proxy for loopback addresses. <-loopback> takes that exception
  // away, so requests to this computer go through the guard too.
  for (const one of [
    ...['--remote-debugging-pipe', '--user-data-dir=/p', '--user-agent=Agent', '--headless'],
    ...['--proxy-server=127.0.0.1:4711', '--proxy-bypass-list=<-loopback>'],
  ])
    assert(switches.includes(one), one);
  assert(!switches.includes('--no-sandbox'));
  const names = switches.map((each) => each.split('=', 1)[0]);
  assert.equal(
    new Set(names).size,
    names.length,
    'of two switches of one name the browser keeps the last alone',
  );
  const versions = {
    'Chrome/157.0.8103.51': 157,
    'Edg/157.0.4341.60': 157,
    'Chromium 156.0.8078.159 built on': 156,
  };
  for (const [product, major] of Object.entries(versions)) assert.equal(chromeMajor(product), major, product);
  assert.equal(chromeMajor('Browser/1.0'), undefined);
});

test('a cookie is set where the browser would send it', () => {
  // Keyed by the expected URL. The leading dot of a whole-domain cookie is dropped, an IPv6
  // address gets brackets, and an empty path becomes "/".
  const cases = {
    'https://shop.example/a': { domain: '.shop.example', secure: true, path: '/a' },
    'http://[::1]/': { domain: '::1', secure: false, path: '' },
    'http://localhost/': { domain: 'localhost', secure: false, path: '/' },
  };
  for (const [url, cookie] of Object.entries(cases)) assert.equal(cookieUrl(cookie), url);
});

test('a download keeps its name as far as a name is safe', () => {
  // Separators and control characters become "_" and leading dots go, so ../../.bashrc ends as
  // _.._.bashrc. A name of which nothing is left becomes "download".
  const cases = {
    'report (1).pdf': 'report (1).pdf',
    '../../.bashrc': '_.._.bashrc',
    '.profile': 'profile',
    'a\u202egpj.exe': 'a_gpj.exe',
    'line\nbreak': 'line_break',
    '..': 'download',
    '': 'download',
  };
  for (const [suggested, name] of Object.entries(cases)) assert.equal(safeName(suggested), name, suggested);
  // é takes two bytes in UTF-8, so this name has 807 bytes although only 407 characters. The limit
  // of 255 counts bytes, and the ending must survive the cut.
  const long = safeName(`${'é'.repeat(400)}.tar.gz`);
  assert(Buffer.byteLength(long) <= 255 && long.endsWith('.gz'));
});

/**
 * Lets a page try to reach the other task's port under several names, then checks that nothing
 * arrived there.
 */
async function tryEverything({ page, refused }: Task): Promise<void> {
  // The other task's own pages load from that server too, and those visits must not count.
  arrived.length = 0;
  const around = Object.values(networkInterfaces()).flatMap((all = []) =>
    all.filter(({ internal, family }) => !internal && family === 'IPv4').map(({ address }) => address),
  );
  // At most one outer address is tried, and none on a computer without a network. The last name is
  // one that isListed accepts and whose address changes between lookups.
  const hosts = ['localhost', ...around.slice(0, 1), 'turns.lab.example'];
  const targets = hosts.map((name) => `${name}:${otherPort}`);
  await page.load(`http://localhost:${ownPort}/?${targets.join()}`);
  assert.equal(await page.evaluate('tried'), 'everything');
  // The own site may be loaded, but it answers with a redirect to the other task's port. The
  // target of a redirect has to be judged like any first request.
  const redirected = await page.load(`http://localhost:${ownPort}/go?http://${targets[0]}/redirected`);
  assert.deepEqual(redirected, { ok: false, code: 'ERR_BLOCKED_BY_CLIENT' });
  assert.deepEqual(arrived, []);
  // An empty arrived would also result from a page that tried nothing, so one attempt must be on
  // record as refused.
  assert(refused.has(`http://localhost:${otherPort}/fetched`), 'the page did not even try');
}

interface Task {
  readonly page: HostBrowserPage;
  /**
   * The URLs to which allow said no.
   */
  readonly refused: ReadonlySet<string>;
  /** What the core was told, a line each. */
  readonly heard: readonly string[];
  readonly choosers: readonly HostFileChooser[];
  readonly popups: readonly HostBrowserPage[];
  end(): Promise<void>;
}

async function openTask(
  port: number,
  { path = '/', shared }: { readonly path?: string; readonly shared?: ConnectionGuard } = {},
): Promise<Task> {
  const origins = originsOf(port);
  // Without a shared guard each task gets one that knows only its own origins. The parameter asked
  // is the port here and hides the set of that name.
  const proxy = shared ?? (await guardThat((name, asked) => hasLocalTarget(origins, name, asked)));
  // The same origins serve the decision on each request and the guard on each connection, so both
  // layers judge alike what belongs to the task.
  const reach = { origins, reached: new Set<string>(), isListed, withCaptain: false };
  const refused = new Set<string>();
  const heard: string[] = [];
  const choosers: HostFileChooser[] = [];
  const popups: HostBrowserPage[] = [];
  // Popups that may open are given this same object, so what happens in them lands in the same
  // lists as for the page itself.
  const events: HostBrowserEvents = {
    allow: (request) => {
      const { allowed } = decidePageRequest(request, reach);
      if (!allowed) refused.add(request.url);
      return allowed;
    },
    ...{ onNavigated: () => {}, onPageError: () => {}, onConsole: () => {}, onNetwork: () => {} },
    onGone: (reason) => heard.push(`gone ${reason}`),
    onFileChooser: (chooser) => choosers.push(chooser),
    onDialog: (text) => heard.push(`dialog ${text}`),
    onDownload: ({ state, bytes, name }) => heard.push(`download ${state} ${bytes} ${name}`),
    onRefusal: ({ kind, url }) => heard.push(`refused ${kind} ${url}`),
    // push returns the new length, so the comparison holds each time and only the kind decides the
    // answer.
    onAsk: async ({ kind, url }) => heard.push(`ask ${kind} ${url}`) > 0 && kind !== 'passkey',
    onPopup: (url) => {
      if (url.includes('/order')) return { viewport: TASK_BROWSER_PAGE, events };
      heard.push(`popup ${url}`);
      return undefined;
    },
    opened: (page) => popups.push(page),
  };
  const viewport = TASK_BROWSER_PAGE;
  // A shared guard also selects the profile that lasts. Without one the page runs in the browser
  // that ends with its last page.
  const page = await host.open({ viewport, proxy, downloads, events, ...(shared && { kept: true }) });
  await page.load(`http://localhost:${port}${path}`);
  await page.settle();
  const end = async () => {
    // popups is read when end is called, so windows opened during the test are closed as well.
    await Promise.all([page, ...popups].map((each) => each.close()));
  };
  return { page, refused, heard, choosers, popups, end };
}

async function until(isSo: () => boolean): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while (!isSo()) {
    // A function in a template string gives its source text, so the message shows which condition
    // was not met in time.
    assert(Date.now() < end, `It never came: ${isSo}`);
    await wait(20);
  }
}

function find(nodes: readonly BrowserNode[], name: string, role: string): BrowserNode {
  // Both must match exactly and the first match wins. A missing node fails at once with its role
  // and name.
  const found = nodes.find((node) => node.name === name && node.role === role);
  return found ?? assert.fail(`no ${role} ${name}`);
}

function targetOf(node: BrowserNode | undefined): number {
  return node?.target ?? assert.fail('no element');
}

async function clickOn(page: HostBrowserPage, node: BrowserNode | undefined): Promise<void> {
  const { x, y, width, height } = (await page.box(targetOf(node))) ?? assert.fail('not on the page');
  // Clicks the middle of the box, then settles, so that callers can read the page that the click
  // led to.
  await page.click({ x: x + width / 2, y: y + height / 2 });
  await page.settle();
}

const originsOf = (port: number) => new Set([`http://localhost:${port}`]);
const isListed = (name: string) => name.endsWith('.lab.example');

async function guardThat(
  local: (name: string, port: number, from?: string) => boolean,
): Promise<ConnectionGuard> {
  const answers = ['10.0.0.8'];
  const guard = await startConnectionGuard({
    onRefused: () => {},
    listed: isListed,
    local,
    // A name of the network that leads to this computer from the second time on.
    lookup: async () => [answers.pop() ?? '127.0.0.1'],
    connect: async (address, port) => {
      const socket = connect(
        address === '10.0.0.8' ? ownPort : port,
        address === '::1' ? address : '127.0.0.1',
      );
      // The guard gets the socket only once it is connected. A failed connection rejects instead.
      await new Promise((resolve, reject) => socket.once('connect', resolve).once('error', reject));
      return socket;
    },
  });
  guards.push(guard);
  return guard;
}

async function listening(server: Server): Promise<number> {
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, '0.0.0.0', resolve));
  const address = server.address();
  return typeof address === 'object' && address ? address.port : 0;
}

function serveOwn(request: IncomingMessage, response: ServerResponse): void {
  const [path = '', query = ''] = (request.url ?? '').split('?');
  asked.add(path);
  response.setHeader('content-type', path.endsWith('.js') ? 'text/javascript' : 'text/html');
  if (path === '/order') {
    orders.push(query);
    response.end('<title>Thanks</title>');
  } else if (path === '/go') response.writeHead(302, { location: query }).end();
  else if (path === '/private') response.writeHead(401, { 'www-authenticate': 'Basic realm=""' }).end('No.');
  else if (path === '/report') {
    response.writeHead(200, { 'content-disposition': 'attachment; filename=report.txt' }).end('report');
  } else response.end(PAGES[path] ?? (path.endsWith('.js') ? REACHING_WORKER : REACHING_PAGE));
}

/**
 * Also placed in a srcdoc attribute below, where its double quotes have to be escaped.
 */
const FRAME = `<a href="#" onclick="parent.postMessage('', '*')">Inner</a>`;
/**
 * A path that is not listed here and has no route gets the page that tries to reach out, or its
 * worker if it ends in .js.
 */
const PAGES: Readonly<Record<string, string>> = {
  '/frame': FRAME,
  '/unsaved': '<input><script>onbeforeunload = (event) => event.preventDefault()</script>',
  '/shop': `<!doctype html><title>Shop</title>
    <form method=post action="/order?here"><label>Name <input></label><select><option>Aisle<option>Window</select>
      <select multiple><option>Meal<option>Bag<option>Blanket</select>
      <button>Order</button><button formtarget=_blank formaction="/order?apart">Order apart</button></form>
    <time datetime=2026-10-08 title="A Thursday">then</time><input type=file>
    <button onclick="document.title = confirm('Pay now?')">Pay</button>
    <iframe src="/frame"></iframe><iframe sandbox="allow-scripts" srcdoc="${FRAME.replaceAll('"', '&quot;')}"></iframe>
    <p style="margin-top: 2000px">Far below</p>
    <script>pressed = 0; onmessage = () => { pressed += 1; }</script>`,
};
