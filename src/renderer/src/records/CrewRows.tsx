/*
 * Draws the rows of a record that tell of a task's relations: tags, what it reviews, its program,
 * what blocks it and, for a program, how far its parts are. The detail names some tasks by id and
 * others by key, so `CrewRows` looks ids up on the window's board before it hands keys to `Keys`.
 * `Keys` turns those it finds on the board into buttons. The board may still be null, and then
 * keys stand as plain text.
 */
import type { ReactNode } from 'react';
import { formatNumber } from '../../../shared/i18n/formats.ts';
import {
  crewAnotherTask,
  crewBlockedBy,
  crewPartOf,
  crewParts,
  crewPartsCount,
  crewReviewing,
  crewRunning,
  crewTags,
} from '../../../shared/i18n/messages.ts';
import type { TaskBoard } from '../../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { programProgress } from '../../../shared/stage/crewSignal.ts';
import { isCrewmate } from '../../../shared/stage/crewTask.ts';
import { ignored } from '../common/ignored.ts';
import { TaskKey } from '../design/index.ts';
import { tasksByKey } from '../state/home/tasksByKey.ts';
import { useShellStore } from '../state/shell.ts';
import { FactRow } from '../taskFacts/TaskFactRows.tsx';
import { openTask } from '../taskFacts/TaskLinks.tsx';

/** How a task belongs together with others, as far as the stage can't draw it. */
export function CrewRows({ detail }: { readonly detail: TaskDetail }) {
  const board = useShellStore((state) => state.board);
  const { id, tags = [], reviewOf, parentId, blockedBy } = detail;
  // Finds by id, so it fits `reviewOf` and `parentId`. `blockedBy` holds keys and goes through
  // `tasksByKey` instead. A reviewed task that is missing from the board is still mentioned, in
  // words without a key.
  const row = (task: string | null | undefined) => board?.tasks.find((one) => one.id === task);
  // A parent gets a row if it is a program. An ordinary parent, or one that is not on the board,
  // is left out.
  const parent = row(parentId);
  return (
    <>
      {tags.length > 0 && (
        <Row label={crewTags()} fact="tags">
          <span className="crew-tags">{tags.map(({ name }) => name).join(', ')}</span>
        </Row>
      )}
      {reviewOf !== undefined && (
        <Row label={crewReviewing()} fact="reviewing">
          {row(reviewOf) ? <Keys keys={[row(reviewOf)?.key ?? '']} board={board} /> : crewAnotherTask()}
        </Row>
      )}
      {parent?.program !== undefined && (
        <Row label={crewPartOf()} fact="part-of">
          <Keys keys={[parent.key]} board={board} />
        </Row>
      )}
      {blockedBy.some((key) => !isOnStage(key, board)) && (
        <Row label={crewBlockedBy()} fact="blocked-by">
          <Keys keys={blockedBy} board={board} />
        </Row>
      )}
      {board && row(id)?.program !== undefined && <Parts program={id} board={board} />}
    </>
  );
}

/** How far the parts of a program are. */
function Parts({ program, board }: { readonly program: string; readonly board: TaskBoard }) {
  // The counts serve twice, as words and as the bar's flex shares: 3 finished, 1 running and 2
  // waiting grow as 3 to 1 to 2.
  const { finished, running, waiting } = programProgress(board.tasks, program);
  // `running` holds ids. One without a row on the board drops out of the keys, since `flatMap`
  // swallows the empty array.
  const keys = running.flatMap((id) => board.tasks.find((task) => task.id === id)?.key ?? []);
  return (
    <>
      <Row label={crewParts()} fact="parts">
        {partsCountWords(finished, running.length, waiting)}
        <span className="crew-parts-bar" aria-hidden>
          <i data-parts="finished" style={{ flexGrow: finished }} />
          <i data-parts="running" style={{ flexGrow: running.length }} />
          <i data-parts="waiting" style={{ flexGrow: waiting }} />
        </span>
      </Row>
      {keys.length > 0 && (
        <Row label={crewRunning()} fact="running">
          <Keys keys={keys} board={board} />
        </Row>
      )}
    </>
  );
}

function partsCountWords(finished: number, running: number, waiting: number): string {
  return crewPartsCount({
    finished: formatNumber(finished),
    running: formatNumber(running),
    waiting: formatNumber(waiting),
  });
}

interface KeysProps {
  readonly keys: readonly string[];
  readonly board: TaskBoard | null;
}

/** The keys of tasks, of which those on the board open their records. */
function Keys({ keys, board }: KeysProps) {
  // The board is checked for each key, so one list can mix buttons with plain text.
  return (
    <span className="crew-keys">
      {keys.map((key) =>
        board && tasksByKey(board).has(key) ? (
          <TaskKey key={key} taskKey={key} look="quiet" onOpen={() => void openTask(key).catch(ignored)} />
        ) : (
          <span key={key} className="crew-plain-key">
            {key}
          </span>
        ),
      )}
    </span>
  );
}

function Row({
  children,
  ...row
}: {
  readonly label: string;
  readonly fact: string;
  readonly children: ReactNode;
}) {
  return (
    <FactRow {...row}>
      <span className="crew-row">{children}</span>
    </FactRow>
  );
}

/**
 * False for a key that the board lacks as well as for a task that is no crewmate. One such blocker
 * is enough to show the blocked-by row, which then lists all blockers, also those on the stage.
 */
function isOnStage(key: string, board: TaskBoard | null): boolean {
  const task = board && tasksByKey(board).get(key);
  return task ? isCrewmate(task) : false;
}
