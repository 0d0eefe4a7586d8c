/*
 * Draws one project's open batch as a card: how it stands, a button for each change in it and,
 * while it is held, a button that opens the project settings. The project is looked up by the
 * `repoId` in the card's data, within a read that returns the batches of several projects. The
 * places where the arrow keys stop are found in the DOM by an attribute, so a button that should
 * take part in the walk has to carry it.
 */
import {
  batchesPanelAnswer,
  batchesPanelGone,
  batchesPanelOpenTask,
  batchesPanelUnread,
  type PanelProps,
  useRead,
} from '@ambrovex/contracts';
import { Button, Empty, focusWithRing } from '@ambrovex/ui';
import { type KeyboardEvent, useRef } from 'react';
import { endOf, standingOf } from '../batchWords.ts';
import './details.css';

const STOP = '[data-batches-stop]';

/** One project's open batch, change by change. */
export default function BatchDetails({ reads, point, settings, card }: PanelProps) {
  const { value: projects, error } = useRead(reads, 'projects.batches', {});
  const root = useRef<HTMLDivElement>(null);
  if (!projects) return error && <Empty>{batchesPanelUnread()}</Empty>;
  const { data } = card ?? {};
  // The card's data has no known shape here, so it is narrowed step by step. Data without a
  // `repoId` matches no project, and the card then says that the batch is gone.
  const repoId = typeof data === 'object' && data !== null && 'repoId' in data ? data.repoId : undefined;
  const project = projects.find((one) => one.repoId === repoId);
  if (!project) return <Empty>{batchesPanelGone()}</Empty>;
  // With no open batch the card tells how `finished[0]` ended, the first in the order that the
  // read gives, or that the batch is gone if nothing has finished.
  const { open, finished } = project;
  const walk = (event: KeyboardEvent) => {
    // Collected anew at each key press, since the members and the button for a hold change with
    // the read.
    const stops = [...(root.current?.querySelectorAll<HTMLElement>(STOP) ?? [])];
    const next = nextStop(
      event,
      stops.findIndex((stop) => stop.matches(':focus')),
      stops.length,
    );
    // With no stops at all, End gives -1 and Home gives 0; neither finds an element, so the key
    // keeps its default action.
    const stop = next === undefined ? undefined : stops[next];
    if (!stop) return;
    // Reached when the key leads to a stop. Tab, Enter and keys with a modifier have returned
    // above and still act on the buttons as usual.
    event.preventDefault();
    focusWithRing(stop);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons take the keys, and the arrows lead from one to the next.
    <div ref={root} data-batch-details="" onKeyDown={walk}>
      {open ? (
        <>
          <p data-batch-held={open.hold ? '' : undefined}>{standingOf(open)}</p>
          <ul>
            {open.members.map(({ taskId, key, title }) => (
              <li key={taskId}>
                <button
                  type="button"
                  data-batches-stop=""
                  aria-label={batchesPanelOpenTask({ key, title })}
                  onClick={() => void point.openRecord(taskId)}
                >
                  <bdi>{key}</bdi> {title}
                </button>
              </li>
            ))}
          </ul>
          {open.hold && (
            <Button size="sm" data-batches-stop="" onClick={() => void settings.open('projects')}>
              {batchesPanelAnswer()}
            </Button>
          )}
        </>
      ) : (
        <p>{finished[0] ? endOf(finished[0]) : batchesPanelGone()}</p>
      )}
    </div>
  );
}

/** Where a key leads from a stop; nowhere for any other key, and for one with a modifier. */
function nextStop(
  { key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent,
  at: number,
  count: number,
): number | undefined {
  if (altKey || ctrlKey || metaKey || shiftKey) return;
  // `at` is -1 when no stop has the focus, so ArrowDown then leads to stop 0, as does ArrowUp with
  // max(-2, 0). The walk doesn't wrap round at either end.
  if (key === 'ArrowDown' || key === 'ArrowRight') return Math.min(at + 1, count - 1);
  if (key === 'ArrowUp' || key === 'ArrowLeft') return Math.max(at - 1, 0);
  if (key === 'Home') return 0;
  return key === 'End' ? count - 1 : undefined;
}
