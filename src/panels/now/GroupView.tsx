/*
 * Draws one group of the task list as a section named by its header, with its rows beneath. It
 * doesn't hold whether the group is open: a press on the header calls `onToggle`, and the outcome
 * comes back through `group`. `stop` is compared with the header's key and with each row's, and
 * only the one that matches can be reached by Tab.
 */
import { ChevronGlyph, Label } from '@ambrovex/ui';
import { useId } from 'react';
import type { DrawnGroup } from './drawnGroups.ts';
import type { ListedGroupKey } from './listedGroups.ts';
import { groupNavKey, rowNavKey } from './listNav.ts';
import type { PartsStatus } from './parts.ts';
import { type RowActs, TaskRowView } from './TaskRowView.tsx';
import type { PanelTaskRow } from './taskBoard.ts';

export interface GroupViewProps {
  readonly group: DrawnGroup;
  /** The place of the list that Tab reaches. */
  readonly stop: string | undefined;
  readonly litTaskId: string | null;
  readonly openTaskIds: readonly string[];
  /** How a task's parts stand together, and one by one. */
  readonly partsStatusOf: (task: PanelTaskRow) => PartsStatus;
  /**
   * Asked for only when a task is folded; other rows get an empty text.
   */
  readonly barOf: (task: PanelTaskRow) => string;
  readonly acts: RowActs;
  readonly onToggle: (group: ListedGroupKey) => void;
}

/** A group with its rows. The header of one that opens and closes is a stop for the keyboard. */
export function GroupView({
  group: drawn,
  stop,
  litTaskId,
  openTaskIds,
  partsStatusOf,
  barOf,
  acts,
  onToggle,
}: GroupViewProps) {
  const { group, name, open, collapsible, count, isNew, rows } = drawn;
  const heading = useId();
  const navKey = groupNavKey(group);
  // Shared by both forms of the header, since the section takes its name from this id whether or
  // not the group can close. An undefined mark is left out of the page, an empty one is written.
  const marks = { id: heading, 'data-now-group-header': '', 'data-now-new': isNew ? '' : undefined };
  const words = (
    <>
      <Label>{name}</Label>
      <span data-now-count="">{count}</span>
    </>
  );
  // Rows are drawn whenever there are some, whatever `open` says. A row's key comes from the group
  // it is drawn in, while the `group` it is handed is its `home`, or its own where no home is
  // given.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of a tree.
    <section role="group" aria-labelledby={heading} data-now-group={group}>
      {collapsible ? (
        <button
          type="button"
          role="treeitem"
          aria-level={1}
          aria-expanded={open}
          tabIndex={stop === navKey ? 0 : -1}
          data-now-nav={navKey}
          onClick={() => onToggle(group)}
          {...marks}
        >
          {words}
          <ChevronGlyph size={12} />
        </button>
      ) : (
        <div {...marks}>{words}</div>
      )}
      {rows.length > 0 && (
        <ul role="none">
          {rows.map(({ task, group: own, home = own, depth, fold }) => (
            <TaskRowView
              key={task.id}
              task={task}
              navKey={rowNavKey(group, task.id)}
              group={home}
              depth={depth}
              fold={fold}
              partsStatus={partsStatusOf(task)}
              bar={fold === 'folded' ? barOf(task) : ''}
              isStop={stop === rowNavKey(group, task.id)}
              isLit={litTaskId === task.id}
              isSelected={openTaskIds.includes(task.id)}
              acts={acts}
            />
          ))}
        </ul>
      )}
    </section>
  );
}
