import { type RefObject, useEffect, useRef, useState } from 'react';
import type { ShownFrame } from '../../frameRealm/FrameView.tsx';
import type { FrameMountSpec, TaskGesture } from '../../frameRealm/frameController.ts';
import { whenPressedInFrame } from '../../frameRealm/gestures.ts';
import type { FramePlace } from '../../frameRealm/messages.ts';
import { placeInWindow } from '../../frameRealm/placeInWindow.ts';
import { tasksByKey } from '../../state/home/tasksByKey.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { shownEntry } from '../../state/stack/stack.ts';
import { TaskLinks } from './taskLinks.ts';

export interface LinkedBody {
  readonly frame: RefObject<ShownFrame | null>;
  /** Whether the body is what the stage shows now. */
  readonly isAdmitted: boolean;
  /** The task whose own record shows the body. */
  readonly ownTaskId?: string;
}

/** Links the tasks' keys in a frame's document: resting on one shows the task's summary, a press opens its record. */
export function useTaskLinks({
  frame,
  isAdmitted,
  ownTaskId,
}: LinkedBody): Required<Pick<FrameMountSpec, 'onTaskKeys' | 'onTask'>> {
  const board = useShellStore((state) => state.board);
  const own = useRef(ownTaskId);
  own.current = ownTaskId;
  const [links] = useState(
    () =>
      new TaskLinks(() => {
        const { board: now } = shellStore.getState();
        return {
          onBoard: now ? (key) => tasksByKey(now).get(key) : undefined,
          read: (keys) => ambrovex.tasks.keys([...keys]),
          tell: (keys) => frame.current?.controller.linkTasks(keys),
          ownTaskId: own.current,
        };
      }),
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: each board value is followed.
  useEffect(() => links.follow(), [links, board]);
  // What a body showed a summary of goes with it.
  useEffect(() => {
    if (isAdmitted) return () => shellStore.getState().peekTask(null);
  }, [isAdmitted]);
  return {
    onTaskKeys: (keys) => links.want(keys),
    onTask(gesture, key, place) {
      const task = links.taskOf(key);
      if (task && isAdmitted) taskKeyGesture(gesture, task.id, place, () => frame.current?.element() ?? null);
    },
  };
}

/** What the person does with a task's key in a frame. Whatever opens the task must be their own press. */
function taskKeyGesture(
  gesture: TaskGesture,
  taskId: string,
  place: FramePlace | undefined,
  frame: () => Element | null,
): void {
  const { peekTask, openRecord } = shellStore.getState();
  const element = frame();
  if (gesture === 'open') {
    whenPressedInFrame(frame, () => {
      peekTask(null);
      openRecord(taskId, shownEntry(shellStore.getState())?.id);
    });
  } else if (gesture === 'leave') {
    peekTask(null);
  } else if (place && element) {
    peekTask({ taskId, box: placeInWindow(element, place) });
  }
}
