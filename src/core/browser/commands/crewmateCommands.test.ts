/*
 * Drives a crewmate's browser commands against a scripted engine, and checks both the words that
 * come back and what the page was made to do. A typical test opens the sign-up form, then uses
 * refs from that answer, such as g1:e3, in later commands. State carries over between commands: a
 * load makes refs with a new g number, news is told once, and a stopped browser is remembered.
 * Timers are mocked where a command has to run out of its 30 seconds.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  type ScriptedDocument,
  type ScriptedElement,
  ScriptedEngine,
  type ScriptedPage,
} from '../../../../test/standins/scriptedBrowser.ts';
import { crewmateBrowsersHere } from '../../../../test/standins/taskBrowsersHere.ts';
import type { HostFileChooser } from '../../../shared/browser/engine.ts';

const SITE = 'http://localhost:5173';
const SIGN_UP = `${SITE}/signup`;

/**
 * The heading has no target and gets no ref. The controls are numbered from e1 in their order, so
 * on the first page target 3, the Send button, is g1:e3.
 */
const FORM: readonly ScriptedElement[] = [
  { role: 'heading', name: 'Sign up', properties: { level: 1 } },
  { role: 'textbox', name: 'Name', target: 1 },
  { role: 'combobox', name: 'Seat', target: 2, value: 'Aisle', options: ['Aisle', 'Window'] },
  { role: 'button', name: 'Send', target: 3 },
];

/**
 * What `more` holds replaces parts of the sign-up document, such as its elements, or adds a click
 * handler; `others` adds documents at further addresses.
 */
function siteWith(
  more: Partial<ScriptedDocument> = {},
  others: Readonly<Record<string, ScriptedDocument>> = {},
) {
  return new ScriptedEngine({ [SIGN_UP]: { title: 'Sign up', elements: FORM, ...more }, ...others });
}

/**
 * The form is already open when a test gets this, so its refs begin with g1 and `page.did` holds
 * what the test itself causes.
 */
async function opened(engine: ScriptedEngine, options: Parameters<typeof crewmateBrowsersHere>[1] = {}) {
  const here = crewmateBrowsersHere(engine, options);
  const answer = await here.crewmate.navigate({ url: SIGN_UP });
  const page = engine.pages.at(-1) as ScriptedPage;
  return { ...here, answer, page };
}

test('an open answers with the page, and an action with what it changed', async () => {
  const { crewmate, answer, notes, page } = await opened(siteWith());
  assert.equal(
    answer.text,
    [
      `Opened ${SIGN_UP}.`,
      `Page: "Sign up" at ${SIGN_UP}`,
      'outline: lines 1-4 of 4',
      'heading "Sign up" (level 1)',
      'textbox "Name" [g1:e1]',
      'combobox "Seat" [g1:e2]: "Aisle" (options: Aisle, Window)',
      'button "Send" [g1:e3]',
    ].join('\n'),
  );
  assert.deepEqual(answer.page, { title: 'Sign up', url: SIGN_UP, controls: 3, errors: 0, refs: 'g1' });
  assert.deepEqual(notes, [`t: opened its browser at ${SITE}`]);
  await crewmate.act({ action: 'set', ref: 'g1:e1', text: 'Ann' });
  // Changes are measured from the last answer. The set before this has already told of Ann, so the
  // Tab has nothing to add.
  const pressed = await crewmate.act({ action: 'press', key: 'Tab' });
  assert.equal(
    pressed.text,
    'refs: g1\ndid: Pressed Tab. The page did not move.\nchanged: nothing changed in the outline.',
  );
  const filled = await crewmate.act({
    ...{ action: 'fill' },
    fields: [
      { ref: 'G1:E1', text: '' },
      { ref: 'g1:e2', text: 'Window' },
    ],
  });
  assert.equal(filled.did, 'Filled textbox "Name" [g1:e1], combobox "Seat" [g1:e2]. The page did not move.');
  assert.match(filled.body ?? '', /^changed:\n\+ line 2: textbox "Name" \[g1:e1\]\n\+ line 3: .*"Window"/);
  // The empty text of the fill became the Delete, and choosing Window left no entry here.
  assert.deepEqual(page.did, ['type Ann', 'press Tab', 'press Delete']);
  const fields = [
    { ref: 'g1:e1', text: 'Bo' },
    { ref: 'g1:e2', text: 'Roof' },
  ];
  // Bo is typed before Roof turns out to be no option. The answer counts as refused, yet begins
  // with the field that was filled, so that nobody fills it again.
  const half = await crewmate.act({ action: 'fill', fields });
  assert.equal(half.refused, 'refused');
  assert.match(
    half.text,
    /^Filled textbox "Name" \[g1:e1\]\. combobox .* has no option "Roof"\. Its options: "Aisle", "Window"$/,
  );
});

test('a page that moves late, or closes itself, is told as what it did', async () => {
  const next = `${SITE}/done`;
  let readings = 0;
  const engine = siteWith(
    {
      // Send posts a form whose answer comes late: the request is logged at once, but the next
      // page loads only at the 40th reading of the address. An action that stopped waiting before
      // that would say that the page did not move.
      clicked: (target, page) => {
        if (target !== 3) return;
        const { events } = page.options;
        events.onNetwork({ kind: 'request', id: 'form', method: 'POST', type: 'Document', url: next });
        const url = page.url;
        page.url = () => {
          readings += 1;
          // Exactly 40, so that later readings don't load the page again.
          if (readings === 40) {
            events.onNetwork({ kind: 'response', id: 'form', status: 200 });
            void page.load(next);
          }
          return url();
        };
      },
    },
    { [next]: { title: 'Done', elements: [{ role: 'heading', name: 'Thank you' }] } },
  );
  const { crewmate, page } = await opened(engine);
  const sent = await crewmate.act({ action: 'click', ref: 'g1:e3' });
  assert.equal(sent.did, `Clicked button "Send" [g1:e3]. The page moved to ${next}: "Done".`);
  // The action ended on another document, so the answer shows the new outline from its top instead
  // of a list of changes.
  assert.match(sent.body ?? '', /^outline: lines 1-1 of 1\nheading "Thank you"$/);
  assert.deepEqual(page.did.at(-1), 'click 40 35');

  // This POST is never answered and the page stays where it is. As it is no GET and wasn't in the
  // log before the click, the answer names it as still awaited.
  const slow = siteWith({
    clicked: (_, { options: { events } }) =>
      events.onNetwork({ kind: 'request', id: 'order', method: 'POST', type: 'Fetch', url: `${SITE}/order` }),
  });
  const ordered = await (await opened(slow)).crewmate.act({ action: 'click', ref: 'g1:e3' });
  assert.match(
    ordered.did ?? '',
    /did not move, and still waits for the answer to POST .*\/order: wait for that/,
  );

  // The page ends during the click, so it can't be read afterwards. The click had already been
  // noted as done, which makes this an answer that tells of it and not a refusal.
  const closing = await opened(siteWith({ clicked: (_, page) => page.end('closed itself') }));
  const last = await closing.crewmate.act({ action: 'click', ref: 'g1:e3' });
  assert.equal(last.refused, undefined);
  assert.match(last.text, /Clicked button "Send".*\n.*stopped working \(closed itself\)/);
});

test('a ref that names nothing on the page says why', async () => {
  const { crewmate, commands, browsers } = await opened(siteWith());
  const click = async (ref: string) => (await crewmate.act({ action: 'click', ref })).text;
  assert.match(await click('g1:e9'), /^There is no g1:e9 on the page now\./);
  // The reload moves the refs on to g2, so g1:e1 is recognised as one from before instead of
  // naming the same field again.
  await crewmate.navigate({ go: 'reload' });
  assert.match(await click('g1:e1'), /^g1:e1 is from a page this browser showed before it moved\./);
  await crewmate.close({});
  assert.equal(await click('g2:e1'), 'No browser is open for this task.');
  // The g number goes on counting across the browsers of one task: g1 for the first open, g2 for
  // the reload, g3 here. An old ref can therefore never hit a control of the new browser by
  // chance.
  await crewmate.navigate({ url: SIGN_UP });
  assert.match(await click('g2:e1'), /^g2:e1 is from an earlier browser of this task/);
  assert.match(await click('g3:e3'), /did: Clicked button "Send" \[g3:e3\]/);
  // Each task counts for itself, so another one starts at g1 while the first is at g3.
  const other = await commands.forTask('other').navigate({ url: SIGN_UP });
  assert.equal(other.page?.refs, 'g1');
  assert.equal(browsers.openCount, 2);
});

test('an address that is not for task browsers starts none, and one that nothing answers says what to do', async () => {
  const engine = siteWith({}, { [`${SITE}/broken`]: { title: 'Broken', status: 404 } });
  const { crewmate, guards } = crewmateBrowsersHere(engine, {
    ownerOfPort: (port) => (port === 4000 ? 'other' : undefined),
  });
  const open = (url: string) => crewmate.navigate({ url });
  for (const [url, words] of [
    ['http://example.com/a', /over plain http only when it is a private site the captain allowed/],
    ['https://192.168.1.1/', /private network/],
    ['localhost:5173', /whole web addresses/],
    ['http://localhost:4000/', /^A program of another task answers at localhost:4000/],
  ] as const) {
    const { text, refused } = await open(url);
    assert.match(text, words);
    assert.equal(refused, 'refused');
  }
  // The refusals came before anything was started for the task.
  assert.equal(guards.length, 0);
  assert.match(
    (await open(`${SITE}/gone`)).text,
    /^Nothing answered at .*\/gone\. Start the project's server first/,
  );
  // A 404 is still an answer, so the page opens and its status is told along with it, unlike the
  // address before it, where nothing answered.
  assert.match((await open(`${SITE}/broken`)).text, /The server answered 404\./);
  assert.match(
    (await crewmate.navigate({ go: 'back' })).text,
    /^There is no page to go to in that direction/,
  );
});

test('words are waited for as long as the page may take, and no longer', async () => {
  const { crewmate, page, browsers } = await opened(siteWith());
  // Case doesn't matter in the search: "send" finds the button "Send".
  assert.match(
    (await crewmate.inspect({ waitFor: 'send' })).text,
    /^Found "send" on line 4\.\noutline: lines/,
  );
  // Bound to its page, since the replacement below calls it as a plain function.
  const nodes = page.nodes.bind(page);
  let reads = 0;
  page.nodes = () => {
    reads += 1;
    return nodes();
  };
  const { text } = await crewmate.inspect({ waitFor: 'Booking confirmed' });
  assert.match(text, /^Waited 10 seconds; "Booking confirmed" did not appear\./);
  // So many reads show that the page is looked at again and again during the wait, and not just
  // once at its end.
  assert(reads > 30);
  // The wait counts as the latest thing done, although the words never came.
  const fact = browsers.fact('t');
  assert(fact?.state === 'open');
  assert.equal(fact.did, 'waited for "Booking confirmed"');
});

test('a load that never ends is given up, and the next command runs', async (t) => {
  const { crewmate, page } = await opened(siteWith());
  // Mocked only once the page is open, so the opening itself runs on real timers.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  page.loads = new Promise(() => {});
  const load = crewmate.navigate({ url: SIGN_UP });
  // Sent while the load still has its turn, so it waits behind it. Its own 30 seconds begin only
  // with its own turn, and the tick below doesn't use them up.
  const read = crewmate.inspect({});
  // Lets the load set its timer first; a timer set after the tick would not have run out.
  await nextTurn();
  t.mock.timers.tick(30_000);
  assert.equal((await load).text, 'The browser did not load the page within 30 seconds.');
  assert.match((await read).text, /^outline: lines 1-4 of 4/);
});

test('a click says what got it, and that it was made also where the page never answers it', async (t) => {
  const { crewmate, page } = await opened(siteWith());
  // Only the Name field is covered. A covered control is clicked all the same, and the answer says
  // that something else lies there.
  page.show({ elements: FORM.map((element) => ({ ...element, isCovered: element.target === 1 })) });
  const covered = await crewmate.act({ action: 'click', ref: 'g1:e1' });
  assert.match(
    covered.did ?? '',
    /^Clicked where textbox "Name" \[g1:e1\] is, but another element lies over it/,
  );
  t.mock.timers.enable({ apis: ['setTimeout'] });
  page.clicks = new Promise(() => {});
  const frozen = crewmate.act({ action: 'click', ref: 'g1:e3' });
  // The covered click was the first, so this waits until the second has reached the page. Were the
  // clock moved earlier, the command could end before there was a click to tell of.
  while (page.did.filter((did) => did.startsWith('click')).length < 2) await nextTurn();
  t.mock.timers.tick(30_000);
  const { text, refused } = await frozen;
  assert.match(
    text,
    /Clicked button "Send" \[g1:e3\]\.\s+The browser did not read the page within 30 seconds\.$/,
  );
  // Running late is a RefusedCommand too, but once the signal has aborted and something was done,
  // runCommand gives an answer. A refusal would invite the crewmate to click again.
  assert.equal(refused, undefined);
});

test('pictures get one safe name in the evidence folder, through no link', async () => {
  const { crewmate, folder, page } = await opened(siteWith());
  const evidence = join(folder, 't');
  mkdirSync(evidence);
  writeFileSync(join(folder, 'secret'), 'untouched');
  // Both links stand at names that the captures below would use, and lead to a file outside the
  // evidence folder.
  symlinkSync(join(folder, 'secret'), join(evidence, 'page-1.png'));
  symlinkSync(join(folder, 'secret'), join(evidence, 'form.png'));
  // The path parts and the spelling of the name are reduced to form-after-submit.png, inside the
  // evidence folder.
  const named = await crewmate.capture({ name: '../Form after Submit.png', fullPage: true });
  assert.equal(named.did, `Saved the whole page as ${join(evidence, 'form-after-submit.png')} (1280×2400).`);
  assert.equal(Buffer.from(named.image?.data ?? '', 'base64').toString(), 'a picture');
  await crewmate.capture({ name: 'form' });
  // Nothing of this name can be used, so the picture gets a number. The link already holds
  // page-1.png, which makes it page-2.png.
  const numbered = await crewmate.capture({ name: '???' });
  assert.equal(numbered.picture?.path, join(evidence, 'page-2.png'));
  // Had the capture named form written through the link at form.png, this file would hold a
  // picture now.
  assert.equal(readFileSync(join(folder, 'secret'), 'utf8'), 'untouched');
  assert.deepEqual(readdirSync(evidence), ['form-after-submit.png', 'form.png', 'page-1.png', 'page-2.png']);
  assert.deepEqual(page.did, ['capture', 'capture', 'capture']);
});

test('only the task’s own files are attached', async () => {
  const { crewmate, folder, page } = await opened(siteWith());
  writeFileSync(join(folder, 'a.txt'), 'a');
  // The link lies in the working copy but leads out of it, and links are resolved before the
  // folder is checked.
  symlinkSync('/etc/hostname', join(folder, 'link.txt'));
  const chosen: string[][] = [];
  const chooser: HostFileChooser = { multiple: false, choose: async (files) => void chosen.push([...files]) };
  const upload = async (...files: string[]) => (await crewmate.act({ action: 'upload', files })).text;
  assert.match(await upload('a.txt'), /^The page asks for no file now/);
  page.options.events.onFileChooser(chooser);
  assert.match((await crewmate.inspect({})).text, /^The page waits for a file/);
  // An absolute path, a path upwards, a link that leads out and a missing file all get the same
  // refusal.
  for (const path of ['/etc/hostname', '../../etc/hostname', 'link.txt', 'missing.txt']) {
    assert.match(await upload(path), /is no file of your working copy/, path);
  }
  // This chooser takes one file, and the same name twice counts as two.
  assert.match(await upload('a.txt', 'a.txt'), /one file alone/);
  assert.match(await upload('a.txt'), /did: Attached a\.txt\./);
  // The refused uploads never got to the chooser and left it waiting. What it gets in the end is
  // the full path, not the name that was given.
  assert.deepEqual(chosen, [[join(folder, 'a.txt')]]);
});

test('what pages did between two commands is told once, at the head of the next answer', async () => {
  const { crewmate, page } = await opened(siteWith());
  const { events } = page.options;
  events.onPageError('TypeError: x is undefined\n  at main.js:1');
  // Reported like an error, but not counted as one of the page: the count below is 1 after two
  // reports.
  events.onPageError('net::ERR_BLOCKED_BY_CLIENT');
  events.onDialog('confirm: Pay now?');
  // A request from within the page to another port than the 5173 that was opened is news of its
  // own.
  events.allow({ url: 'http://localhost:8080/api', topLevel: false });
  // The passkey is declined at once, without waiting for `ended`, and the crewmate hears of it
  // with the next answer.
  assert.equal(
    await events.onAsk({ kind: 'passkey', url: 'https://id.example', ended: new Promise(() => {}) }),
    false,
  );
  const { text, page: head } = await crewmate.inspect({});
  assert.equal(head?.errors, 1);
  assert.match(text, /The page logged errors:\n- TypeError: x is undefined at main\.js:1\n/);
  assert.match(text, /confirm: Pay now\?/);
  assert.match(text, /localhost:8080: a port of this computer that your browser has not opened yet/);
  assert.match(text, /- id\.example: it asked for a passkey, .* \(emit_card browser_handoff\)\./);
  // The second answer starts with the outline, since the first used up the news.
  assert.match((await crewmate.inspect({})).text, /^outline: /);
});

test('a second page is the one that commands act on until it is closed', async () => {
  const engine = siteWith(
    {},
    { 'https://pay.example/': { title: 'Pay', elements: [{ role: 'button', name: 'Pay', target: 1 }] } },
  );
  const { crewmate, page } = await opened(engine);
  await page.opensPage('https://pay.example/');
  const { text } = await crewmate.inspect({});
  assert.match(
    text,
    /^- The page opened a second page at pay\.example, page 2, and your commands act on it now\./,
  );
  // The second page has a g number of its own, so its e1 can't be mixed up with the Name field,
  // g1:e1.
  assert.match(text, /button "Pay" \[g2:e1\]/);
  assert.match(
    (await crewmate.pages({})).text,
    /^1\. "Sign up" at .*\n2\. "Pay" at .* \(your commands act on it\)$/,
  );
  // The first page can't be closed by its number. Closing without a number, as at the end of this
  // test, stops the whole browser.
  assert.match((await crewmate.close({ page: 1 })).text, /^Page 1 is this browser's own page\./);
  assert.match((await crewmate.close({ page: 3 })).text, /^There is no page 3\./);
  assert.match(
    (await crewmate.close({ page: 2 })).text,
    /^Closed page 2 \(pay\.example\); your commands act on page 1\./,
  );
  assert.equal(engine.openPages.length, 1);
  assert.match((await crewmate.close({})).text, /^Stopped this task's browser/);
});

test('a browser that follows a stopped one says that it is fresh', async () => {
  const { crewmate, browsers } = await opened(siteWith());
  await browsers.stopByCaptain('t');
  const words = "This task's browser was stopped by the captain.";
  // Read twice, because the reason isn't used up like news: it is the answer for as long as no
  // browser is open.
  for (let read = 0; read < 2; read += 1) assert.equal((await crewmate.inspect({})).text, words);
  const fresh =
    'Your earlier browser was stopped by the captain, so this is a fresh one with nothing signed in.';
  assert((await crewmate.navigate({ url: SIGN_UP })).text.startsWith(fresh));
  // On the new browser, though, the earlier one is mentioned only in the first answer.
  assert(!(await crewmate.inspect({})).text.includes('earlier'));
});

test('what the captain did and saw on a page stays theirs after they hand it back', async () => {
  // Three ways for a secret to get on a page: the captain types the card number, the code comes
  // with the address, and the key is shown by the page itself.
  const [card, code, key] = ['4111 1111 1111 1111', 'code-5f3a', 'sk-live-aB3dE5fG7h'];
  const account = `${SITE}/account`;
  const elements: readonly ScriptedElement[] = [
    { role: 'textbox', name: 'Card number', target: 1 },
    { role: 'button', name: `Copy ${key}`, target: 2 },
    { role: 'combobox', name: 'Key', target: 3, options: [key] },
    { role: 'StaticText', name: `Welcome from ${SITE}/cb?code=${code}` },
  ];
  const engine = siteWith(
    {},
    { [account]: { title: `Keys: ${key}`, elements }, [`${SITE}/plain`]: { title: 'Plain' } },
  );
  const { crewmate, browsers, page } = await opened(engine);
  const browser = browsers.current('t');
  assert(browser);

  const waiting = crewmate.inspect({ waitFor: 'Welcome' });
  // Lets the wait begin, so that the captain interrupts a running command and isn't there before
  // it.
  await nextTurn();
  // Already at this step the browser counts as the captain's, so the ended wait says that they
  // took it. Commands sent after the next step are refused without running.
  browsers.handTo(browser, 'taking');
  assert.match((await waiting).text, /^Then the captain took this task's browser/);
  browsers.handTo(browser, 'captain');
  assert.match(
    (await crewmate.act({ action: 'press', key: 'Tab' })).text,
    /^The captain has this task's browser now/,
  );
  await page.load(`${account}?code=${code}`);
  await page.focus(1, true);
  await page.insertText(card);
  // The page repeats the secrets in its error and its console, which the crewmate can ask for
  // later.
  page.options.events.onPageError(`refused ${card}`);
  page.options.events.onConsole({ level: 'log', text: `signed in with ${code}` });
  browsers.handTo(browser, undefined);

  // Marks where the captain's part ends, so that the check for the click looks only at what the
  // crewmate caused.
  const clicked = engine.pages[0]?.did.length;
  // The checks below pick from this list by position: 5 is the click, 6 the select, 9 the picture
  // of the page and 12 the network list. A command added in between would shift them.
  const answers = [
    await crewmate.act({ action: 'press', key: 'Tab' }),
    await crewmate.act({ action: 'press', key: 'Tab' }),
    await crewmate.inspect({}),
    await crewmate.inspect({ ref: 'g2:e1' }),
    await crewmate.inspect({ ref: 'g2:e2' }),
    await crewmate.act({ action: 'click', ref: 'g2:e2' }),
    await crewmate.act({ action: 'select', ref: 'g2:e3', option: 'another' }),
    await crewmate.pages({}),
    await crewmate.inspect({ show: 'console' }),
    await crewmate.capture({}),
    await crewmate.capture({ ref: 'g2:e2' }),
    await crewmate.navigate({ go: 'reload' }),
    await crewmate.inspect({ show: 'network' }),
  ];
  assert.match(
    answers[0]?.body ?? '',
    /^outline: lines 1-4 of 4\ntextbox "Card number" \[g2:e1\] \(value hidden\)\n/,
  );
  assert.match(answers[1]?.body ?? '', /^changed: nothing changed in the outline\.$/);
  assert.match(answers[5]?.did ?? '', /^Clicked button "Copy \[key hidden\]" \[g2:e2\]/);
  // No option is called "another", so the refusal lists the options, and the key has to be hidden
  // there as well.
  assert.match(answers[6]?.text ?? '', /Its options: "\[key hidden\]"$/);
  assert.match(answers[9]?.text ?? '', /^Did not photograph the page: it shows a key/);
  // The address is listed without its query, which held the code.
  assert.match(answers[12]?.text ?? '', /- GET http:\/\/localhost:5173\/account \(Document; status 200\)/);
  // Hiding the key in the button's name changes only the words; the click still lands on the
  // button.
  assert(clicked && engine.pages[0]?.did.slice(clicked).includes('click 30 25'));
  // A search repeats what it looked for in quotes. That first quoted mention is taken out, so that
  // only a secret which the page gave away fails the check.
  for (const secret of [card, code, key]) {
    assert(!JSON.stringify(answers).includes(secret), secret);
    assert(!(await crewmate.inspect({ find: secret })).body?.replace(`"${secret}"`, '').includes(secret));
  }

  // With the key gone from the elements and the title, a picture is allowed again. The card number
  // is typed anew, and its field is covered in the picture instead of preventing it.
  page.show({ elements: elements.slice(0, 1), title: 'Account' });
  await page.focus(1, true);
  await page.insertText(card);
  assert.equal((await crewmate.capture({})).refused, undefined);
  assert.equal(page.did.at(-1), 'capture 1', 'the field is covered');
});

test('a link that lies beside the window is followed by the keyboard, since no pointer gets there', async () => {
  // The right edge lies at -9999 + 60 = -9939, far left of the window.
  const skip = { role: 'link', name: 'Skip', target: 1, box: { x: -9999, y: 5, width: 60, height: 10 } };
  const { crewmate, page } = await opened(siteWith({ elements: [skip] }));
  await crewmate.act({ action: 'click', ref: 'g1:e1' });
  assert.deepEqual(
    page.did.filter((one) => /^(?:click|press)/.test(one)),
    ['press Enter'],
  );
});

test('a page that closed itself is told apart from one that failed', async () => {
  const { crewmate, page } = await opened(siteWith());
  for (const [reason, words] of [
    ['closed itself', 'closed itself.'],
    ['crashed', 'stopped working and was closed.'],
  ] as const) {
    // Both rounds expect page 2, since the number is free again once the page before has ended.
    (await page.opensPage(SIGN_UP))?.end(reason);
    const { text } = await crewmate.inspect({});
    assert(text.includes(`- Page 2 (localhost:5173) ${words}`), text);
  }
});
