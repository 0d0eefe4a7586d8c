import assert from 'node:assert/strict';
import { test } from 'node:test';
import { feedRelativeAge } from './relativeAge.ts';
import { evidenceHeadingOf, reportHeadline, reportSummary, withoutIntentLead } from './report.ts';

test('a line opens a heading only when the heading stands alone or before a colon', () => {
  for (const [line, heading, rest] of [
    ['**Intent:** fix it.', 'Intent', 'fix it.'],
    ['## Intent', 'Intent', ''],
    ['> - `not done`', undefined, undefined],
    ['__Not done__ : the docs', 'Not done', 'the docs'],
    ['what changed: **bold** move', 'What changed', '**bold** move'],
    ['Intentionally left the flag off.', undefined, undefined],
  ] as const) {
    const found = evidenceHeadingOf(line);
    assert.deepEqual([found?.heading, found?.rest], [heading, rest], line);
  }
});

test('what was asked is left out of what was done', () => {
  for (const [report, rest] of [
    ['Intent: fix it.\nWhat changed: fixed it.\nVerified: ran it.', 'fixed it.\nVerified: ran it.'],
    ['## Intent\nFix it.\n\n## What changed\nFixed it.', '\nFixed it.'],
    ['**Intent:** fix it.', 'fix it.'],
    ['\r\nIntent: a\r\nb', 'a\nb'],
    ['Fixed it. The intent was clear.', 'Fixed it. The intent was clear.'],
    ['', ''],
  ] as const) {
    assert.equal(withoutIntentLead(report), rest);
  }
});

test('a summary is the first sentence, cut where it is too long', () => {
  assert.equal(reportSummary(' \n '), '');
  assert.equal(reportSummary('Moved v1.2 to\n main. Then rested.'), 'Moved v1.2 to main.');
  assert.equal(reportSummary('no end'), 'no end');
  assert.equal(reportSummary('One two three four.', 9), 'One two…');
});

test('an age steps from now to minutes, hours and days', () => {
  const now = 1_700_000_000_000;
  const ages: readonly [seconds: number, string][] = [
    [-10, 'now'],
    [59, 'now'],
    [60, '1m'],
    [59 * 60, '59m'],
    [60 * 60, '1h'],
    [24 * 60 * 60 - 1, '23h'],
    [24 * 60 * 60, '1d'],
  ];
  for (const [seconds, age] of ages) assert.equal(feedRelativeAge(now - seconds * 1000, now), age);
});

test('a headline is the summary, else what changed, else the first sentence', () => {
  const asked = '**Intent:** Mend the valve.';
  const cases: readonly (readonly [string, string | null | undefined, string])[] = [
    ['Anything. At all.', 'The valve is tight.', 'The valve is tight.'],
    [`${asked}\n**What changed:** Node 1.2 fits now. And more.`, asked, 'Node 1.2 fits now.'],
    [`${asked}\n## What changed\nThe valve\nis new. More.\n## Verified\nYes.`, null, 'The valve is new.'],
    ['It leaks. Twice.', undefined, 'It leaks.'],
    ['What changed is hard to say', '', 'What changed is hard to say'],
    ['## What changed\n\n- The lid opens\n- The hinge holds', undefined, 'The lid opens'],
    ['# Done\n\nIt works\nnow.\n\nMore.', undefined, 'It works now.'],
  ];
  for (const [report, summary, headline] of cases) assert.equal(reportHeadline(report, summary), headline);
});
