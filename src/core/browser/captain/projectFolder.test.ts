/*
 * Checks over real HTTP requests and direct path lookups that a project's folder gives out its
 * plain files and nothing hidden or outside it. Both tests build their own folder on disk, where
 * hidden files and links lie beside the plain ones, so most refusals concern a file that does
 * exist.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { hasProjectPage, serveProject } from './projectFolder.ts';

function projectHere(): string {
  const outside = mkdtempSync(join(tmpdir(), 'outside-'));
  writeFileSync(join(outside, 'key.html'), 'a key');
  const folder = mkdtempSync(join(tmpdir(), 'project-'));
  mkdirSync(join(folder, 'docs'));
  mkdirSync(join(folder, '.git'));
  for (const [name, text] of Object.entries({
    'docs/a b.html': '<p>Hello</p>',
    'docs/empty.css': '',
    '.git/config.html': 'hidden',
    '.env.html': 'hidden',
  })) {
    writeFileSync(join(folder, name), text);
  }
  // Neither link has a hidden name in its own path, so only a check of where it leads can refuse
  // it: one ends outside, the other at a hidden file inside.
  symlinkSync(join(outside, 'key.html'), join(folder, 'docs', 'out.html'));
  symlinkSync(join(folder, '.env.html'), join(folder, 'docs', 'in.html'));
  return folder;
}

test('a project’s folder is served to its own name alone, without what is hidden or lies outside', async (t) => {
  const server = await serveProject(projectHere());
  t.after(() => server.close());
  const ask = (path: string, options: { method?: string; host?: string } = {}) =>
    new Promise<string>((resolve, reject) => {
      const { host, ...rest } = options;
      const sent = request(`${server.origin}${path}`, { ...rest, ...(host && { headers: { host } }) });
      sent.on('error', reject).on('response', async (answer) => {
        const text = (await answer.toArray()).join('');
        // A refusal has neither type nor body, so trimming leaves the bare status, such as "404".
        resolve(`${answer.statusCode} ${answer.headers['content-type'] ?? ''} ${text}`.trim());
      });
      sent.end();
    });
  assert.equal(await ask('/docs/a%20b.html?x=1'), '200 text/html; charset=utf-8 <p>Hello</p>');
  assert.equal(await ask('/docs/empty.css'), '200 text/css; charset=utf-8');
  assert.equal(await ask('/docs/a%20b.html', { host: 'rebound.example' }), '421');
  assert.equal(await ask('/docs/a%20b.html', { method: 'POST' }), '405');
  // URL parsing folds "%2e%2e" between slashes into a step up, but "%2f" keeps its dots until the
  // path is decoded. "/docs" opens but is no file, and "/%zz" fails to decode.
  for (const path of [
    '/docs/out.html',
    '/docs/in.html',
    '/.env.html',
    '/.git/config.html',
    '/docs/%2e%2e/.env.html',
    '/%2e%2e%2f%2e%2e%2fetc/passwd',
    '/docs',
    '/none.html',
    '/%zz',
  ]) {
    assert.equal(await ask(path), '404', path);
  }
});

test('a card names a page only of its own project', async () => {
  const folder = projectHere();
  // The two links and the missing page pass the check of the path's form, and fail only once
  // looked up on disk.
  const cases = {
    'docs/a b.html': true,
    'docs/none.html': false,
    'docs/empty.css': false,
    'docs/out.html': false,
    'docs/in.html': false,
    '../docs/a b.html': false,
    '/docs/a b.html': false,
    'docs//a b.html': false,
    '.env.html': false,
  };
  for (const [path, has] of Object.entries(cases))
    assert.equal(await hasProjectPage(folder, path), has, path);
});
