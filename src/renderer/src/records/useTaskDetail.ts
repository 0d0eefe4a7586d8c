import { useEffect, useMemo, useState } from 'react';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { shellStore, useShellStore } from '../state/shell.ts';

export interface ReadDetail {
  /** Undefined until it was read, null where it can't be. */
  readonly detail: TaskDetail | null | undefined;
  /** Reads it once more, and answers what it says now. */
  readonly readAgain: () => Promise<TaskDetail | null>;
}

/** A task's record, read again whenever its row of the board changes while somebody sees it. */
export function useTaskDetail(taskId: string, isShown: boolean): ReadDetail {
  const [detail, setDetail] = useState<TaskDetail | null>();
  const row = useShellStore(({ board }) => board?.tasks.find(({ id }) => id === taskId));
  const reader = useMemo(() => detailReader(taskId, setDetail), [taskId]);
  const isWanted = isShown || detail === undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed row means a changed record.
  useEffect(() => {
    if (isWanted) void reader.read();
  }, [reader, row, isWanted]);
  useEffect(() => {
    reader.begin();
    return reader.end;
  }, [reader]);
  return { detail, readAgain: reader.read };
}

/** One read at a time: what changes meanwhile is read once more afterwards, however often it changed. */
function detailReader(taskId: string, take: (detail: TaskDetail | null) => void) {
  let reading: Promise<TaskDetail | null> | undefined;
  let next: Promise<TaskDetail | null> | undefined;
  let isHeard = true;
  const readNow = async () => {
    const detail = await ambrovex.tasks.detail(taskId).catch(() => null);
    if (isHeard) take(detail);
    // What was pushed while the line was down is lost.
    shellStore.getState().applyBrowser(taskId, detail?.browser);
    return detail;
  };
  const start = () => {
    next = undefined;
    reading = readNow().finally(() => {
      reading = undefined;
    });
    return reading;
  };
  return {
    begin() {
      isHeard = true;
    },
    end() {
      isHeard = false;
    },
    read(): Promise<TaskDetail | null> {
      next ??= reading?.then(start);
      return next ?? start();
    },
  };
}
