/*
 * Checks the action lines in ACTIONS from the outside, with tables of cases. A value goes through
 * the line's schema, its toRequest and the schema of its channel, and must come out as the exact
 * arguments or be refused in the expected words. Other tests go from the records before and after
 * a change to the sentence that reports it, and from a value to the card that offers it. The
 * fixtures at the top are shared between cases, so a line that changed its input in place would
 * spoil the later ones.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseInvokeRequest } from '../ipc.ts';
import type { ActionLine } from './actionLine.ts';
import { ACTIONS, type ActionName } from './catalog.ts';

/**
 * Has no optional field, such as size, fonts or colorTheme, so a case that uses it bare shows what
 * a line makes of a missing one.
 */
const look = { theme: 'dark', washStrength: 5 } as const;
const ATTIC = { name: 'Attic rain', from: 'cold-sleep', rain: 0.6 } as const;
const layout = { collapsedPanels: { now: true }, hiddenPanels: {}, placements: {} };
/**
 * The layout stores no arrangement, so the rails follow from each panel's own placement and order.
 * Activity and now are the app's own panels: a report has to call them Activity and Tasks whatever
 * title stands here, while Tokyo is named from this list.
 */
const places = {
  layout,
  panels: [
    { id: 'activity', title: 'Activité', placement: { x: 'left', y: 'bottom' }, order: 0 },
    { id: 'now', title: 'Tâches', placement: { x: 'right', y: 'bottom' }, order: 1 },
    { id: 'tokyo-clock', title: 'Tokyo', placement: { x: 'left', y: 'top' }, order: 100 },
  ],
  waiting: [],
} as const;
const account = {
  id: 'a1',
  providerId: 'anthropic-claude',
  kind: 'subscription_oauth',
  label: 'Work',
  enabled: true,
  createdAt: 1,
  connected: true,
  pinned: false,
};
const signedIn = { signIns: [{ host: 'github.com' }, { host: 'git.acme.test' }] };
/**
 * The id has a slash of its own, so the key is openai/gpt/5 and only the first slash parts the
 * provider from the id. Without reasoning or speed, the model counts as having nothing chosen.
 */
const model = { provider: 'openai', providerLabel: 'OpenAI', id: 'gpt/5', label: 'GPT 5', slots: ['low'] };

/**
 * Pins are kept under the provider codex, while the value of a line names the same model as
 * openai-codex/a.
 */
const pin = (id: string) => ({ provider: 'codex', id });

/** What a line sends for a value, having passed the line's own schema and its channel's. */
function request(name: ActionName, value: unknown, current: unknown): readonly unknown[] {
  // The wide type lets lines with different value types all be called with the unknown values of
  // the tables.
  const line: ActionLine = ACTIONS[name];
  // The schema runs first, so a value that it refuses never gets to toRequest and current is not
  // read. The last argument is handed a path and gives it back as it is.
  const args = line.toRequest?.(line.value.parse(value), current, (path) => path);
  // A line without toRequest or without a channel fails here, before anything is parsed for the
  // channel.
  assert.ok(args && line.change);
  // Finds a line whose own schema lets through what its channel would refuse.
  return parseInvokeRequest(line.change, args);
}

test('a value becomes the request that applies it and keeps what is not its own', () => {
  // Equality is strict, so a field that is to go must be absent, not undefined: dark over dracula
  // has to give exactly look. An id that is taken is counted up, from attic-rain to attic-rain-2.
  // Pausing sends false, because the channel takes whether the account is enabled. Restoring saved
  // pins b and a onto a gives a, b, with a named once. Moving now above tokyo-clock writes out all
  // four slots, the emptied right rail too.
  const cases: readonly [ActionName, value: unknown, current: unknown, expected: readonly unknown[]][] = [
    ['theme', { theme: 'dracula' }, { ...look, theme: 'light' }, [{ ...look, colorTheme: 'dracula' }]],
    ['theme', { theme: 'dark' }, { ...look, colorTheme: 'dracula' }, [look]],
    [
      'font',
      { slot: 'app', font: 'Inter' },
      { ...look, fonts: { code: 'Iosevka' } },
      [{ ...look, fonts: { app: 'Inter', code: 'Iosevka' } }],
    ],
    ['font', { slot: 'app', font: null }, { ...look, fonts: { app: 'Inter' } }, [look]],
    ['window-size', { size: 125 }, look, [{ ...look, size: 125 }]],
    ['language', { language: null }, { ...look, language: 'ja' }, [look]],
    [
      'ambient-music',
      { on: true },
      { ...look, ambientPaused: true, ambientVolume: 7 },
      [{ ...look, ambientMusic: true, ambientPaused: false, ambientVolume: 7 }],
    ],
    ['ambient-away', { pause: false }, look, [{ ...look, ambientPlaysWhenAway: true }]],
    [
      'ambient-own-style',
      { style: ATTIC },
      { ...look, ambientOwnStyles: [{ ...ATTIC, id: 'attic-rain' }] },
      [
        {
          ...look,
          ambientOwnStyles: [
            { ...ATTIC, id: 'attic-rain' },
            { ...ATTIC, id: 'attic-rain-2' },
          ],
        },
      ],
    ],
    [
      'ambient-own-style',
      { remove: 'attic' },
      { ...look, ambientStyle: 'attic', ambientOwnStyles: [{ ...ATTIC, id: 'attic' }] },
      [{ ...look, ambientStyle: 'cold-sleep', ambientOwnStyles: [] }],
    ],
    ['dictation', { enabled: false }, { enabled: true, key: 'F9' }, [{ enabled: false, key: 'F9' }]],
    [
      'start-at-login',
      { on: true },
      { startAtLogin: false, showInDock: true },
      [{ startAtLogin: true, showInDock: true }],
    ],
    ['summary-point', { point: 200_000 }, { point: 'model', steps: [] }, [200_000]],
    [
      'panel-collapse',
      { surface: 'activity', collapsed: true },
      places,
      [{ ...layout, collapsedPanels: { now: true, activity: true } }],
    ],
    [
      'panel',
      { surface: 'now', to: { x: 'left', y: 'top', above: 'tokyo-clock' }, hidden: true },
      places,
      [
        {
          ...layout,
          hiddenPanels: { now: true },
          placements: { now: { x: 'left', y: 'top' } },
          arrangement: {
            left: { top: ['now', 'tokyo-clock'], bottom: ['activity'] },
            right: { top: [], bottom: [] },
          },
        },
      ],
    ],
    [
      'steerwright-model',
      { model: 'openrouter/vendor/x' },
      { model: null, accountId: null },
      [{ provider: 'openrouter', id: 'vendor/x' }],
    ],
    ['account-pause', { account: 'a1', paused: true }, [account], ['a1', false]],
    [
      'crew-reasoning',
      { key: 'openai/gpt/5', slot: 'high', level: null },
      { models: [model], byName: [] },
      ['openai/gpt/5', 'high', null],
    ],
    [
      'model-pins',
      { restore: true },
      { pins: [pin('a')], saved: [pin('b'), pin('a')] },
      [{ pins: [pin('a'), pin('b')], saved: [] }],
    ],
    [
      'model-pins',
      { pins: ['openai-codex/a'] },
      { pins: [], saved: [pin('b')] },
      [{ pins: [pin('a')], saved: [pin('b')] }],
    ],
    ['refresh-usage', {}, null, []],
    ['forge-sign-out', { host: 'GitHub.com' }, signedIn, ['github.com']],
  ];
  for (const [name, value, current, expected] of cases) {
    // The name replaces the printed difference when a case fails, and the first failure ends the
    // loop, so the cases after it stay untried.
    assert.deepEqual(request(name, value, current), expected, name);
  }
});

test('a value that cannot apply is refused with what to do instead', () => {
  // A RegExp is tested against the error as a string, its name included, which is why the pins
  // case can begin with ^Error. crew-reasoning can pass an empty state, since the schema refuses
  // minimal before the state is read. Where a host, style or panel is looked up, the words list
  // what there is: gitlab.com against no sign-ins ends in none.
  const cases: readonly [ActionName, value: unknown, current: unknown, words: RegExp][] = [
    [
      'forge-sign-out',
      { host: 'gitlab.com' },
      signedIn,
      /No sign-in to gitlab.com. Signed in: github.com, git.acme.test\./,
    ],
    ['forge-sign-out', { host: 'gitlab.com' }, { signIns: [] }, /Signed in: none\./],
    ['theme', { theme: 'sepia' }, look, /dark, light, rose-pine,/],
    ['window-size', { size: 120 }, look, /Invalid/],
    ['summary-point', { point: 250_000 }, { point: 'model', steps: [] }, /Invalid/],
    ['ambient-own-style', { remove: 'attic' }, look, /no own ambient style "attic"\. There are: none/],
    [
      'ambient-own-style',
      { style: { ...ATTIC, levels: { drums: [1, 1, 1] } } },
      look,
      /can't be played\. levels\.drums/,
    ],
    ['ambient-music', { style: 'polka' }, look, /No ambient style "polka"\. Choose one of: deep-drift,/],
    ['model-pins', { restore: true }, { pins: [pin('a')], saved: [] }, /^Error: No saved pins to restore\.$/],
    ['crew-reasoning', { key: 'a/b', slot: 'high', level: 'minimal' }, {}, /Invalid/],
    ['account-prefer', { account: 'a2' }, [account], /Look with app_state/],
    ['panel', { surface: 'clock', hidden: true }, places, /No panel "clock"\..*tokyo-clock \(Tokyo\)/],
    ['panel-collapse', { surface: 'clock', collapsed: true }, places, /No panel "clock"/],
  ];
  for (const [name, value, current, words] of cases) {
    // The refusal may come from either schema or from toRequest, as all of them run inside the
    // callback.
    assert.throws(() => request(name, value, current), words, name);
  }
});

test('a change is reported in the words of what it changed', () => {
  const words = (name: ActionName, from: unknown, to: unknown): string => {
    const line: ActionLine = ACTIONS[name];
    // A line with settled compares both records, which it needs to say what went from where to
    // where. Another is worded from the new record alone, so its readValue has to give what its
    // done takes.
    return line.settled ? line.settled(from, to) : line.done(line.readValue(to));
  };
  // Missing fields are worded as their defaults: without a size look reads as 100%, without a
  // language as default, and without ambientPlaysWhenAway as pausing. Two fonts changed at once
  // share one sentence, and the same record on both sides gives words of its own for the fonts
  // instead of an empty sentence.
  const cases: readonly [ActionName, from: unknown, to: unknown, string][] = [
    ['theme', look, { ...look, theme: 'light' }, 'switched to the light theme'],
    ['theme', look, { ...look, colorTheme: 'catppuccin-frappe' }, 'switched to the Catppuccin Frappé theme'],
    [
      'font',
      look,
      { ...look, fonts: { app: 'Inter', code: 'Iosevka' } },
      "app font Ambrovex's own → Inter, code font Ambrovex's own → Iosevka",
    ],
    ['font', look, look, 'kept the fonts'],
    ['window-size', look, look, 'window size 100%'],
    ['language', look, { ...look, language: 'pt-BR' }, 'language pt-BR'],
    ['language', look, look, 'language default'],
    ['crew-grouping', {}, { grouping: 'project' }, 'Crew animation grouped by project'],
    ['ambient-away', look, look, "ambient music pauses while you're away"],
    [
      'ambient-own-style',
      look,
      { ...look, ambientOwnStyles: [{ ...ATTIC, id: 'attic' }] },
      'added the ambient style Attic rain',
    ],
    [
      'ambient-music',
      look,
      { ...look, ambientMusic: true, ambientStyle: 'quiet-cove' },
      'ambient music on, Quiet cove',
    ],
    ['personal-resources', true, false, 'global instructions and skills off'],
    ['summary-point', {}, { point: 200_000 }, 'long conversations summarized past 200,000 tokens'],
  ];
  for (const [name, from, to, expected] of cases) assert.equal(words(name, from, to), expected);
});

test('a request that answers with the changed record leaves a line only when it changed something', () => {
  const trail = (name: ActionName, args: readonly unknown[], result: unknown, before: unknown) => {
    const line: ActionLine = ACTIONS[name];
    const facts = line.trailOf?.(args, result, before);
    // Facts may be an empty object and still stand for a change, so the check is for undefined
    // alone. done must not run on undefined, as many lines take their facts apart.
    return facts === undefined ? undefined : line.done(facts);
  };
  // Serves as the result and as the record before. crew-slots and crew-reasoning compare what was
  // asked with the record before, so they still tell a change although both are the same.
  const slots = { models: [model], byName: [] };
  // Against places, activity alone has another slot, left top instead of left bottom, so the
  // report can name one panel.
  const toLeftTop = {
    ...layout,
    arrangement: {
      left: { top: ['activity', 'tokyo-clock'], bottom: [] },
      right: { top: [], bottom: ['now'] },
    },
  };
  // The model takes only low, so asking for high is a change and asking for low is none. panel and
  // panel-collapse answer to the same layout record: a new More pick must leave panel-collapse
  // silent, and an opened panel must leave panel silent. A panel in waiting is no neighbour, so
  // the same move then ends without "above Tokyo". An arrangement that was there before and is
  // gone now reads as a reset. A retry that did not happen stays silent without looking into its
  // empty record.
  const cases: readonly [
    ActionName,
    args: readonly unknown[],
    result: unknown,
    before: unknown,
    string | undefined,
  ][] = [
    ['account-pause', ['a1', false], account, [account], 'paused the account Work'],
    ['account-pause', ['a1', true], account, [account], undefined],
    [
      'account-rename',
      ['a1', 'Home'],
      { ...account, label: 'Home' },
      [account],
      'renamed the account Work to Home',
    ],
    ['account-disconnect', ['a1'], { ok: true }, [account], 'disconnected the account Work'],
    ['crew-slots', ['openai/gpt/5', 'high', true], slots, slots, 'GPT 5 takes hard tasks'],
    ['crew-slots', ['openai/gpt/5', 'low', true], slots, slots, undefined],
    ['crew-slots-reset', [], slots, slots, undefined],
    ['crew-reasoning', ['openai/gpt/5', 'high', 'high'], slots, slots, 'openai/gpt/5 at high: High'],
    ['crew-reasoning', ['openai/gpt/5', 'high', null], slots, slots, undefined],
    ['panel-collapse', [], { ...layout, collapsedPanels: {} }, places, 'Tasks opened'],
    ['panel-collapse', [], { ...layout, morePick: 'now' }, places, undefined],
    ['panel', [], { ...layout, hiddenPanels: { now: true } }, places, 'Tasks hidden'],
    ['panel', [], { ...layout, collapsedPanels: {} }, places, undefined],
    [
      'panel',
      [],
      { ...layout, hiddenPanels: { 'create-panel': true } },
      places,
      'Make a panel of your own hidden',
    ],
    ['panel', [], { ...layout, morePick: 'tokyo-clock' }, places, 'Tokyo is the More pick'],
    ['panel', [], toLeftTop, places, 'Activity moved to the left rail, top, above Tokyo'],
    ['panel', [], toLeftTop, { ...places, waiting: ['tokyo-clock'] }, 'Activity moved to the left rail, top'],
    ['panel', [], layout, { ...places, layout: toLeftTop }, 'Panels put back where each asks to be'],
    [
      'panel-remove',
      ['tokyo'],
      {},
      { extensions: [{ id: 'tokyo', title: 'Tokyo' }], drafts: [] },
      'Tokyo removed',
    ],
    [
      'panel-retry',
      ['tokyo'],
      { retried: true },
      { extensions: [{ id: 'tokyo', title: 'Tokyo' }], drafts: [] },
      'Tokyo started again',
    ],
    ['panel-retry', ['tokyo'], { retried: false }, {}, undefined],
    ['show-task', ['SCR-1'], { id: 't', key: 'SCR-1', title: 'Fix it' }, {}, 'opened SCR-1 "Fix it"'],
  ];
  for (const [name, args, result, before, expected] of cases) {
    assert.equal(trail(name, args, result, before), expected, name);
  }
});

test('an integration is offered at its place in Settings, and an MCP server by its https address alone', () => {
  // Notes is already added, which the last of the refused values runs into.
  const view = { integrations: [{ name: 'Notes' }], addable: [] };
  const offered = (value: object) => {
    const line: ActionLine = ACTIONS['integration-add'];
    // Throws from the schema or from offer, so a refused value never gives a card.
    return line.offer?.(line.value.parse(value), view, { platform: 'linux' });
  };
  const server = { kind: 'mcp', name: 'A & B', runs: 'https://mcp.example/a?b' };
  // The name and the address are percent-encoded inside item. Left as it is, the & in "A & B"
  // would end the name and begin another parameter.
  const arrivals: readonly (readonly [object, object])[] = [
    [{ kind: 'gitlab', host: 'git.acme.test' }, { signIn: 'gitlab:git.acme.test' }],
    [{ kind: 'inbox' }, { item: 'inbox' }],
    [server, { item: 'mcp?name=A%20%26%20B&runs=https%3A%2F%2Fmcp.example%2Fa%3Fb' }],
  ];
  for (const [value, arrival] of arrivals) {
    const offer = offered(value);
    assert.deepEqual(offer?.arrival, { section: 'integrations', ...arrival });
    assert.equal(offer?.label, 'Open Integrations');
  }
  assert.equal(offered(server)?.title, 'Add A & B');
  // A host beside google is refused, not passed over. The server is refused for a command in place
  // of an address, for plain http, and for a name that view already has.
  const refused: readonly (readonly [object, RegExp])[] = [
    [{ kind: 'google', host: 'google.com' }, /host is used only/],
    [{ ...server, runs: 'npx -y some-server' }, /https address/],
    [{ ...server, runs: 'http://mcp.example/' }, /https address/],
    [{ ...server, name: 'Notes' }, /already added/],
  ];
  for (const [value, words] of refused) assert.throws(() => offered(value), words);
});
