/*
 * Holds a check that is settled by the type checker: the second joinSlices call must fail to
 * compile, since an unneeded ts-expect-error is itself an error.
 */
import { test } from 'node:test';
import { joinSlices } from './joinSlices.ts';
import type { Slice } from './slice.ts';

test('two slices with a field of the same name do not compile', () => {
  const asks: Slice<{ readonly open: boolean; readonly asked: string }> = () => ({ open: false, asked: '' });
  const tells: Slice<{ readonly told: string }> = () => ({ told: '' });
  const opens: Slice<{ readonly open: boolean }> = () => ({ open: true });
  joinSlices({ asks, tells });
  // @ts-expect-error
  joinSlices({ asks, tells, opens });
});
