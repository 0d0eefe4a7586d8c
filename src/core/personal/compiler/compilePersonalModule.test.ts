/*
 * Runs the compiler on real files in a folder made for each test. The helper `panels` writes the
 * sources and returns a `compile` bound to that folder and its cache. The tests cover running the
 * result, reusing or renewing a build, recovering from a dead compiler process, and refusing
 * imports. Steps within a test build on each other, since they edit the same sources and share
 * what was compiled before.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { write } from '../../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import type { PersonalModuleKind } from '../../../shared/panels/panelFiles.ts';
import { compilePersonalModule } from './compilePersonalModule.ts';
import { PersonalCompileError } from './personalCompileError.ts';

/**
 * The JSX adds an import of `react/jsx-runtime` to the written one of `react`, so both must be
 * among the app's modules.
 */
const PAGE = `import { useState } from 'react';
export default () => <p>{useState(4)[0]}</p>;`;

test('a server module is compiled into one that Node.js runs as it is', async (t) => {
  // Covers a built-in with and without `node:`, a type import that vanishes, and an own file named
  // without its ending.
  const { compile } = panels(t, {
    'clock/server.ts': `import os from 'node:os';
      import { sep } from 'path';
      import type { ServerModule } from '@ambrovex/contracts';
      import { double } from './math';
      export default { actions: { look: () => [typeof os.hostname(), sep, double(2)] } } satisfies ServerModule;`,
    'clock/math.ts': 'export const double = (one: number): number => one * 2;',
  });
  const { entryPath } = await compile('clock', 'server');
  assert.deepEqual((await import(entryPath)).default.actions.look(), ['string', '/', 4]);
});

test('the same sources give the same folder; an edit or another version of the app gives a new one', async (t) => {
  const { folder, compile } = panels(t, { 'clock/panel.tsx': PAGE, 'clock/cards/face.tsx': PAGE });
  const first = await compile('clock', 'panel');
  assert.deepEqual(first.cardViews, ['face']);
  // Nothing changed since the first compile, so both calls are answered from memory.
  const again = await Promise.all([compile('clock', 'panel'), compile('clock', 'panel')]);
  assert.deepEqual(again, [first, first]);

  // The power went while the file was written, and the next start finds it.
  const whole = readFileSync(first.entryPath);
  writeFileSync(first.entryPath, '');
  // An emptied entry still exists, so only a changed stamp leads to a new compile, which then
  // finds that the kept bytes differ.
  utimesSync(join(folder, 'clock/panel.tsx'), 1, 1);
  await compile('clock', 'panel');
  assert.deepEqual(readFileSync(first.entryPath), whole);
  // The stamps still stand here, but the missing entry forces a compile. The hash comes from
  // contents, not times, so the folder is the same.
  rmSync(first.outputDir, { recursive: true });
  assert.deepEqual(await compile('clock', 'panel'), first);
  assert.ok(existsSync(first.entryPath));

  const updated = await compile('clock', 'panel', '2.0.0');
  // The digest of the source text counts, so even a trailing comment gives a new hash.
  write(join(folder, 'clock/panel.tsx'), `${PAGE} // edited`);
  const edited = await compile('clock', 'panel');
  assert.equal(new Set([first, updated, edited].map(({ hash }) => hash)).size, 3);
  // Older builds stay, and a draft left behind by `keepBuild` would show as a fourth name.
  assert.deepEqual(
    readdirSync(dirname(first.outputDir)).sort(),
    [first, updated, edited].map(({ hash }) => hash).sort(),
  );
  // No file that was read has changed: the new card is noticed by the stamp of its folder.
  write(join(folder, 'clock/cards/hands.tsx'), PAGE);
  assert.deepEqual((await compile('clock', 'panel')).cardViews, ['face', 'hands']);
});

test('panels are compiled again after the compiler was killed', async (t) => {
  const { compile } = panels(t, { 'clock/panel.tsx': PAGE, 'clock/server.ts': 'export default {};' });
  // Starts the compiler's process, so that there is one to kill.
  await compile('clock', 'panel');
  const started = readFileSync(`/proc/${process.pid}/task/${process.pid}/children`, 'utf8').trim().split(' ');
  const compiler = started.find((pid) => readFileSync(`/proc/${pid}/comm`, 'utf8') === 'esbuild\n');
  process.kill(Number(compiler ?? assert.fail()), 'SIGKILL');
  // Neither request was compiled before, so both need the compiler. They may both find it gone,
  // and must share one restart.
  await Promise.all([compile('clock', 'panel', '2.0.0'), compile('clock', 'server')]);
});

test('a panel reaches only its own files and the modules of the app', async (t) => {
  const { folder, compile } = panels(t, {
    'other/secret.ts': 'export default 1;',
    'bad/lib/ok.ts': 'export default 1;',
  });
  symlinkSync(join(folder, 'other/secret.ts'), join(folder, 'bad/lib/linked.ts'));
  // Reading a pipe that nobody writes to would hang, so it must be refused before it is read.
  execFileSync('mkfifo', [join(folder, 'bad/pipe.ts')]);
  // The computed import is refused as its file is loaded, hence the other wording. Columns count
  // from 1: the quote in `import './gone'` stands at offset 7 and is told as 8.
  const refusals: readonly (readonly [source: string, words: RegExp, kind?: PersonalModuleKind])[] = [
    ["import '../other/secret';", /^bad\/panel\.tsx imports "\.\.\/other\/secret", which leaves bad\/$/],
    ['import("../other/" + String(process) + ".ts");', /^bad\/\.\.\/other\/secret\.ts leaves bad\/$/],
    ["import 'lodash';", /^bad\/panel\.tsx imports "lodash", which panels don't have\. .*@ambrovex\/ui/],
    [`import '${folder}/other/secret.ts';`, /which panels don't have/],
    ["import 'data:text/javascript,1';", /which panels don't have/],
    ["import 'node:os';", /which panels don't have/],
    ["import '@ambrovex/ui';", /has no page/, 'server'],
    ["import './pipe';", /bad\/pipe\.ts is no file/],
    ["\nimport './gone';", /^bad\/panel\.tsx:2:8: Could not resolve "\.\/gone"$/],
    ['let a = 1;\nlet b = ;', /^bad\/panel\.tsx:2:9: Unexpected ";"$/],
  ];
  for (const [source, words, kind = 'panel'] of refusals) {
    write(join(folder, 'bad', kind === 'panel' ? 'panel.tsx' : 'server.ts'), source);
    // Both handlers go to one `then`, so the failure for a source that compiled doesn't pass
    // through `refusalOf`.
    const error = await compile('bad', kind).then(() => assert.fail(source), refusalOf);
    assert.match(error.message, words);
  }

  write(join(folder, 'bad/panel.tsx'), "import './lib/inner';");
  // By its path `linked` lies inside the panel, and only following the link shows that it leaves.
  // The refusal names the inner file, not the entry.
  write(join(folder, 'bad/lib/inner.ts'), "import './ok';\nimport './linked';");
  const error = await compile('bad', 'panel').then(() => assert.fail(), refusalOf);
  assert.equal(error.message, 'bad/lib/inner.ts imports "./linked", which leaves bad/');
  assert.deepEqual([error.extensionId, error.file], ['bad', 'bad/lib/inner.ts']);

  // Settings of an editor lead nowhere either.
  write(join(folder, 'bad/panel.tsx'), 'export default 1;');
  write(join(folder, 'bad/tsconfig.json'), '{ "extends": "../gone.json" }');
  await compile('bad', 'panel');

  mkdirSync(join(folder, 'linked'));
  symlinkSync(join(folder, 'other/secret.ts'), join(folder, 'linked/panel.tsx'));
  // Entry files skip the check of imports, so this one is caught on loading, before anything is
  // kept.
  await assert.rejects(compile('linked', 'panel'), /leaves linked\//);
  assert.equal(existsSync(join(folder, '.cache/linked')), false);
});

function panels(t: Parameters<typeof testFolder>[0], files: Readonly<Record<string, string>>) {
  const folder = testFolder(t);
  for (const [path, text] of Object.entries(files)) write(join(folder, path), text);
  return {
    folder,
    // The cache lies beside the panels' folders, so keeping a build doesn't change their stamps.
    compile: (extensionId: string, kind: PersonalModuleKind, builtFor = '1.0.0') =>
      compilePersonalModule({
        extensionId,
        extensionDir: join(folder, extensionId),
        kind,
        cacheRoot: join(folder, '.cache'),
        builtFor,
      }),
  };
}

function refusalOf(error: unknown): PersonalCompileError {
  assert.ok(error instanceof PersonalCompileError, String(error));
  return error;
}
