/*
 * Draws the button bar under a task's record and, in its place, a question before a press that
 * ends the task. The caller owns the work: it supplies the bar, the notice and the pending press,
 * and it hears of a press through `onPress`. The one thing kept here is which press is being asked
 * about. A drop first reads what it would take along, then asks, and hands those same effects on
 * when confirmed; closing as done asks without a read, and other presses go straight through.
 */
import { useState } from 'react';
import { formatList } from '../../../shared/i18n/language.ts';
import {
  designCancel,
  recordCloseDone,
  recordCloseDoneAsks,
  recordDropAlso,
  recordDropAsks,
  recordDropUnderway,
  recordDropWaiting,
  taskBarDrop,
} from '../../../shared/i18n/messages.ts';
import type { DropEffects, NamedTask } from '../../../shared/records/taskDetail.ts';
import {
  RECORD_END_LABELS,
  RECORD_NEXT_LABELS,
  type RecordBar,
} from '../../../shared/taskWords/recordBar.ts';
import { Button } from '../design/index.ts';
import { LinkedWords } from '../taskFacts/TaskLinks.tsx';

/**
 * Closing as done isn't part of `RecordBar`, as `mayClose` offers it separately, so its name is
 * added to the bar's own presses here.
 */
export type BarPress = NonNullable<RecordBar['end'] | RecordBar['next']> | 'close-done';

export interface RecordPaneFooterProps {
  readonly bar: RecordBar;
  /** The work can be closed as done. */
  readonly mayClose: boolean;
  readonly taskId: string;
  /** Why the last press or the last start came to nothing. */
  readonly notice: string | undefined;
  /** The press that is on its way. */
  readonly pending: BarPress | undefined;
  /** Reads what a drop would take along now. */
  readonly readDrop: () => Promise<DropEffects | undefined>;
  /**
   * `seen` holds the effects that the question was worded from. It is left out for presses that
   * aren't asked about and undefined for 'close-done'.
   */
  readonly onPress: (press: BarPress, seen?: DropEffects) => void;
}

/** The press that the captain is asked about, and what a drop would take along. */
interface Asked {
  readonly press: BarPress;
  readonly effects?: DropEffects | undefined;
}

/** The buttons of a task's record: what ends it comes first, what takes it on last. */
export function RecordPaneFooter({
  bar,
  mayClose,
  taskId,
  notice,
  pending,
  readDrop,
  onPress,
}: RecordPaneFooterProps) {
  const [asked, setAsked] = useState<Asked>();
  const { end, next, blocked } = bar;
  // The question stands only while the bar still offers its press. If `end` turns from 'drop-task'
  // to 'stop-task' in the meantime, the plain bar is drawn again, so a confirmation can't send a
  // press that is no longer on offer.
  if (asked && (asked.press === 'close-done' ? mayClose : asked.press === end)) {
    const isDone = asked.press === 'close-done';
    return (
      <div className="record-bar" data-record-footer="confirm">
        <span data-record-slot="end">
          <Button variant="ghost" autoFocus onClick={() => setAsked(undefined)}>
            {designCancel()}
          </Button>
        </span>
        <p className="record-bar-words" role="status">
          <LinkedWords text={isDone ? recordCloseDoneAsks() : dropWords(taskId, asked.effects)} />
        </p>
        <span data-record-slot={isDone ? 'done' : 'next'}>
          <Button
            {...(isDone ? { variant: 'primary' as const } : { danger: true })}
            onClick={() => {
              // The question is taken down before the press is sent, so the plain bar is back to
              // show the pending mark or a notice.
              setAsked(undefined);
              onPress(asked.press, asked.effects);
            }}
          >
            {isDone ? recordCloseDone() : taskBarDrop()}
          </Button>
        </span>
      </div>
    );
  }
  const press = async (wanted: BarPress) => {
    // The question waits for the read, so it opens with its full wording and doesn't change under
    // the pointer. A read that gives undefined still asks, with the first sentence alone.
    if (isDrop(wanted)) setAsked({ press: wanted, effects: await readDrop() });
    else onPress(wanted);
  };
  return (
    <div
      className="record-bar"
      data-record-footer="bar"
      data-record-end={end ?? 'none'}
      data-record-next={next ?? 'none'}
    >
      <span data-record-slot="end">
        {end && (
          <Button variant="ghost" pending={pending === end} onClick={() => void press(end)}>
            {RECORD_END_LABELS[end]()}
          </Button>
        )}
      </span>
      <p className="record-bar-words" role="status" dir="auto">
        {notice !== undefined && <LinkedWords text={notice} />}
      </p>
      {mayClose && (
        <span data-record-slot="done">
          <Button
            pending={pending === 'close-done'}
            data-close-done
            onClick={() => setAsked({ press: 'close-done' })}
          >
            {recordCloseDone()}
          </Button>
        </span>
      )}
      <span data-record-slot="next">
        {next && (
          <Button
            variant="primary"
            disabled={blocked}
            pending={pending === next}
            data-card-done={next === 'answer-done' || undefined}
            onClick={() => void press(next)}
          >
            {RECORD_NEXT_LABELS[next]()}
          </Button>
        )}
      </span>
    </div>
  );
}

/** Work that has started is dropped in another way than work that has not, and it is asked all the same. */
function isDrop(press: BarPress): boolean {
  return press === 'drop-task' || press === 'stop-task';
}

function dropWords(taskId: string, effects: DropEffects | undefined): string {
  const named = (tasks: readonly NamedTask[]) => ({ tasks: formatList(tasks.map(({ key }) => key)) });
  const { parts = [], waiting = [] } = effects ?? {};
  // The task itself can be among those underway. It is left out here, because the question already
  // concerns it: for task A with A and B underway, only B is named.
  const underway = effects?.underway.filter(({ id }) => id !== taskId) ?? [];
  // The opening question is always there, and each further sentence joins only when its list has
  // tasks to name. With two parts and nothing waiting or underway the text is two sentences.
  return [
    recordDropAsks(),
    ...(parts.length > 0 ? [recordDropAlso(named(parts))] : []),
    ...(underway.length > 0 ? [recordDropUnderway(named(underway))] : []),
    ...(waiting.length > 0 ? [recordDropWaiting(named(waiting))] : []),
  ].join(' ');
}
