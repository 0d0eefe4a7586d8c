/*
 * Draws a section for each project in the read: its open batch, the number of changes that wait
 * and the batches that have ended. The Details button emits a card whose data is just the
 * `repoId`, so the details view reads the batches itself and isn't left with a copy from the time
 * of the press. A read without a value and an empty list are answered before any section is drawn.
 */
import {
  batchesPanelDetails,
  batchesPanelNone,
  batchesPanelTitle,
  batchesPanelUnread,
  batchesPanelWaiting,
  type PanelProps,
  useRead,
} from '@ambrovex/contracts';
import { Button, Empty, Label } from '@ambrovex/ui';
import { endOf, type ProjectBatches, standingOf } from './batchWords.ts';
import './panel.css';

/** What goes into each project together, and what has gone in of late. */
export default function Batches({ reads, cards }: PanelProps) {
  const { value: projects, error } = useRead(reads, 'projects.batches', {});
  if (!projects) return error && <Empty>{batchesPanelUnread()}</Empty>;
  if (projects.length === 0) return <Empty>{batchesPanelNone()}</Empty>;
  return (
    <div data-batches="">
      {projects.map((project) => (
        <Project key={project.repoId} project={project} cards={cards} />
      ))}
    </div>
  );
}

function Project({
  project,
  cards,
}: {
  readonly project: ProjectBatches;
  readonly cards: PanelProps['cards'];
}) {
  const { repoId, name, waiting, open, finished } = project;
  // The id comes from the `repoId`, so each project has a card id of its own and a second press
  // emits the same one; for `web` it is `batch-web`.
  const show = () =>
    cards.emit({
      id: `batch-${repoId}`,
      view: 'details',
      title: batchesPanelTitle({ name }),
      data: { repoId },
    });
  // Finished batches are keyed by label and time together, which keeps two with the same label
  // apart as long as they ended at different times.
  return (
    <section data-batch-project={repoId} aria-label={name}>
      <Label>{name}</Label>
      {open && (
        <div>
          <span data-batch-held={open.hold ? '' : undefined}>
            <strong>{open.label}</strong> {standingOf(open)}
          </span>
          <Button size="sm" aria-label={`${batchesPanelDetails()}: ${name}`} onClick={() => void show()}>
            {batchesPanelDetails()}
          </Button>
        </div>
      )}
      {waiting > 0 && <p>{batchesPanelWaiting({ count: waiting })}</p>}
      {finished.map((batch) => (
        <p key={batch.label + batch.at} data-batch-ended={batch.outcome}>
          {endOf(batch)}
        </p>
      ))}
    </section>
  );
}
