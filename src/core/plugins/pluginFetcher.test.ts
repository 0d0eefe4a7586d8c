import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { PluginFetcher } from './pluginFetcher.ts';
import { PLUGIN_BYTES_CAP, PLUGIN_FILE_CAP, type PluginPlace } from './pluginSource.ts';

const TOO_BIG = /^It is too big for a panel: at most 200 files and 2 MB\.$/;

function folderFor(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-plugins-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A folder with these files. */
function panelIn(folder: string, files: Readonly<Record<string, string>>): string {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return folder;
}

async function refusalOf(place: PluginPlace, workDir: string): Promise<string> {
  const error = await new PluginFetcher().fetch({ ...place, workDir }).catch((reason: unknown) => reason);
  assert.ok(error instanceof Error && error.name === 'PluginSourceError', String(error));
  return error.message;
}

test('a folder is taken as plain files, within its caps', async (t) => {
  const folder = folderFor(t);
  const files = {
    'panel.tsx': 'page',
    'cards/day.tsx': 'day',
    'node_modules/x/index.js': 'x',
    '.git/config': 'x',
  };
  const made = panelIn(join(folder, 'made'), files);
  const place = { source: 'path', spec: ` ${made} ` } as const;
  const taken = await new PluginFetcher().fetch({ ...place, workDir: join(folder, 'work', 'one') });
  assert.deepEqual(
    taken.map(({ path }) => path),
    ['cards/day.tsx', 'panel.tsx'],
  );
  assert.equal(readFileSync(join(folder, 'work/one/files/cards/day.tsx'), 'utf8'), 'day');

  for (const spec of ['  ', '-rf', '--upload-pack=x']) {
    assert.match(await refusalOf({ source: 'git', spec }, join(folder, 'none')), /^Name where|not a place/);
  }
  assert.equal(existsSync(join(folder, 'none')), false, 'nothing was made or run');

  const refusals: readonly (readonly [make: (dir: string) => void, words: RegExp])[] = [
    [
      (dir) => symlinkSync('/etc/passwd', join(dir, 'cards/linked.tsx')),
      /^It holds a link \(cards\/linked\.tsx\)/,
    ],
    [(dir) => symlinkSync('..', join(dir, 'up')), /^It holds a link \(up\)/],
    [(dir) => execFileSync('mkfifo', [join(dir, 'pipe')]), /^It holds something that is not a file \(pipe\)/],
    // 8 GB that no memory holds.
    [(dir) => sparse(join(dir, 'huge.bin'), 8 * 1024 ** 3), TOO_BIG],
    [(dir) => sparse(join(dir, 'rest.bin'), PLUGIN_BYTES_CAP - 7 + 1), TOO_BIG],
    [
      (dir) =>
        panelIn(
          dir,
          Object.fromEntries(Array.from({ length: PLUGIN_FILE_CAP - 1 }, (_, n) => [`f${n}`, ''])),
        ),
      TOO_BIG,
    ],
  ];
  for (const [number, [make, words]] of refusals.entries()) {
    const dir = panelIn(join(folder, `bad${number}`), { 'panel.tsx': 'page', 'cards/day.tsx': 'day' });
    make(dir);
    assert.match(await refusalOf({ source: 'path', spec: dir }, join(folder, 'work', `bad${number}`)), words);
  }
  assert.match(await refusalOf({ source: 'path', spec: 'made' }, join(folder, 'work', 'r')), /no whole path/);
  assert.match(
    await refusalOf({ source: 'path', spec: join(folder, 'gone') }, join(folder, 'work', 'g')),
    /no folder/,
  );
});

test('a repository is fetched without its history, hooks and submodules', async (t) => {
  const folder = folderFor(t);
  const made = panelIn(join(folder, 'made'), { 'panel.tsx': 'page', 'manifest.json': '{}' });
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', made, '-c', 'user.name=A', '-c', 'user.email=a@example.com', ...args], {
      stdio: 'pipe',
    });
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'Make a panel');
  const workDir = join(folder, 'work');
  const taken = await new PluginFetcher().fetch({ source: 'git', spec: made, workDir });
  assert.deepEqual(
    taken.map(({ path }) => path),
    ['manifest.json', 'panel.tsx'],
  );
  symlinkSync('/etc/passwd', join(made, 'linked'));
  git('add', '.');
  git('commit', '-qm', 'Add a link');
  assert.match(
    await refusalOf({ source: 'git', spec: made }, join(folder, 'linked')),
    /^It holds a link \(linked\)/,
  );
  const ran = join(folder, 'ran');
  for (const spec of [join(folder, 'gone'), `ext::sh -c touch% ${ran}`]) {
    assert.match(await refusalOf({ source: 'git', spec }, join(folder, 'no')), /^It could not be fetched: /);
    rmSync(join(folder, 'no'), { recursive: true });
  }
  assert.equal(existsSync(ran), false);
});

test('a package is fetched from its registry, and one that would unpack to more than the cap is not unpacked', async (t) => {
  const folder = folderFor(t);
  const packages: Readonly<Record<string, Buffer>> = {
    tides: archive(folder, {
      'package/panel.tsx': 'page',
      'package/package.json': '{"scripts":{"prepare":"touch ran"}}',
    }),
    bomb: archive(folder, { 'package/panel.tsx': randomBytes(10_000).toString('hex').repeat(400) }),
  };
  const server = createServer(({ url = '' }, response) => {
    const name = url.slice(1).replace(/\.tgz$/, '');
    const packed = packages[name];
    if (packed === undefined) return response.writeHead(404).end('{"error":"not found"}');
    if (url.endsWith('.tgz')) return response.end(packed);
    const dist = { tarball: `http://${response.req.headers.host}/${name}.tgz` };
    return response.end(
      JSON.stringify({
        name,
        'dist-tags': { latest: '1.0.0' },
        versions: { '1.0.0': { name, version: '1.0.0', dist } },
      }),
    );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const around = {
    npm_config_registry: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    npm_config_cache: join(folder, 'cache'),
  };
  const before = Object.fromEntries(Object.keys(around).map((name) => [name, process.env[name]]));
  Object.assign(process.env, around);
  t.after(() => {
    for (const [name, value] of Object.entries(before)) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
    server.close();
  });
  const taken = await new PluginFetcher().fetch({
    source: 'npm',
    spec: 'tides@1',
    workDir: join(folder, 'work'),
  });
  assert.deepEqual(
    taken.map(({ path }) => path),
    ['package.json', 'panel.tsx'],
  );
  assert.match(await refusalOf({ source: 'npm', spec: 'bomb' }, join(folder, 'bomb')), TOO_BIG);
  assert.match(
    await refusalOf({ source: 'npm', spec: 'unknown' }, join(folder, 'unknown')),
    /^It could not be fetched: .*404/s,
  );
  for (const spec of ['..', '../made', `file:${folder}`, 'tides@..', 'a/b', 'http://127.0.0.1/x.tgz']) {
    assert.match(
      await refusalOf({ source: 'npm', spec }, join(folder, 'names')),
      /is no name of a package/,
      spec,
    );
  }
});

function sparse(path: string, bytes: number): void {
  writeFileSync(path, '');
  truncateSync(path, bytes);
}

function archive(folder: string, files: Readonly<Record<string, string>>): Buffer {
  const made = mkdtempSync(join(folder, 'archive-'));
  panelIn(made, files);
  return gzipSync(execFileSync('tar', ['-c', '-C', made, 'package'], { maxBuffer: 128 * 1024 * 1024 }));
}

test('a fetch from a host that says nothing ends as soon as it is called off', async (t) => {
  const calls = new AbortController();
  const server = createServer(() => calls.abort(new Error('The turn has ended')));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const { signal } = calls;
  const place = { source: 'git', spec: `http://127.0.0.1:${port}/tides.git` } as const;
  await assert.rejects(
    new PluginFetcher().fetch({ ...place, workDir: folderFor(t), signal }),
    /turn has ended/,
  );
});
