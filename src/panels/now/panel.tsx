import { NOW_GROUPS, nowGroupOf, type PanelProps, useRead } from '@ambrovex/contracts';
import { Label } from '@ambrovex/ui';

/** The work by what it waits for. */
export default function Tasks({ reads, point }: PanelProps) {
  const { value: board } = useRead(reads, 'tasks.board', {});
  const groups = Object.groupBy(board?.tasks ?? [], (task) => nowGroupOf(task) ?? 'landed');
  return Object.entries(NOW_GROUPS).map(([group, title]) => {
    const tasks = groups[group as keyof typeof NOW_GROUPS] ?? [];
    return (
      tasks.length > 0 && (
        <section key={group} data-now-group={group}>
          <Label count={tasks.length}>{title()}</Label>
          {tasks.map(({ id, title: words }) => (
            <button key={id} type="button" data-now-row={id} onClick={() => point.openTask(id)}>
              {words}
            </button>
          ))}
        </section>
      )
    );
  });
}
