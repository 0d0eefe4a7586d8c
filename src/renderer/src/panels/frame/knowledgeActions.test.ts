/*
 * Checks who gets the action that changes directions: a panel marked as added, or one with another
 * id, gets no actions even when pressed, and the app's own panel gets one that rejects without a
 * press.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { gatedManifest } from '../host/gatedPanels.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { knowledgeActions } from './knowledgeActions.ts';
import type { PanelPage } from './panelPage.ts';

const [own] = gatedManifest(undefined, [{ id: 'knowledge', manifest: {} }])?.contributes.sidePanels ?? [];

function pageOf(panel: SidePanel, isPressed: boolean): PanelPage {
  return { panel, isPressed: async () => isPressed, onReport: () => {}, boxOf: () => undefined };
}

test("only the app's own panel changes directions, and only on the captain's press", async () => {
  assert.ok(own);
  const added = { ...own, frame: { ...own.frame, source: 'added' } };
  assert.deepEqual(knowledgeActions(pageOf(added, true)), {});
  assert.deepEqual(knowledgeActions(pageOf({ ...own, id: 'clock' }, true)), {});
  // The action is handed out even without a press; the refusal comes at the call, before
  // `ambrovex` is reached.
  const { 'knowledge.changeDirection': change } = knowledgeActions(pageOf(own, false));
  await assert.rejects(async () => change?.({ op: 'retire', id: 'd1', revision: 1 }), /captain's press/);
});
