import assert from 'node:assert/strict';
import { test } from 'node:test';
import { forbiddenImports } from './walls.ts';

test('each folder imports only what stands below it', () => {
  const cases: readonly (readonly [file: string, specifier: string, allowed: boolean])[] = [
    ['src/shared/records/task.ts', '../common/text.ts', true],
    ['src/shared/records/task.ts', '../../core/events.ts', false],
    ['src/core/tasks/store.ts', '../../shared/records/task.ts', true],
    ['src/core/tasks/store.ts', '../../main/run.ts', false],
    ['src/core/tasks/store.test.ts', '../../../test/home.ts', true],
    ['src/main/run.ts', '../core/services.ts', true],
    ['src/main/run.ts', './webview/webview.ts', true],
    ['src/main/webview/chromium.ts', './page/addresses.ts', true],
    ['src/main/webview/chromium.ts', '../run.ts', false],
    ['src/main/webview/chromium.ts', '../../core/events.ts', false],
    ['src/renderer/src/frame.ts', '../../main/webview/page/addresses.ts', true],
    ['src/renderer/src/frame.ts', '../../main/webview/chromium.ts', false],
    ['src/renderer/src/cards/card.ts', '../state/shell.ts', true],
    ['src/renderer/src/state/shell.ts', '../cards/card.ts', false],
    ['src/panels/notes/index.tsx', '../../renderer/src/frame.ts', false],
    ['scripts/bench/core.ts', '../../src/core/services.ts', true],
  ];
  for (const [file, specifier, allowed] of cases) {
    assert.equal(
      forbiddenImports(file, `import { a } from '${specifier}';`).length,
      allowed ? 0 : 1,
      file + specifier,
    );
  }
});

test('every form of import counts and is named with its line', () => {
  const source = `import '../core/a.ts';
import type {
  B,
} from "../core/b.ts";
export * from '../core/c.ts';
const d = await import('../core/d.ts');
import zod from 'zod';
`;
  const found = forbiddenImports('src/shared/x.ts', source);
  assert.deepEqual(
    found.map((sentence) => sentence.split(',')[0]),
    [
      'src/shared/x.ts:1 imports src/core/a.ts',
      'src/shared/x.ts:4 imports src/core/b.ts',
      'src/shared/x.ts:5 imports src/core/c.ts',
      'src/shared/x.ts:6 imports src/core/d.ts',
    ],
  );
});
