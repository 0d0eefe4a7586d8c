/*
 * Checks the words for a task's browser and when a press on a card's door reopens it. Two base
 * facts, one open and one stopped, share a session and generation with the card's handle, and each
 * case overrides just the fields it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TaskBrowserFact } from '../browser/taskBrowser.ts';
import { attachmentLine, browserLine, pressReopens } from './browserFact.ts';

const HANDLE = { session: 's', generation: 2 };
const AT = { ...HANDLE, site: 'shop.example', url: 'https://shop.example/' };
/**
 * No control is set, so whether the turn runs decides between the crewmate and nobody.
 */
const OPEN: TaskBrowserFact = { ...AT, state: 'open', title: 'Shop', size: { width: 800, height: 600 } };
const IDLE: TaskBrowserFact = { ...AT, state: 'stopped', stopped: 'idle', at: 1 };

test('a task’s record says who drives its browser, or why it stopped', () => {
  // In the last row quit is set beside the stop reason gone, and the quit words win.
  const cases: readonly [TaskBrowserFact, boolean, string][] = [
    [OPEN, true, 'the crewmate is driving'],
    [OPEN, false, 'nobody is driving'],
    [{ ...OPEN, control: 'captain' }, true, 'you have control'],
    [{ ...OPEN, control: 'waiting' }, false, 'paused for your help'],
    [IDLE, true, 'stopped after 30 minutes unused'],
    [{ ...IDLE, starting: true }, true, "its page's program is starting"],
    [{ ...IDLE, stopped: 'gone', quit: true }, true, 'stopped when Ambrovex quit'],
  ];
  for (const [fact, isInTurn, words] of cases) assert.equal(browserLine(fact, isInTurn).words, words);
});

test('a card speaks of its own browser alone, and its door opens a stopped one while the task goes on', () => {
  assert.equal(attachmentLine(HANDLE, IDLE, true), 'shop.example · stopped after 30 minutes unused');
  // No browser, a later generation of the same session, and another session: each fails to match
  // the handle, even where the fact itself is open.
  const others = [undefined, { ...IDLE, generation: 3 }, { ...OPEN, session: 'later' }];
  for (const fact of others)
    assert.equal(attachmentLine(HANDLE, fact, true), "this card's browser has stopped");
  assert(pressReopens({ status: 'active', browser: IDLE }, false));
  assert(!pressReopens({ status: 'active', browser: IDLE }, true));
  assert(!pressReopens({ status: 'done', browser: IDLE }, false));
  // The task is live and nothing is starting here, so the refusal has to come from canOpenAgain.
  assert(!pressReopens({ status: 'active', browser: { ...IDLE, stopped: 'task-closed' } }, false));
  assert(!pressReopens({ status: 'active', browser: { ...IDLE, starting: true } }, false));
  assert(!pressReopens({ status: 'active', browser: OPEN }, false));
});
