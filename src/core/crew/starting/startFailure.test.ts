import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startFailureReason } from './startFailure.ts';

test('a failed start is told in one line of the words of git', () => {
  const failed = (...lines: string[]) =>
    ['Command failed: git -C /home/me/p worktree add', ...lines].join('\n');
  const cases: readonly (readonly [string, string])[] = [
    [
      failed(
        "Preparing worktree (checking out 'zw/task-lp-a')",
        "fatal: 'zw/task-lp-a' is already used by worktree at '/home/me/data/worktrees/held-lp-a'",
      ),
      "'zw/task-lp-a' is already used by worktree at 'held-lp-a'",
    ],
    [
      failed("fatal: couldn't find remote ref 'refs/heads/x' at 'https://me:s3cret@host.test/a/b.git'"),
      "couldn't find remote ref 'refs/heads/x' at 'https://host.test/a/b.git'",
    ],
    [failed(), 'the command failed'],
    ['The folder "/home/me/p" is gone.', 'The folder "/home/me/p" is gone.'],
  ];
  for (const [message, reason] of cases) assert.equal(startFailureReason(new Error(message)), reason);
});
