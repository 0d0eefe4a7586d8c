/*
 * Runs the personalize tool against hand-made owners that hold one typed message, and checks both
 * what it asks of the app and what the turn records. The calls build on each other: refusals come
 * first and must leave both lists empty, then a panel and a runbook are removed. Reordering them
 * would break the counts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_LAYOUT, type Layout } from '../../../shared/records/layout.ts';
import { createPersonalizeTool, type PersonalizeOwners } from './appPersonalize.ts';
import type { SteerwrightCall } from './steerwrightTool.ts';

const TYPED = 'Please remove the Activity panel!';

test("a surface is removed on the captain's typed words alone, and nothing else is changed that way", async () => {
  // Starts with activity collapsed, so that the test can tell whether clearPanel's layout is used.
  let layout: Layout = { ...DEFAULT_LAYOUT, collapsedPanels: { activity: true } };
  const asked: unknown[] = [];
  const owners = {
    preferences: {
      // A function rather than a fixed value, so that it gives the layout as it stands after
      // clearPanel.
      get: () => ({ layout }),
      clearPanel: () => {
        layout = DEFAULT_LAYOUT;
        return layout;
      },
    },
    personalExtensions: { snapshot: { extensions: [], drafts: [], refused: [] } },
    appRequests: { ask: async (...request: readonly unknown[]) => void asked.push(request) },
    tasks: { capture: { getAsk: () => ({ text: TYPED }) } },
    homePlugins: {
      runbooks: () => [{ id: 'names', folder: '' }],
      removeRunbook: async (id: string) => `Removed ${id}.`,
    },
  } as unknown as PersonalizeOwners;
  const took: unknown[] = [];
  const call = {
    turn: { typedByNow: ['m1'], origin: 'captain-turn' },
    took: (what: unknown) => void took.push(what),
  } as unknown as SteerwrightCall;
  const run = async (args: object) => (await createPersonalizeTool(owners).run(args, call)).text;
  // Differs from the typed message in case and leaves out its first word and the mark, yet must
  // count as typed.
  const evidence = 'remove the activity panel';

  assert.match(await run({ action: 'theme', evidence }), /^Use app_change for theme and panel/);
  await assert.rejects(
    run({ action: 'remove', evidence, surface: '..' }),
    /name one of create-panel, activity, now\b/,
  );
  await assert.rejects(
    run({ action: 'remove', evidence: 'tidy up', surface: 'activity' }),
    /they typed no such words/,
  );
  assert.deepEqual([asked, took], [[], []]);
  assert.match(await run({ action: 'remove', evidence, surface: 'activity' }), /^"Activity" is hidden/);
  const actor = { kind: 'steerwright', wake: 'captain', action: 'panel', evidence: 'asked' };
  // The request is built on the layout that clearPanel returned, and the actor names the panel
  // action.
  assert.deepEqual(asked, [
    ['amx:settings:layout:set', [{ ...DEFAULT_LAYOUT, hiddenPanels: { activity: true } }], actor],
  ]);
  await assert.rejects(
    run({ action: 'remove', evidence: 'tidy up', surface: 'names' }),
    /they typed no such words/,
  );
  assert.equal(await run({ action: 'remove', evidence, surface: 'names' }), 'Removed names.');
  // One record for each removal that went through, none for the refusals.
  assert.equal(took.length, 2);
});
