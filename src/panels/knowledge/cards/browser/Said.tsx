import { type PanelProps, useRead } from '@ambrovex/contracts';
import { keyPointOf, PanelTaskKeyText } from '@ambrovex/ui';
import { createContext, type ReactNode, useCallback, useContext, useMemo } from 'react';

const Words = createContext<(text: string) => ReactNode>((text) => text);

/** Words that somebody wrote, with the tasks that they name. */
export function Said({ children: text }: { readonly children: string }) {
  return <bdi>{useContext(Words)(text)}</bdi>;
}

interface TaskWordsProps extends Pick<PanelProps, 'reads' | 'point' | 'view'> {
  readonly children: ReactNode;
}

/** Draws the keys of tasks in all that is said within as the way to them. */
export function TaskWords({ reads, point, view: { litTaskId }, children }: TaskWordsProps) {
  const { value: board } = useRead(reads, 'tasks.board', {});
  const tasks = board?.tasks;
  const ids = useMemo(() => new Map(tasks?.map(({ key, id }) => [key, id])), [tasks]);
  const keys = useMemo(() => keyPointOf(point), [point]);
  const drawn = useCallback(
    (text: string) => (
      <PanelTaskKeyText
        text={text}
        taskOf={(key) => ids.get(key) ?? null}
        point={keys}
        litTaskId={litTaskId}
      />
    ),
    [ids, keys, litTaskId],
  );
  return <Words value={drawn}>{children}</Words>;
}
