/*
 * Runs `answerAddress` with small handlers and compares status, headers and body with what the
 * browser should get. The document case is the intricate one: translating the import map changes
 * its hash, so the policy has to carry the new hash or the browser would refuse the map. The other
 * tests cover which content types are translated, and how a missing answer and a failure come out.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { answerAddress } from './servedAnswer.ts';

const request = { address: 'app-frame://x/', method: 'GET', headers: {} };
/**
 * Throws if a line is logged, so the tests that pass it also check for silence.
 */
const unheard = () => assert.fail('nothing to log');
const hashOf = (text: string) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`;

test('a document arrives with its policy and import map translated together', async () => {
  // The carriage return stays in the served body but not in the hashed text, where `\r\n` counts
  // as `\n`.
  const map = '{"imports":{\r\n"a":"app-frame://lib/a.mjs"}}';
  const policy = `script-src ${hashOf(map.replace('\r\n', '\n'))} app-frame://lib`;
  const page = (csp: string, importMap: string) =>
    `<meta http-equiv="Content-Security-Policy" content="${csp}"><script type="importmap">${importMap}</script>`;
  const headers = { 'Content-Type': 'text/html; charset=utf-8', 'Content-Security-Policy': policy };
  const answer = await answerAddress(() => ({ headers, body: page(policy, map) }), request, unheard);

  const servedMap = map.replace('app-frame://lib/', 'https://lib.app-frame.invalid/');
  const servedPolicy = `script-src ${hashOf(servedMap.replace('\r\n', '\n'))} https://lib.app-frame.invalid`;
  assert.equal(answer.body, page(servedPolicy, servedMap));
  assert.equal(answer.headers['content-security-policy'], servedPolicy);
  assert.equal(answer.status, 200);
});

test('style sheets are translated, and other bodies stay to the byte', async () => {
  const body = 'url(app-frame://fonts/a)';
  // The handler's own status passes through: 206 must not become the default 200.
  const served = (type: string) =>
    answerAddress(() => ({ status: 206, headers: { 'content-type': type }, body }), request, unheard);
  assert.equal((await served('text/css')).body, 'url(https://fonts.app-frame.invalid/a)');
  assert.equal((await served('text/javascript')).body, body);
  assert.equal((await served('text/javascript')).status, 206);
});

test('nothing there is not found, and a failing handler is an error that is logged', async () => {
  assert.equal((await answerAddress(() => null, request, unheard)).status, 404);
  const lines: string[] = [];
  const failing = () => Promise.reject(new Error('no disk'));
  assert.equal((await answerAddress(failing, request, (line) => lines.push(line))).status, 500);
  assert.deepEqual(lines, ['app-frame://x/ was not served: Error: no disk']);
});
