/*
 * Draws the sections of a task's record from one `TaskDetail`: what needs attention, how it
 * closed, why it was filed, its relations, its goal and what was delivered. Each exported section
 * decides from the detail whether it has anything to draw, so a caller can place them without
 * checking first. The parts list alone also follows the live board in the shell store, and it lays
 * the board's rows over the parts that came with the record. Sections that show an age take `now`
 * from outside instead of reading a clock.
 */
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  recordAsks,
  recordClosedReplaced,
  recordDelivered,
  recordHoldsUp,
  recordIssue,
  recordNoPlan,
  recordPartOf,
  recordParts,
  recordPartsClosed,
  recordPartsClosedFold,
  recordVerdict,
  recordVerdictNone,
  recordWaitsOn,
  recordWhyFiled,
} from '../../../shared/i18n/messages.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { TaskDetail, TaskPart } from '../../../shared/records/taskDetail.ts';
import { closedWords } from '../../../shared/taskWords/endedWords.ts';
import { withPartsStatus } from '../../../shared/taskWords/partsStatus.ts';
import { recordAttentionOf } from '../../../shared/taskWords/recordAttention.ts';
import { taskStatusOf } from '../../../shared/taskWords/taskPresentation.ts';
import { Disclosure, Label, TaskStatusMark } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { Age } from '../taskFacts/Age.tsx';
import { AskedWords } from '../taskFacts/AskedWords.tsx';
import { LinkedWords, openPage, TaskLink } from '../taskFacts/TaskLinks.tsx';

interface PartProps {
  readonly detail: TaskDetail;
  readonly now: number;
}

/** What needs the captain, when anything does. */
export function RecordAttention({ detail, now }: PartProps) {
  const attention = recordAttentionOf(detail, now);
  if (!attention) return null;
  // A false `danger` is turned into undefined further down, because React would write a false data
  // attribute out as the text "false", and a style that asks only whether the attribute is there
  // would match it.
  const { title, guidance, danger } = attention;
  return (
    <div className="record-attention" data-record-attention data-danger={danger || undefined}>
      <strong>
        <LinkedWords text={title} />
      </strong>
      {guidance !== '' && (
        <p dir="auto">
          <LinkedWords text={guidance} />
        </p>
      )}
    </div>
  );
}

/** How the task closed, in one quiet line. */
export function RecordClosed({ detail, now }: PartProps) {
  const { closedReason, closedAt, replacedBy } = detail;
  // Both tests are needed: the first asks whether the task is closed, the second makes sure there
  // is a time for the age to count from.
  if (!isClosedTask(detail) || closedAt === null) return null;
  // A replacement wins over the closing reason, so a task with both names the task that replaced
  // it. A closed task without a reason reads as 'finished'.
  const words = replacedBy
    ? recordClosedReplaced({ key: replacedBy })
    : closedWords(closedReason ?? 'finished');
  return (
    <p className="record-closed">
      <LinkedWords text={words} />
      {' · '}
      <Age at={closedAt} now={now} focusable />
    </p>
  );
}

/** Why a crewmate filed the task, and what the steerwright made of it. */
export function RecordFiling({ detail: { filing } }: Pick<PartProps, 'detail'>) {
  if (!filing) return null;
  // `verdict` is null when there is none, and its line is still drawn then, with the words for no
  // verdict.
  const { why, originKey, verdict } = filing;
  return (
    <section className="record-part">
      <Label>{recordWhyFiled()}</Label>
      <p dir="auto">
        <LinkedWords text={why} /> <TaskLink taskKey={originKey} />
      </p>
      <p className="record-quiet" dir="auto">
        {verdict === null ? recordVerdictNone() : <LinkedWords text={recordVerdict({ verdict })} />}
      </p>
    </section>
  );
}

/** The tasks that this one belongs to, waits for and holds up. */
export function RecordRelations({ detail }: Pick<PartProps, 'detail'>) {
  const { parent, blockedBy, blocks, children, issue } = detail;
  // Each row holds its fact name, its label function and its keys. The lone parent is made a list
  // of one or none, so that one filter and one loop serve all three relations. Labels are kept as
  // functions and called only for the rows that are drawn.
  const rows: readonly (readonly [string, () => string, readonly string[]])[] = [
    ['parent', recordPartOf, parent ? [parent.key] : []],
    ['blocked-by', recordWaitsOn, blockedBy],
    ['blocks', recordHoldsUp, blocks],
  ];
  const shown = rows.filter(([, , keys]) => keys.length > 0);
  // Parts and the issue aren't among the rows, so they are asked about on their own: a task with
  // nothing but an issue still gets the block.
  if (shown.length === 0 && children.total === 0 && !issue) return null;
  return (
    <div className="record-relations">
      {shown.map(([fact, label, keys]) => (
        <div key={fact} className="record-relation" data-record-fact={fact}>
          <Label>{label()}</Label>
          <span className="record-keys">
            {keys.map((key) => (
              <TaskLink key={key} taskKey={key} />
            ))}
          </span>
        </div>
      ))}
      {children.total > 0 && <RecordParts detail={detail} />}
      {issue && <RecordIssue {...issue} />}
    </div>
  );
}

/**
 * Without a `url` the number stands as plain text; with one it becomes a button that opens the
 * page, so issue 12 reads "#12" either way.
 */
function RecordIssue({ number, url }: NonNullable<TaskDetail['issue']>) {
  const words = `#${number}`;
  return (
    <div className="record-relation" data-record-fact="issue">
      <Label>{recordIssue()}</Label>
      <span className="record-keys">
        {url === undefined ? (
          words
        ) : (
          <button type="button" className="fact-link" onClick={() => openPage(url)}>
            {words}
          </button>
        )}
      </span>
    </div>
  );
}

/** The parts of a task, with a bar that tells how they stand together. */
function RecordParts({ detail: { parts: read, children } }: Pick<PartProps, 'detail'>) {
  // Subscribing to the board draws the parts again when it changes, without a new read of the
  // record.
  const board = useShellStore((state) => state.board);
  // While there is no board the list is empty, and each part falls back to what the record holds.
  const rows = board?.tasks ?? [];
  // A part of the board can have gone on since the record was read.
  const parts = read.map((part) => withPartsStatus(rows.find(({ id }) => id === part.id) ?? part, rows));
  // The split comes after the board's rows are laid over the parts, so a part that closed since
  // the read moves into the closed fold.
  const open = parts.filter((part) => !isClosedTask(part));
  const closed = parts.filter(isClosedTask);
  // The counts in words and the bar's done segment come from `children`, while the open segments
  // and the rows come from `parts`. With 3 closed and two open parts the segments grow by 3, 1 and
  // 1, so each closed part weighs as much as an open one.
  const { total } = children;
  return (
    <div className="record-parts" data-record-fact="children">
      <Disclosure
        label={
          <span className="record-parts-line">
            {recordParts()}
            <span className="record-parts-count">
              {recordPartsClosed({ closed: formatNumber(children.closed), total: formatNumber(total) })}
            </span>
            <span className="record-parts-bar" aria-hidden="true">
              <span data-part="done" style={{ flexGrow: children.closed }} />
              {open.map((part) => (
                <span key={part.id} data-part={taskStatusOf(part).mark} style={{ flexGrow: 1 }} />
              ))}
            </span>
          </span>
        }
      >
        {open.map((part) => (
          <PartRow key={part.id} part={part} />
        ))}
        {closed.length > 0 && (
          <Disclosure label={recordPartsClosedFold()} count={closed.length}>
            {closed.map((part) => (
              <PartRow key={part.id} part={part} />
            ))}
          </Disclosure>
        )}
      </Disclosure>
    </div>
  );
}

function PartRow({ part }: { readonly part: TaskPart }) {
  // One reading feeds both the mark and the word, so the two agree.
  const reading = taskStatusOf(part);
  return (
    <button
      type="button"
      className="record-part-row"
      onClick={() => shellStore.getState().openRecord(part.id)}
    >
      <TaskStatusMark reading={reading} />
      <span className="record-part-title" dir="auto">
        {part.title}
      </span>
      <span className="record-part-key">{part.key}</span>
      <span>{reading.word}</span>
    </button>
  );
}

/** What the task is to reach, with the captain's own words folded under it. */
export function RecordGoal({ detail: { goal, asks, noPlan }, now }: PartProps) {
  // A null goal and an empty one are both left out. The count beside the asks appears from the
  // second ask on: for a single one the spread gets `false`, which adds no prop. `noPlan` is
  // compared with undefined, so an empty reason would still draw its line.
  return (
    <>
      {goal !== null && goal !== '' && (
        <p className="record-goal" dir="auto" data-record-goal>
          <LinkedWords text={goal} />
        </p>
      )}
      {asks.length > 0 && (
        <Disclosure label={recordAsks()} {...(asks.length > 1 && { count: asks.length })}>
          {asks.map(({ id, text, at }) => (
            <div key={`${id} ${at}`} className="record-said">
              <AskedWords text={text} />
              <Age at={at} now={now} focusable />
            </div>
          ))}
        </Disclosure>
      )}
      {noPlan !== undefined && (
        <p className="record-quiet" dir="auto">
          <LinkedWords text={recordNoPlan({ why: noPlan })} />
        </p>
      )}
    </>
  );
}

/** How finished work was delivered, each fact with how it is known. */
export function RecordDelivered({ detail: { closing } }: Pick<PartProps, 'detail'>) {
  // A task without `closing` is treated like one with no facts, and neither draws the section.
  const facts = closing?.facts ?? [];
  if (facts.length === 0) return null;
  return (
    <section className="record-part">
      <Label>{recordDelivered()}</Label>
      {facts.map(({ text, basis }) => (
        <div key={text} className="record-delivered">
          <span dir="auto">
            <LinkedWords text={text} />
          </span>
          {basis && <span data-basis={basis}>{basis}</span>}
        </div>
      ))}
    </section>
  );
}
