/*
 * Checks the rule for a row's state on plain facts, then drives the panels section of Settings in
 * a page, with keys and two drags. The stage answers the page's calls from `layout`, so what the
 * page saves can be compared there. In the second test the steps build on the rows, the layout and
 * the focus that earlier steps left, so their order matters.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import { DEFAULT_LAYOUT, type Layout, layoutSchema } from '../../../../shared/records/layout.ts';
import { panelRowState } from './panelRowState.ts';

let layout: Layout = DEFAULT_LAYOUT;
const stage = new PageStage(CALM, {
  'amx:settings:layout:get': () => layout,
  'amx:settings:layout:set': (next) => {
    // A layout that doesn't fit the schema throws here, so `layout` keeps its last valid value.
    layout = layoutSchema.parse(next);
    return layout;
  },
  'amx:cards:list': () => [],
});
after(() => stage.close());

test('a row says the first that holds of its panel', () => {
  const facts = { hidden: true, present: false, empty: true, gathered: true, collapsed: true };
  // Round n settles the first n facts: `present` becomes true, the others false. Round 0 changes
  // nothing and gives 'hidden'; round 1 clears `hidden` while `present` is still false, so it
  // gives 'waiting'; round 4 leaves `collapsed` alone standing.
  const told = Object.keys(facts).map((_, place, names) =>
    panelRowState({
      ...facts,
      ...Object.fromEntries(names.slice(0, place).map((name) => [name, name === 'present'])),
    }),
  );
  assert.deepEqual(told, ['hidden', 'waiting', 'empty', 'gathered', 'collapsed']);
});

test('panels are hidden, folded, moved and put back by keys alone', async () => {
  const { window, person, until } = await stage.open('panel-gallery', '?own=one,two,three');
  window.push('amx:event', { type: 'settings_shown', section: 'panels' });
  const rows = `[...document.querySelectorAll('[data-panels-slot]')].map((slot) => slot.dataset.panelsSlot + ': ' +
    [...slot.querySelectorAll('[data-panels-row]')].map((row) => row.dataset.panelsRow).join(' ')).join(', ')`;
  const state = (id: string) => `document.querySelector('[data-panels-row="${id}"]').dataset.panelsState`;
  // Looks for the closest row, so focus on a control inside the row counts too.
  const isAt = (id: string) =>
    until(`document.activeElement.closest('[data-panels-row]')?.dataset.panelsRow === '${id}'`);
  const start =
    'left top: , left bottom: activity, right top: one two three, right bottom: now batches-panel knowledge automation';
  await until(`${rows} === '${start}'`);
  assert.equal(await person.read(state('knowledge')), 'waiting');

  // This is the last row of the left rail, so the arrow has to cross into the next slot that has
  // rows.
  await person.read(`document.querySelector('[data-panels-row="activity"] [role=switch]').focus()`);
  await person.press('ArrowDown');
  await isAt('one');
  await person.press(' ');
  await until(`${state('one')} === 'hidden'`);
  assert.deepEqual(layout.hiddenPanels, { one: true });
  await person.press(' ');
  await until(`${state('one')} === 'shown'`);
  // Showing a panel takes its key out: a stored `{ one: false }` would fail here.
  assert.deepEqual(layout.hiddenPanels, {});
  await person.press('Enter');
  await until(`${state('one')} === 'collapsed'`);

  // Down swaps `one` with `two`; left then takes it to the left rail at the same height, top.
  await person.press('Alt+ArrowDown');
  await until(`${rows}.includes('right top: two one three')`);
  await person.press('Alt+ArrowLeft');
  const moved =
    'left top: one, left bottom: activity, right top: two three, right bottom: now batches-panel knowledge automation';
  await until(`${rows} === '${moved}'`);
  await isAt('one');
  // There is no rail further left, and the row has to keep the focus all the same.
  await person.press('Alt+ArrowLeft');
  await isAt('one');

  const reset = `document.querySelector('.panels-foot button')`;
  await person.read(`${reset}.focus()`);
  await person.press('Enter');
  // The first press asks for a second one and moves nothing yet.
  await until(`${reset}.textContent === 'Confirm reset'`);
  assert.equal(await person.read(rows), moved);
  await person.press('Enter');
  await until(`${rows} === '${start}' && ${reset}.disabled`);
  // Reset brings the places back but leaves the fold that Enter made earlier.
  assert.deepEqual(layout, { ...DEFAULT_LAYOUT, collapsedPanels: { one: true } });

  // A row that is let go where it was leaves the keyboard alone afterwards.
  const middleOf = async (id: string) => {
    const box = `document.querySelector('[data-panels-row="${id}"]').getBoundingClientRect()`;
    const [x, y] = Object(await person.read(`(({ x, y, height }) => [x + 20, y + height / 2])(${box})`));
    return { x, y };
  };
  const two = await middleOf('two');
  // Ends 30 pixels above the middle of `one`, so that `two` lands before it.
  await person.drag(two, { ...two, y: (await middleOf('one')).y - 30 });
  await until(`${rows}.includes('right top: two one three')`);
  await isAt('two');
  const first = await middleOf('two');
  await person.drag(first, { ...first, y: first.y - 10 });
  await isAt('two');
  // If the row let go above took the focus back, these presses would reach it and the reset would
  // not happen.
  await person.read(`${reset}.focus()`);
  await person.press('Enter');
  await person.press('Enter');
  await until(`${rows} === '${start}'`);
  await window.close();
});
