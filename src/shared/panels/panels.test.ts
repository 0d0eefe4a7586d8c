/*
 * Checks the typed contract that panel authors write against, and the rules by which panels are
 * named, placed, offered and told of settings. The first test writes the sample sources below into
 * a temporary folder and runs the real compiler there twice, once to pass and once to fail. The
 * others call the panel functions in memory, and the two on placement write their expected rails
 * with one shared helper.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { renderAmbrovexEnv } from '../../../scripts/panelContract.ts';
import { ACTIONS } from '../actions/catalog.ts';
import { DEFAULT_LAYOUT } from '../records/layout.ts';
import { AMBROVEX_ENV_DTS } from './ambrovexEnv.ts';
import { knownPanels } from './appPanels.ts';
import {
  arrangementOf,
  defaultArrangement,
  movedPanels,
  movePanel,
  type PanelArrangement,
  pickToEdge,
} from './arrangement.ts';
import { showsCreatePanelSlot } from './createPanelSlot.ts';
import { personalManifestSchema, withoutPanelCards } from './manifest.ts';
import { isPanelChange } from './panelChanges.ts';
import { PERSONAL_ID_PATTERN } from './panelId.ts';
import { panelSettingsNow } from './panelSettings.ts';

const ROOT = join(import.meta.dirname, '../../..');

/** Uses every part of the contract, as the author of a panel would. */
const PANEL = `import { type PanelProps, type PersonalManifest, useRead, useStored } from '@ambrovex/contracts';
import { Label } from '@ambrovex/ui';

export const manifest: PersonalManifest = { title: 'Open work', reads: ['tasks.board', 'settings.current'] };

export default function OpenWork({ reads, store, point, cards, theme }: PanelProps) {
  const { value, error } = useRead(reads, 'tasks.board', {});
  const settings = useRead(reads, 'settings.current', { names: ['window-size'] });
  const [folded, fold] = useStored<boolean>(store, 'folded');
  const size: number | undefined = settings.value?.['window-size']?.size;
  const raise = () => cards.emit({ view: 'whole', title: 'All of it', data: { size: size ?? null } });
  return (
    <section data-theme={theme} onClick={() => fold(!folded)}>
      <Label>{error?.message ?? value?.tasks.length}</Label>
      {value?.tasks.map((task) => <p onClick={() => point.openTask(task.id)}>{task.title.toUpperCase()}</p>)}
      <button onClick={raise}>All</button>
    </section>
  );
}
`;

/**
 * Two mistakes that must both be caught: an argument that the read doesn't take, and a field that
 * its answer doesn't have.
 */
const WRONG = `import { useRead, type PanelProps } from '@ambrovex/contracts';
export default ({ reads }: PanelProps) => useRead(reads, 'tasks.board', { where: 1 }).value?.nothing;
`;

/**
 * `satisfies` lends `input`, `db` and `log` their types from the contract; without these, strict
 * mode would refuse them as implicit `any`.
 */
const SERVER = `import type { ServerModule } from '@ambrovex/contracts';
export default {
  actions: { async count(input, { db }) { await db.set('count', input ?? 0); return { kept: true }; } },
  background: { refresh: { everyMs: 60_000, run: ({ log }) => log('looked') } },
} satisfies ServerModule;
`;

test('the types that panels are written against are those of the schemas, and a panel compiles with them', (t) => {
  assert.equal(AMBROVEX_ENV_DTS, renderAmbrovexEnv(), 'run scripts/panelContract.ts');
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-contract-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const files = { 'ambrovex-env.d.ts': AMBROVEX_ENV_DTS, 'panel.tsx': PANEL, 'server.ts': SERVER };
  const options = {
    ...{ target: 'ES2022', module: 'ESNext', moduleResolution: 'Bundler', jsx: 'react-jsx' },
    ...{ strict: true, noEmit: true, types: [] },
  };
  writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify({ compilerOptions: options }));
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text);
  const compile = () =>
    execFileSync(process.execPath, [join(ROOT, 'node_modules/typescript/bin/tsc'), '-p', folder], {
      encoding: 'utf8',
    });
  // A failed compile makes `execFileSync` throw, and the compiler's diagnostics stand in the
  // `stdout` of that error, so they become the message of the failure.
  try {
    compile();
  } catch (error) {
    assert.fail(String(Reflect.get(Object(error), 'stdout')));
  }
  // Added only once the right files have compiled, so that the second failure comes from this
  // file. With the `s` flag the pattern spans lines and asks for both errors, in the order of the
  // two mistakes.
  writeFileSync(join(folder, 'wrong.tsx'), WRONG);
  assert.throws(compile, ({ stdout }) => /wrong\.tsx.*never.*wrong\.tsx.*nothing/s.test(stdout));
});

test('an id names a folder and nothing beside it, and is taken from no panel of the app', () => {
  for (const id of ['clock', 'tokyo-clock', 'clock-0', '2do']) assert.match(id, PERSONAL_ID_PATTERN);
  for (const id of [
    '',
    '..',
    '../x',
    'a/b',
    '.git',
    'Clock',
    'now',
    'activity',
    'create-panel',
    'lessons',
    'constructor',
    'con',
    '-x',
  ]) {
    // `now` and `activity` are ids of the app's own panels; `con` is a device name on Windows, and
    // `constructor` a key that plain objects inherit.
    assert.doesNotMatch(id, PERSONAL_ID_PATTERN);
  }
});

test('a manifest may hold nothing, and what it does not name is not given', () => {
  const empty = personalManifestSchema.parse({});
  assert.deepEqual([empty.reads, empty.sql, empty.changes, empty.moves], [[], [], [], false]);
  assert.equal(personalManifestSchema.safeParse({ placement: { x: 'middle', y: 'top' } }).success, false);
  const full = personalManifestSchema.parse({
    title: 'A',
    cards: ['whole'],
    header: [{ name: 'add', title: 'Add', icon: 'M4 12h16' }],
    commands: [{ name: 'find', title: 'Find' }],
  });
  // Cards, header buttons and commands all fall back to what an empty manifest has; only the title
  // stays.
  assert.deepEqual(withoutPanelCards(full), { ...empty, title: 'A' });
});

const at = (x: 'left' | 'right', y: 'top' | 'bottom', order = 100) => ({ placement: { x, y }, order });
/**
 * `tokyo-clock` comes first here but has order 200, so it must end below `open-prs` with 100: the
 * order counts, not the list.
 */
const OWN = [
  { id: 'tokyo-clock', ...at('right', 'top', 200) },
  { id: 'scratchpad', ...at('left', 'top') },
  { id: 'open-prs', ...at('right', 'top') },
];
const APP_RIGHT = ['now', 'batches-panel', 'knowledge', 'automation'];
const slots = (
  leftTop: string[],
  leftBottom: string[],
  top: string[],
  bottom: string[],
): PanelArrangement => ({
  left: { top: leftTop, bottom: leftBottom },
  right: { top, bottom },
});

test('every panel stands where it asks to be until somebody moves it', () => {
  const known = [...knownPanels({ extensions: [] }), ...OWN];
  const asked = slots(['scratchpad'], ['activity'], ['open-prs', 'tokyo-clock'], APP_RIGHT);
  assert.deepEqual(defaultArrangement(known), asked);
  assert.deepEqual(arrangementOf(DEFAULT_LAYOUT, known), asked);

  const moved = movePanel(asked, 'now', { x: 'right', y: 'top', above: 'open-prs' });
  assert.deepEqual(moved.right, { top: ['now', 'open-prs', 'tokyo-clock'], bottom: APP_RIGHT.slice(1) });
  assert.deepEqual(movedPanels(asked, moved), ['now']);
  assert.deepEqual(movePanel(moved, 'now', { x: 'left', y: 'top' }).left.top, ['scratchpad', 'now']);
  // A panel that comes later takes its own place among those that were moved.
  const late = { id: 'token-watch', ...at('right', 'top', 150) };
  // The kept arrangement doesn't name `token-watch`; its order of 150 puts it between `open-prs`
  // at 100 and `tokyo-clock` at 200, while the moved `now` stays first.
  const { right } = arrangementOf({ placements: {}, arrangement: moved }, [...known, late]);
  assert.deepEqual(right.top, ['now', 'open-prs', 'token-watch', 'tokyo-clock']);
});

test('a pick goes to the edge of its slot, and one move names one panel', () => {
  const now = slots([], [], ['open-prs', 'tokyo-clock'], ['now', 'knowledge']);
  // The edge is the first place in a top slot and the last in a bottom slot.
  assert.deepEqual(pickToEdge(now, 'tokyo-clock').right.top, ['tokyo-clock', 'open-prs']);
  assert.deepEqual(pickToEdge(now, 'now').right.bottom, ['knowledge', 'now']);
  assert.equal(pickToEdge(now, 'weather'), now);
  // Both panels change their index, yet naming one of them is enough to explain the new order.
  assert.equal(movedPanels(now, pickToEdge(now, 'tokyo-clock')).length, 1);
  // `open-prs` is gone and `weather` is new: a panel found in only one of the two arrangements
  // hasn't moved.
  assert.deepEqual(movedPanels(now, slots([], [], ['tokyo-clock'], ['now', 'knowledge', 'weather'])), []);
});

test('a first panel is offered only once all of it is known', () => {
  const facts = { thirdCrewmateDoneAt: 1, panelsOn: true, ownPanel: false, hidden: false };
  assert.equal(showsCreatePanelSlot(facts), true);
  for (const other of [
    { thirdCrewmateDoneAt: null },
    { panelsOn: false },
    { ownPanel: undefined },
    { ownPanel: true },
    { hidden: true },
  ]) {
    // Each fact alone is enough to withhold the offer. JSON drops `undefined`, so that case shows
    // as `{}` in a failure.
    assert.equal(showsCreatePanelSlot({ ...facts, ...other }), false, JSON.stringify(other));
  }
});

test('a panel reads each setting once', async () => {
  const asked: string[] = [];
  const settings = await panelSettingsNow(['theme', 'theme'], (channel) => {
    asked.push(channel);
    return { theme: 'light', colorTheme: 'nord' };
  });
  // The answer carries both `theme` and `colorTheme`; the panel is told the latter, `nord`, under
  // the name `theme`.
  assert.deepEqual(settings, { theme: { theme: 'nord' } });
  assert.deepEqual(asked, [ACTIONS.theme.current]);
  // `toString` is inherited by every plain object, so an `in` check would wrongly take it for a
  // change.
  assert.deepEqual(['theme', 'project-remove', 'toString', 'nothing'].map(isPanelChange), [
    true,
    false,
    false,
    false,
  ]);
});
