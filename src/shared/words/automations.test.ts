/*
 * Pins the wording of schedules, run history and prompt previews. Cases spread small overrides
 * over one shared run, and moments are mostly matched by loose patterns, since their format isn't
 * what is under test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AutomationRun, AutomationSpec } from '../records/automation.ts';
import {
  automationDateWords,
  automationDaysWords,
  automationWhenWords,
  deliveryNote,
  previewPrompt,
  runWords,
} from './automations.ts';

/**
 * Local noon keeps a minute later on the same day and 24 hours later on another, which the handled
 * notes below depend on.
 */
const NOON = new Date(2030, 0, 7, 12).getTime();
const run: AutomationRun = {
  ...{ id: 1, plannedAt: NOON, firedAt: NOON, settledAt: null, missed: 0, catchUp: false, screened: 0 },
  ...{ delivery: 'sent', cards: [] },
};
const event: AutomationSpec = { kind: 'event', integration: 'github', event: 'workflow_run_failed' };

test('an automation says when it runs as people do', () => {
  const every = (minutes: number) => automationWhenWords({ kind: 'every', minutes });
  // 90 minutes make 1.5 hours, which isn't whole, so they stay minutes, while 120 become 2 hours.
  assert.deepEqual([every(60), every(120), every(90)], ['Every hour', 'Every 2 hours', 'Every 90 minutes']);
  // The first list loses its second 1 and sorts to the key 12345, hence 'Weekdays'; [3, 1] matches
  // no key and is listed in order.
  const days = [[5, 1, 2, 3, 4, 1], [6, 0], [2], [0, 1, 2, 3, 4, 5, 6], [3, 1]].map(automationDaysWords);
  assert.deepEqual(days, ['Weekdays', 'Weekends', 'Tuesdays', 'Every day', 'Mon, Wed']);
  assert.match(automationWhenWords({ kind: 'weekly', days: [2], hour: 9, minute: 5 }), /^Tuesdays at .*9:05/);
  assert.equal(automationWhenWords(event, 'Red runs'), 'Red runs');
  assert.match(automationDateWords(NOON, 'Asia/Tokyo'), /GMT\+9|JST/);
});

test('the history tells what a run was and what became of it', () => {
  assert.match(runWords({ ...run, events: 0, screened: 3 }), /^3 events skipped/);
  assert.match(runWords({ ...run, events: 2, screened: 3 }), /^2 events.*, 3 skipped$/);
  assert.match(runWords({ ...run, missed: 2, catchUp: true }), /with 2 more$/);
  const handled = (settledAt: number) => deliveryNote({ ...run, delivery: 'handled', settledAt });
  assert.match(handled(NOON + 60_000) ?? '', /^Handled at/);
  assert.match(handled(NOON + 86_400_000) ?? '', /^Handled on/);
  const cancelled = { ...run, delivery: 'cancelled' } as const;
  // These reach three branches in turn: a known reason, a screened count above 0, and a plain
  // cancellation. A set of 3 proves that no two share their words.
  const notes = [{ cancelReason: 'paused' }, { screened: 1 }, {}].map((why) =>
    deliveryNote({ ...cancelled, ...why }),
  );
  assert.deepEqual(new Set(notes).size, 3);
});

test('the preview fills in the details of the next run, and names the events once', () => {
  const daily = { kind: 'daily', hour: 9, minute: 0, timeZone: 'Asia/Tokyo' } as const;
  assert.equal(
    previewPrompt(daily, ' In {{zone}}, {{missed}} missed ', [NOON], 0),
    'In Asia/Tokyo, 0 missed',
  );
  // With no date to plan for, the prompt is only trimmed and its placeholder stays.
  assert.equal(previewPrompt({ kind: 'once', at: 1 }, '{{time}}', [], 0), '{{time}}');
  // Without a placeholder the events follow after a blank line; with one they stand in its place
  // and aren't added again.
  assert.match(previewPrompt(event, 'Look', [], NOON), /^Look\n\n- \S/);
  assert.match(previewPrompt(event, 'Look: {{events}}.', [], NOON), /^Look: - [^\n]*\.$/);
});
