/*
 * Checks how events become Activity lines: their tone, text, time and task, which events write
 * nothing, and how a run withdraws its line. Events go straight into the feed functions with a
 * fixed clock, so results can be compared exactly. The language test also words a finished line a
 * second time, to show that it carries more than its English text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inLanguage } from '../i18n/language.ts';
import { wordedLine } from '../i18n/said.ts';
import { loadLanguage } from '../i18n/speakLanguage.ts';
import type { ZwEvent } from '../records/event.ts';
import { changesFeed, feedLineFrom, feedRunOf } from './feed.ts';

// Loaded before the tests are registered, because the callbacks given to inLanguage below are
// synchronous and can't wait for a language.
await loadLanguage('en-XA');

/**
 * Passed as the current time, so a line whose event has no time of its own must carry exactly this
 * value.
 */
const NOW = 1_700_000_000_000;
const site = { type: 'repo_setup', repoId: 'r', name: 'site', path: '/site' } as const;
const device = { deviceId: 'd', name: 'mini', kind: 'mac' } as const;
/**
 * Without feed set to true, a task event writes no line, whatever its kind.
 */
const taskEvent = { type: 'task_event', taskId: 't', feed: true } as const;

test('an event writes the line that tells it', () => {
  // Several cases fix which source wins. Saved words in data.said beat both the text 'old' and the
  // kind, and a ci event is told by data.ci, not by its text. For personalized, an actor decides
  // first; without one, a run leaves the text bare, and with neither the line names the
  // steerwright.
  const cases: readonly [ZwEvent, tone: string, text: string][] = [
    [{ type: 'user_turn', text: ' Fix\nthe login ' }, 'info', 'Captain: Fix the login'],
    [{ type: 'user_turn', text: '' }, 'info', 'Captain: image'],
    [{ type: 'steerwright_reply', text: 'Done.' }, 'info', 'Steerwright: Done.'],
    [
      { type: 'steerwright_note', text: 'zw/task-42 is the branch to keep.' },
      'info',
      'zw/task-42 is the branch to keep.',
    ],
    [
      { type: 'task_report', taskId: 't', text: '**Intent:** x.\n**What changed:** Fixed it. Then more.' },
      'ok',
      'Reported: Fixed it.',
    ],
    [{ type: 'task_report', taskId: 't', text: ' ' }, 'ok', 'Reported'],
    [
      { type: 'turn_failed', taskId: 't', error: 'upstream 529' },
      'danger',
      'Failed: The provider is too busy right now - try again in a few minutes.',
    ],
    [
      { type: 'task_finished', taskId: 't', status: 'cancelled', title: 'Add a map' },
      'info',
      'Dropped: Add a map',
    ],
    [{ type: 'device_left', ...device }, 'info', 'mini left.'],
    [
      { type: 'device_signed_out', deviceId: 'd', who: 'mini', provider: 'Claude', login: 'not-signed-out' },
      'warn',
      "Ambrovex stopped using mini's Claude login, but could not sign it out.",
    ],
    [
      { type: 'device_signed_out', deviceId: 'd', who: 'mini', provider: 'Claude' },
      'info',
      'mini is signed out of Claude.',
    ],
    [{ ...site, kind: 'adopt', actor: 'captain' }, 'info', 'Captain · Project site · linked'],
    [{ ...site, kind: 'clone', actor: 'steerwright' }, 'info', 'Steerwright · Project site · cloned'],
    [{ ...site, kind: 'adopt' }, 'info', 'Project site · linked'],
    [
      { ...site, kind: 'init', actor: 'captain', panel: 'Tokyo' },
      'info',
      'Captain, in the Tokyo panel · Project site · created',
    ],
    [{ type: 'personalized', text: 'language ja', run: { id: '1' } }, 'info', 'language ja'],
    [{ type: 'personalized', text: 'language ja', actor: 'captain' }, 'info', 'Captain · language ja'],
    [{ type: 'personalized', text: 'added "Tides"' }, 'info', 'Steerwright · personalized: added "Tides"'],
    [{ ...taskEvent, kind: 'ci', text: 'red', data: { ci: 'red' } }, 'danger', 'The checks failed'],
    [{ ...taskEvent, kind: 'pr_opened', data: { prNumber: 23 } }, 'info', 'Opened pull request #23'],
    [
      { ...taskEvent, kind: 'note', text: 'old', data: { said: { m: 'mergeContinues' } } },
      'info',
      'The merge goes on',
    ],
  ];
  for (const [event, kind, text] of cases) {
    // Optional chaining lets a missing line fail the comparison below, under the expected text as
    // its message, instead of throwing here.
    const line = feedLineFrom(event, NOW);
    assert.deepEqual([line?.kind, line?.text, line?.at], [kind, text, NOW], text);
  }
});

test('a line keeps its task, the time it happened, and words for every language', () => {
  // The event's own time, 5, wins over NOW. With no text, the line falls back to the fact for a
  // merge.
  const line = feedLineFrom({ ...taskEvent, kind: 'merged', at: 5 }, NOW);
  assert.deepEqual([line?.taskId, line?.at], ['t', 5]);
  const failed = inLanguage('en-XA', () =>
    feedLineFrom({ type: 'turn_failed', taskId: 't', error: 'boom' }, NOW),
  );
  assert.ok(failed);
  // The text stays English even though the line was written inside en-XA; only wordedLine gives
  // the other language.
  assert.equal(failed.text, 'Failed: Something went wrong - try again.');
  // The second opening bracket shows that the problem inside the sentence is translated too, not
  // pasted in as English.
  assert.match(
    inLanguage('en-XA', () => wordedLine(failed)),
    /^\[Ƒáîļéð: \[Šöɱéţĥîñĝ/,
  );
});

test('most events write nothing, and a run takes its line back', () => {
  // Each is quiet for its own reason: a delta has no case, the steerwright's failed turn is told
  // by its reply line, and the note lacks the feed flag.
  const quiet: readonly ZwEvent[] = [
    { type: 'assistant_delta', taskId: 't', text: 'a' },
    { type: 'turn_failed', taskId: 'steerwright', error: 'boom' },
    { ...taskEvent, kind: 'note', text: 'a chore', feed: undefined },
  ];
  for (const event of quiet) assert.equal(changesFeed(event), false, event.type);
  const withdrawn: ZwEvent = { type: 'device_update', text: '3 files', run: { id: '1', withdrawn: true } };
  assert.equal(feedLineFrom(withdrawn), undefined);
  // A withdrawn run writes no line, yet the feed changes, because the line it had goes away.
  assert.equal(changesFeed(withdrawn), true);
  assert.deepEqual(feedRunOf(withdrawn), { id: '1', withdrawn: true });
  // Only personalized, device_setup and device_update events can belong to a run.
  assert.equal(feedRunOf({ type: 'device_left', ...device }), undefined);
});
