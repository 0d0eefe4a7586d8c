import { useEffect, useState } from 'react';
import type { TaskBrowserFrame } from '../../../shared/browser/taskBrowser.ts';
import { ignored } from '../common/ignored.ts';
import { onResync } from '../state/home/resyncReads.ts';

/** The newest picture of a task's page, for as long as somebody sees it. */
export function useFrames(taskId: string, isShown: boolean) {
  const [frame, setFrame] = useState<TaskBrowserFrame>();
  const [isWatching, setWatching] = useState(true);
  useEffect(() => {
    if (!isShown) return;
    const watch = () =>
      ambrovex.browser.watch(taskId).then(
        ({ watching }) => setWatching(watching),
        () => setWatching(false),
      );
    const ends = [
      ambrovex.browser.onFrame((next) => {
        if (next.taskId === taskId) setFrame(next);
      }),
      // The home forgets its watchers with the line to them.
      onResync(watch),
    ];
    void watch();
    return () => {
      for (const end of ends) end();
      ambrovex.browser.unwatch(taskId).catch(ignored);
    };
  }, [taskId, isShown]);
  return { frame, isWatching };
}
