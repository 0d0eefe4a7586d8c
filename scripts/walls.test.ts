/*
 * Checks the rules on which folder may import from which, by building import graphs from sources
 * held as strings. A fixed set of empty files gives the imports something to point at, and each
 * test lays its own files over them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importGraph } from './importGraph.ts';
import { breaches } from './walls.ts';

/**
 * Empty files that import nothing, so they add no breach of their own to a case.
 */
const OTHERS = [
  'src/shared/common/text.ts',
  'src/main/run.ts',
  'src/main/webview/webview.ts',
  'src/main/webview/page/addresses.ts',
  'src/renderer/src/state/shell.ts',
  'src/renderer/src/cards/card.ts',
  'src/core/events.ts',
  'src/core/services.ts',
  'src/core/common/digest.ts',
  'src/core/models/createModels.ts',
  'src/core/storage/database.ts',
  'src/core/tasks/store.ts',
  'test/standins/home.ts',
];

function breachesOf(sources: Readonly<Record<string, string>>): readonly string[] {
  // The sources come last, so one with the same path would replace the empty file.
  return breaches(
    importGraph(new Map([...OTHERS.map((file) => [file, ''] as const), ...Object.entries(sources)])),
  );
}

test('each folder imports only what the map allows', () => {
  // Some rows differ by the file's name alone: jobs.ts may not import the storage, but
  // createJobs.ts in the same folder may, and startModels.ts may where startProgram.ts may not.
  // Likewise the renderer may reach into webview/page, but not webview.ts beside it.
  const cases: readonly (readonly [file: string, specifier: string, allowed: boolean])[] = [
    ['src/shared/records/task.ts', '../common/text.ts', true],
    ['src/shared/records/task.ts', '../../core/events.ts', false],
    ['src/core/cards/cards.ts', '../../shared/common/text.ts', true],
    ['src/core/cards/cards.ts', '../../main/run.ts', false],
    ['src/core/cards/cards.test.ts', '../../../test/standins/home.ts', true],
    ['src/core/cards/cards.ts', '../tasks/store.ts', true],
    ['src/core/cards/cards.ts', '../storage/database.ts', true],
    ['src/core/cards/cards.ts', '../events.ts', true],
    ['src/core/cards/cards.ts', '../services.ts', false],
    ['src/core/jobs/jobs.ts', '../common/digest.ts', true],
    ['src/core/jobs/jobs.ts', '../storage/database.ts', false],
    ['src/core/jobs/createJobs.ts', '../storage/database.ts', true],
    ['src/core/models/startModels.ts', '../storage/database.ts', true],
    ['src/core/models/startProgram.ts', '../storage/database.ts', false],
    ['src/core/dispatcher/table.ts', '../tasks/store.ts', true],
    ['src/main/launch.ts', '../core/services.ts', true],
    ['src/main/launch.ts', './webview/webview.ts', true],
    ['src/main/webview/chromium.ts', './page/addresses.ts', true],
    ['src/main/webview/chromium.ts', '../run.ts', false],
    ['src/renderer/src/cards/held.ts', '../state/shell.ts', true],
    ['src/renderer/src/state/slice.ts', '../cards/card.ts', false],
    ['src/renderer/src/cards/held.ts', '../../../main/webview/page/addresses.ts', true],
    ['src/renderer/src/cards/held.ts', '../../../main/webview/webview.ts', false],
    ['src/panels/notes/index.tsx', '../../renderer/src/cards/card.ts', false],
    ['scripts/bench/core.ts', '../../src/core/services.ts', true],
  ];
  // An import of types alone is held to the same rules as one of values, so each row is tried both
  // ways.
  for (const [file, specifier, allowed] of cases) {
    for (const source of [`import { a } from '${specifier}';`, `import type { A } from '${specifier}';`]) {
      // Exactly one breach is expected, so an import that is reported twice fails too.
      assert.equal(breachesOf({ [file]: source }).length, allowed ? 0 : 1, file + specifier);
    }
  }
});

test('a breach is one sentence that says where it is', () => {
  const found = breachesOf({
    'src/core/models/slots.ts': "import zod from 'zod';\nimport { a } from '../storage/database.ts';",
    'src/core/kitchen/sink.ts': '',
    'src/core/tap.ts': '',
    'src/core/cards/cards.ts': "import { a } from '../activity/feed.ts';",
    'src/core/activity/feed.ts': '',
    'src/core/activity/run.ts': "import { a } from '../cards/words.ts';",
    'src/core/cards/words.ts': '',
  });
  // The order counts: folders and files without a place come first, then forbidden imports, then
  // circles, though slots.ts is the first source given.
  assert.deepEqual(found, [
    "src/core/kitchen has no place on the map: add 'kitchen' to a row of src/core in scripts/walls.ts, and to ARCHITECTURE.md.",
    'src/core/tap.ts stands in no room: move it into one of those that scripts/walls.ts names for src/core.',
    'src/core/models/slots.ts:2 imports src/core/storage/database.ts, but src/core/storage stands below src/core/models on the map in scripts/walls.ts.',
    'Imports run in a circle: src/core/cards → src/core/activity → src/core/cards.',
  ]);
});
