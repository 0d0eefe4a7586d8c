/*
 * Checks where pages open. Opens by the host and emitted events land in one list, so a single
 * comparison pins the place, the payload and the order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testHost } from '../../../test/standins/testCore.ts';
import { CONTRACT_CHANGES } from '../../shared/contract/contractChanges.ts';
import { asActor, CAPTAIN, type CoreActor } from '../actor.ts';
import { createPageOpener } from './openExternal.ts';

const PAGE = 'https://code.example/login';
/**
 * Names no contract changes, so a sign-in page is refused to it while a plain page still opens
 * there.
 */
const OLD_VIEW: CoreActor = { kind: 'captain', view: 'mac-1' };
/** A view of this very build. */
const VIEW: CoreActor = { kind: 'captain', view: 'mac-1', viewChanges: CONTRACT_CHANGES.names };

function opener(ownWindow: boolean) {
  const heard: unknown[] = [];
  const host = testHost('/nowhere');
  // Sign-in ids are random, so each is overwritten with a fixed one to let whole payloads be
  // compared.
  const pages = createPageOpener(
    { app: { ...host.app, ownWindow }, openExternal: async (url) => void heard.push(['here', url]) },
    (channel, payload) => void heard.push([channel, { ...payload, ...('id' in payload && { id: 'id' }) }]),
  );
  return { pages, heard };
}

test('a page opens where the captain looks', async () => {
  // Opened on this computer, the sign-in is never registered, so its port and signal go unused and
  // add no event.
  const signIn = { port: 4711, ended: AbortSignal.timeout(0) };
  const { pages, heard } = opener(true);
  await asActor(CAPTAIN, () => pages.openPage(PAGE));
  await asActor(CAPTAIN, () => pages.openSignInPage(PAGE, signIn));
  await asActor(OLD_VIEW, () => pages.openPage(PAGE));
  assert.deepEqual(heard, [
    ['here', PAGE],
    ['here', PAGE],
    ['amx:app:open-page', { url: PAGE }],
  ]);
  const windowless = opener(false);
  await windowless.pages.openPage(PAGE);
  assert.deepEqual(windowless.heard, [['amx:app:open-page', { url: PAGE }]]);
});

test('a sign-in page goes to a view that can hand its answer back, until the sign-in ends', async () => {
  const { pages, heard } = opener(true);
  const ending = new AbortController();
  const signIn = { port: 4711, ended: ending.signal };
  // The refusal comes before anything is registered or emitted, so the list below starts with the
  // newer view's page.
  await assert.rejects(
    asActor(OLD_VIEW, () => pages.openSignInPage(PAGE, signIn)),
    /Update it there/,
  );
  await asActor(VIEW, () => pages.openSignInPage(PAGE, signIn));
  // Aborting runs the listener synchronously, so the end event is already in the list at the next
  // line.
  ending.abort();
  assert.deepEqual(heard, [
    ['amx:app:sign-in-page', { url: PAGE, id: 'id', port: 4711 }],
    ['amx:app:sign-in-ended', { id: 'id' }],
  ]);
  for (const closed of ['file:///etc/passwd', 'http://code.example/', 'javascript:alert(1)', 'no address']) {
    // Even without a sign-in the address is checked here first, which is why the message differs
    // from that of openPage.
    await assert.rejects(pages.openSignInPage(closed), /^Error: Could not open the sign-in page\.$/);
    await assert.rejects(pages.openPage(closed), /^Error: Could not open the page\.$/);
  }
});
