import { Fragment, type ReactNode } from 'react';
import type { PanelPoint } from '../../../../shared/panels/contract.ts';
import { TASK_KEY } from '../../../../shared/words/taskKeys.ts';
import { TaskKey, type TaskKeyBox, type TaskKeyLook } from './TaskKey.tsx';

export interface TaskKeyWordsProps {
  readonly text: string;
  /** The link to draw for a key, or null where it names no task. */
  readonly linkFor: (key: string) => ReactNode;
}

/** Running text in which the keys of tasks are links. */
export function TaskKeyWords({ text, linkFor }: TaskKeyWordsProps) {
  const links = new Map<string, ReactNode>();
  const linkOnce = (key: string) => {
    const link = links.get(key) ?? linkFor(key);
    if (link) links.set(key, link);
    return link ?? key;
  };
  return text.split(TASK_KEY).map((part, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts are the text's own, in its order.
    <Fragment key={place}>{place % 2 === 1 ? linkOnce(part) : part}</Fragment>
  ));
}

/** What a panel knows of task keys. */
export interface PanelTaskKeys {
  /** The id of the task that a key names, or null. */
  readonly taskOf: (key: string) => string | null;
}

/** A panel's reach into the window, as far as task keys need it. */
export interface TaskKeyPoint {
  peekTask(taskId: string, box: TaskKeyBox | null): unknown;
  openRecord(taskId: string): Promise<unknown>;
}

/** What a key in the text of a panel does, by the panel's own way to the window. */
export function keyPointOf(point: Pick<PanelPoint, 'peek' | 'openRecord'>): TaskKeyPoint {
  return {
    peekTask: (taskId, box) => point.peek(taskId, box && { getBoundingClientRect: () => box }),
    openRecord: (taskId) => point.openRecord(taskId),
  };
}

export interface PanelTaskKeyTextProps extends PanelTaskKeys {
  readonly text: string;
  readonly point: TaskKeyPoint;
  readonly look?: TaskKeyLook;
  /** The task that the window shows a summary of now. */
  readonly litTaskId?: string | null;
}

/** Running text of a panel, whose task keys show a summary in the window and open the task's record there. */
export function PanelTaskKeyText({ text, taskOf, point, look, litTaskId }: PanelTaskKeyTextProps) {
  return (
    <TaskKeyWords
      text={text}
      linkFor={(key) => {
        const taskId = taskOf(key);
        if (taskId === null) return null;
        return (
          <TaskKey
            taskKey={key}
            look={look}
            lit={taskId === litTaskId}
            onRest={(box) => point.peekTask(taskId, box)}
            onOpen={() => {
              // The window says itself what went wrong.
              point.openRecord(taskId).catch(() => {});
            }}
          />
        );
      }}
    />
  );
}
