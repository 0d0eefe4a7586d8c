/*
 * Checks the line and the buttons that updateStep gives for a table of update states. One loop
 * lays each case over a common offer and common flags, so a row names just what differs. Time is a
 * plain number counted from 0, which is also when the common offer was last checked, so now alone
 * sets the age that a line tells.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { type UpdatePresses, updateStep } from './updateStep.ts';

const MINUTE_MS = 60_000;
/**
 * checkedAt 0 with the default now of 0 reads as just now; with now at 5 minutes it reads 5m ago.
 */
const UP_TO_DATE: UpdateStatus = {
  currentVersion: '0.1.30',
  channel: 'stable',
  latestVersion: '0.1.30',
  updateAvailable: false,
  phase: 'idle',
  checkedAt: 0,
  notice: 'Up to date on Stable.',
};
/**
 * The base under each case: 0.1.30 runs and 0.1.31 is available, with no install described.
 */
const OFFER: UpdateStatus = { ...UP_TO_DATE, latestVersion: '0.1.31', updateAvailable: true };
/**
 * A piece of a status, not a whole one: laid over the offer, it adds an install that restarts the
 * app and asks for no password.
 */
const INSTALLS = { install: { asksPassword: false, restarts: true } };
const FAILED = 'The check for updates got no answer.';

/**
 * Buttons are listed with the primary first. Brackets mark a label that can't be pressed:
 * '(Checking…)' is inert, while 'Checking…' beside an offer still has an action and isn't
 * disabled.
 */
const CASES: readonly (readonly [
  what: string,
  status: Partial<UpdateStatus>,
  presses: Partial<UpdatePresses>,
  line: RegExp,
  buttons: readonly string[],
])[] = [
  ['up to date', UP_TO_DATE, {}, /^Up to date on Stable\. Checked just now\.$/, ['Check for updates']],
  ['read a while ago', UP_TO_DATE, { now: 5 * MINUTE_MS }, /Checked 5m ago\.$/, ['Check for updates']],
  ['being read', UP_TO_DATE, { checking: true }, /^Looking for/, ['(Checking…)']],
  [
    'resuming',
    { ...UP_TO_DATE, work: { state: 'resuming', tasks: ['a', 'b'] } },
    {},
    /2 tasks go on/,
    ['(Check for updates)'],
  ],
  [
    'offered',
    INSTALLS,
    { now: 180 * MINUTE_MS },
    /^0\.1\.31 is available\. Checked 3h ago\. Ambrovex restarts/,
    ['Update and restart', 'Check for updates'],
  ],
  [
    'never read',
    { ...INSTALLS, checkedAt: undefined },
    {},
    /^0\.1\.31 is available\. Ambrovex/,
    ['Update and restart', 'Check for updates'],
  ],
  [
    'asks for a password',
    { install: { asksPassword: true, restarts: true } },
    {},
    /asks for your password\.$/,
    ['Install', 'Check for updates'],
  ],
  ['nothing installs', {}, {}, /Checked just now\.$/, ['Check for updates']],
  [
    'a package manager',
    { upgradeCommand: 'brew upgrade' },
    {},
    /This command/,
    ['Copy command', 'Check for updates'],
  ],
  ['offer being read', INSTALLS, { checking: true }, /available/, ['Update and restart', 'Checking…']],
  [
    'pressed',
    { ...INSTALLS, phase: 'checking' },
    { busy: true },
    /available/,
    ['(Installing…)', '(Check for updates)'],
  ],
  [
    'check failed',
    { ...INSTALLS, phase: 'error', problem: FAILED },
    {},
    /^The check .* 0\.1\.31 is still available\. Ambrovex restarts/,
    ['Update and restart', 'Check for updates'],
  ],
  [
    'downloading',
    { phase: 'downloading', percent: 42 },
    { checking: true },
    /^Downloading 0\.1\.31/,
    ['(Downloading…)'],
  ],
  [
    'saving',
    { phase: 'installing', work: { state: 'saving', tasks: ['Release notes'] } },
    { busy: true },
    /running steps/,
    ['(Saving…)', 'Update later'],
  ],
  ['installing', { phase: 'installing' }, { busy: true }, /comes back newer/, ['(Updating…)']],
  ['ready', { ...INSTALLS, phase: 'ready' }, {}, /ready/, ['Restart']],
  [
    'not restarted',
    { phase: 'error', problem: 'The update is ready. Try restarting again.' },
    {},
    /again/,
    ['Restart'],
  ],
  [
    'failed',
    INSTALLS,
    { problem: { words: 'No password.', installs: true } },
    /^No password\. 0\.1\.31 is still available\.$/,
    ['Try again', 'Check for updates'],
  ],
  [
    'no page to open',
    INSTALLS,
    { problem: { words: 'It has no page.', installs: false } },
    /^It has no page\./,
    ['Update and restart', 'Check for updates'],
  ],
  [
    'blocked',
    { phase: 'error', problem: 'It lies where nobody writes.' },
    {},
    /^It lies/,
    ['Open releases page'],
  ],
  [
    'newer commits',
    { ...INSTALLS, latestVersion: 'def5678', source: { branch: 'main', behind: 2 } },
    {},
    /^2 newer commits on main, up to def5678\./,
    ['Update and restart', 'Check for updates'],
  ],
  [
    'held back',
    { latestVersion: 'def5678', source: { branch: 'main', behind: 1, held: 'edited' } },
    {},
    /^1 newer commit .* not committed/,
    ['Check for updates'],
  ],
];

test('each state of an update has its line, and what can be done then', () => {
  for (const [what, status, presses, line, buttons] of CASES) {
    // Later spreads win, even with undefined: 'never read' clears checkedAt that way, and its line
    // loses the age. 'up to date' puts its own version facts over the offer. The cast is there
    // because a Partial makes fields optional that the full type requires.
    const step = updateStep({ ...OFFER, ...status } as UpdateStatus, {
      ...{ checking: false, busy: false, problem: null, now: 0 },
      ...presses,
    });
    // The optional chain turns a missing step into a failed match that names the case, rather than
    // a thrown TypeError.
    assert.match(step?.line ?? '', line, what);
    // A missing secondary gives an empty array, which flatMap drops, so a step with one button
    // yields a list of one.
    const shown = [step?.primary, step?.secondary].flatMap((button) => {
      if (!button) return [];
      const { label, action, disabled } = button;
      return action === undefined || disabled ? `(${label})` : label;
    });
    // Compares the whole list, so an extra button or a changed order fails as well.
    assert.deepEqual(shown, buttons, what);
  }
  // No status means no step at all, and UpdateStep then renders nothing.
  assert.equal(updateStep(null, { checking: false, busy: false, problem: null, now: 0 }), undefined);
});
