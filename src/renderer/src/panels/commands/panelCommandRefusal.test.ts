/*
 * Checks `panelCommandRefusal` against a table of situations of a single clock panel. Each case
 * starts from a panel that can run its command and changes one or two facts, so its answer shows
 * what that fact does. The expected answers are matched to the cases by their position in the two
 * lists.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createPanelSource } from '../host/panelSource.ts';
import { parsePluginManifest, type SidePanel } from '../host/pluginManifest.ts';
import { panelCommandRefusal } from './panelCommandRefusal.ts';

/**
 * Goes through the real parser, so the panel carries whatever the parser adds to these fields;
 * `fields` come last and replace the defaults.
 */
const panel = (fields: Partial<SidePanel>): SidePanel | undefined =>
  parsePluginManifest({
    ...{ id: 'p', name: '', version: '1', capabilities: {} },
    contributes: {
      sidePanels: [
        {
          ...{ id: 'clock', title: 'Clock', placement: { x: 'left', y: 'top' }, order: 1 },
          source: createPanelSource(true).source,
          frame: { source: 'yours', version: '1', reads: [] },
          ...fields,
        },
      ],
    },
  }).contributes.sidePanels[0];

test('a command of a panel says why it can not run, in the words of the panel where it has some', () => {
  const refusal = (
    fields: Partial<SidePanel>,
    { isHidden = false, said = {}, recording = false, isCovered = false, id = 'clock' } = {},
  ) => {
    // Hiding always concerns 'clock', whatever `id` is asked for.
    const shown = panel(fields);
    const layout = { hiddenPanels: isHidden ? ({ clock: true } as const) : {} };
    const saidOf = () => ({ shown: false, ...said });
    return panelCommandRefusal({ panels: shown ? [shown] : [], layout, saidOf, isCovered }, id, recording);
  };
  // With `decides`, a source that has a value isn't enough: the panel must also have said `shown:
  // true`.
  const decides = { decides: true };
  assert.deepEqual(
    [
      refusal({}),
      refusal({}, { recording: true }),
      refusal({}, { isCovered: true }),
      refusal({}, { id: 'other' }),
      refusal({}, { isHidden: true }),
      refusal({ source: createPanelSource().source }),
      refusal(decides),
      refusal(decides, { said: { why: 'No alarm is set' } }),
      refusal(decides, { said: { shown: true } }),
    ],
    [
      undefined,
      'A recording is running',
      'A card covers the panels',
      'Its panel is not here now',
      'The Clock panel is hidden',
      'Clock has nothing to show',
      'Clock has nothing to show',
      'No alarm is set',
      undefined,
    ],
  );
});
