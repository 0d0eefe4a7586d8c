/*
 * Puts one task's record together as a card: its status at the head, tabs, the facts, a document
 * in a frame and a footer of operations. `RecordCard` reads the detail, which is undefined while
 * loading and null when it can't be read, and hands it down with one shared `now`. The facts stand
 * on the info tab, whereas the document is drawn for each view with a body of its own. `onReady`
 * is called when the document is drawn, when it stops, or when there is no record to draw.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import { formatList } from '../../../shared/i18n/language.ts';
import {
  cardViewStopped,
  crewTags,
  designRetry,
  factDifficulty,
  factReasoning,
  recordBody,
  recordLoading,
  recordTabActivity,
  recordTabCards,
  recordTabInfo,
  recordUnreadable,
} from '../../../shared/i18n/messages.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { mayCloseAsDone, recordBarOf } from '../../../shared/taskWords/recordBar.ts';
import { recordStartOf } from '../../../shared/taskWords/recordStart.ts';
import type { TaskStatusReading } from '../../../shared/taskWords/taskPresentation.ts';
import { reasoningWord } from '../../../shared/words/crewChoices.ts';
import { levelWord } from '../../../shared/words/levelWords.ts';
import { modelFootnote } from '../../../shared/words/modelReason.ts';
import { BodyNotice } from '../cards/body/HtmlCardBody.tsx';
import { CardCorner } from '../cards/frame/CardCorner.tsx';
import { ResponseCard } from '../cards/frame/ResponseCard.tsx';
import { useReadFirst } from '../cards/frame/useReadFirst.ts';
import type { HeldEntryViewProps } from '../cards/heldEntryViewProps.ts';
import { ignored } from '../common/ignored.ts';
import { Button, TaskStatusMark } from '../design/index.ts';
import { shellStore } from '../state/shell.ts';
import type { RecordView } from '../state/stack/heldEntry.ts';
import { Cell } from '../taskFacts/Cell.tsx';
import { TaskFactRows } from '../taskFacts/TaskFactRows.tsx';
import { LinkedWords, openPage } from '../taskFacts/TaskLinks.tsx';
import { useNow } from '../taskFacts/useNow.ts';
import { RecordBodyFrame } from './RecordBodyFrame.tsx';
import { RecordCost } from './RecordCost.tsx';
import {
  RecordAttention,
  RecordClosed,
  RecordDelivered,
  RecordFiling,
  RecordGoal,
  RecordRelations,
} from './RecordHead.tsx';
import { RecordKnowledge } from './RecordKnowledge.tsx';
import { RecordPaneFooter } from './RecordPaneFooter.tsx';
import { RecordUse } from './RecordUse.tsx';
import { RecordValidation } from './RecordValidation.tsx';
import { recordBodyOf } from './recordBodyOf.ts';
import { TaskCardTabs } from './TaskCardTabs.tsx';
import { useTaskDetail } from './useTaskDetail.ts';
import { useTaskFacts } from './useTaskFacts.ts';
import { useTaskOperations } from './useTaskOperations.ts';
import { useTaskStatus } from './useTaskStatus.ts';
import './RecordCard.css';

/**
 * The messages stay functions and are called while rendering, so no word is fixed when the module
 * loads. The type demands an entry for each view.
 */
const VIEWS: Readonly<Record<RecordView, () => string>> = {
  info: recordTabInfo,
  cards: recordTabCards,
  activity: recordTabActivity,
};

/** One task's record on the card stack: how it stands, what is known of it, and what can be done with it now. */
export function RecordCard({ entry, isShown, onReady, onEscape }: HeldEntryViewProps<'record'>) {
  const { recordTaskId: taskId, recordView: view } = entry;
  const { detail, readAgain } = useTaskDetail(taskId, isShown);
  const { pending, notice, press } = useTaskOperations(detail);
  // One clock for the whole card: ages in the head, the facts and the document are reckoned from
  // the same moment.
  const now = useNow();
  const scroller = useRef<HTMLDivElement>(null);
  // A card that isn't shown passes undefined in place of its task.
  useReadFirst(scroller, isShown ? taskId : undefined);
  // A boolean, so that reading the detail again while the filing is still new doesn't run the
  // effect below again. Hiding the card and showing it does.
  const isNew = isShown && detail?.filingNew === true;
  useEffect(() => {
    if (isNew) ambrovex.tasks.opened(taskId).catch(ignored);
  }, [isNew, taskId]);
  // Null is final and has no document that could report itself drawn, so the card says it is ready
  // here. Undefined still waits.
  useEffect(() => {
    if (detail === null) onReady();
  }, [detail, onReady]);

  // Made before the early return, so a record that is loading or can't be read can be closed too.
  const corner = (
    <CardCorner leave={CARD_LEAVE.task} onLeave={() => shellStore.getState().closeTaskRecord(taskId)} />
  );
  // Has to stay below the hooks above, which React needs in the same order on each render.
  if (!detail) {
    return (
      <ResponseCard
        kind="task"
        title={detail === null ? recordUnreadable() : recordLoading()}
        corner={corner}
      >
        {null}
      </ResponseCard>
    );
  }
  // When the detail gives no bar, the card has no footer at all.
  const bar = recordBarOf(detail);
  // True from the press on, before the detail itself tells of a start. A second try counts as a
  // start as well.
  const isStarting = pending === 'start' || pending === 'try-again';
  return (
    <ResponseCard
      kind="task"
      title={detail.title}
      meta={<RecordStatus detail={detail} isStarting={isStarting} now={now} />}
      corner={corner}
      scroller={scroller}
      actions={
        bar && (
          <RecordPaneFooter
            bar={bar}
            mayClose={mayCloseAsDone(detail)}
            taskId={taskId}
            notice={notice}
            pending={pending}
            readDrop={async () => (await readAgain())?.dropEffects}
            onPress={press}
          />
        )
      }
    >
      <TaskCardTabs taskId={taskId} shown={view} />
      {view === 'info' && <RecordInfo detail={detail} now={now} />}
      <RecordDocument
        detail={detail}
        view={view}
        now={now}
        isShown={isShown}
        onDrawn={onReady}
        onEscape={onEscape}
      />
    </ResponseCard>
  );
}

export interface RecordStatusProps {
  readonly detail: TaskDetail;
  readonly isStarting: boolean;
  readonly now: number;
}

/** The task's key and how it stands, at the head of its card. */
export function RecordStatus({ detail, isStarting, now }: RecordStatusProps) {
  // While a start is pending, the detail is read as if its activity were `starting` already. An
  // undefined result means that no start is under way, and then the pill shows the status word,
  // with its reason beside it if there is one.
  const starting = isStarting ? recordStartOf({ ...detail, activity: 'starting' }) : recordStartOf(detail);
  const reading = useTaskStatus(detail, now, 'record');
  return (
    <>
      <span className="record-key">{detail.key}</span>
      <span className="record-pill" data-tone={recordPillToneOf(reading, detail)} data-record-status>
        <TaskStatusMark reading={reading} />
        {starting ?? reading.word}
      </span>
      {starting === undefined && reading.reason !== '' && <span>{reading.reason}</span>}
    </>
  );
}

/**
 * The tone follows the mark, except for a dropped task, where the closing reason decides:
 * `dropped` with `failed` gives `danger`, `dropped` with any other reason `neutral`. An
 * interrupted task is `danger` whatever its reason.
 */
function recordPillToneOf(
  { mark }: TaskStatusReading,
  { closedReason }: Pick<TaskDetail, 'closedReason'>,
): 'accent' | 'danger' | 'neutral' {
  if (mark === 'waiting') return 'accent';
  return mark === 'interrupted' || (mark === 'dropped' && closedReason === 'failed') ? 'danger' : 'neutral';
}

function RecordInfo({ detail, now }: { readonly detail: TaskDetail; readonly now: number }) {
  const { facts, project } = useTaskFacts(detail);
  // How a closed task ended is said above already.
  const { now: _, ...lasting } = facts;
  const { cost, tags = [], difficulty, reasoning, modelReason } = detail;
  // Decides whether `RecordUse` is mounted at all, so a task that is closed, or is no work,
  // doesn't bring it up.
  const isAtWork = detail.kind === 'work' && detail.status === 'active';
  // Use without a price counts as well: 0 dollars with 2 unpriced shows the cost, 0 with 0 hides
  // it.
  const isSpent = cost !== undefined && (cost.usd > 0 || cost.unpriced > 0);
  // The cells are passed on when at least one of them has something to show. Otherwise `cells`
  // gets a falsy value in place of an empty fragment.
  return (
    <div className="record-info">
      <RecordAttention detail={detail} now={now} />
      <RecordClosed detail={detail} now={now} />
      <RecordFiling detail={detail} />
      <RecordGoal detail={detail} now={now} />
      <RecordRelations detail={detail} />
      <RecordDelivered detail={detail} />
      <TaskFactRows
        facts={isClosedTask(detail) ? lasting : facts}
        now={now}
        plan="list"
        project={project}
        modelNote={modelReason && modelFootnote(modelReason)}
        cells={
          (tags.length > 0 || isSpent || difficulty || reasoning || isAtWork) && (
            <>
              {difficulty && (
                <Cell label={factDifficulty()} fact="difficulty">
                  {levelWord(difficulty)}
                </Cell>
              )}
              {reasoning && (
                <Cell label={factReasoning()} fact="reasoning">
                  {reasoningWord(reasoning)}
                </Cell>
              )}
              {tags.length > 0 && (
                <Cell label={crewTags()} fact="tags">
                  {formatList(tags.map(({ name }) => name))}
                </Cell>
              )}
              {isSpent && <RecordCost cost={cost} />}
              {isAtWork && <RecordUse taskId={detail.id} />}
            </>
          )
        }
        words={(text) => <LinkedWords text={text} />}
        onOpen={openPage}
        onBrowser={() => shellStore.getState().openBrowserView(detail.id)}
      />
      {detail.liveValidation && <RecordValidation validation={detail.liveValidation} />}
      <RecordKnowledge taskId={detail.id} />
    </div>
  );
}

interface RecordDocumentProps {
  readonly detail: TaskDetail;
  readonly view: RecordView;
  readonly now: number;
  readonly isShown: boolean;
  readonly onDrawn: () => void;
  readonly onEscape: () => void;
}

/** The record's own document, or a line in its place once it has stopped. */
function RecordDocument({ detail, view, now, isShown, onDrawn, onEscape }: RecordDocumentProps) {
  // Kept for the document as a whole and not by view, so changing the tab leaves the notice
  // standing until the button is pressed.
  const [isStopped, setStopped] = useState(false);
  // `now` is among the dependencies, so the body is made again whenever the clock moves on. The
  // frame takes that as new state and keeps its document.
  const body = useMemo(() => recordBodyOf(detail, view, now), [detail, view, now]);
  // Also reports the document as drawn. One that stopped before its first drawing would otherwise
  // leave the card without its call to `onReady`.
  const stop = useCallback(() => {
    setStopped(true);
    onDrawn();
  }, [onDrawn]);
  // The frame is unmounted while the notice stands. Trying again mounts a fresh one, whose
  // document is built from the body and look of that moment and not from those it first had.
  if (isStopped) {
    return (
      <BodyNotice words={cardViewStopped()}>
        <Button size="sm" onClick={() => setStopped(false)}>
          {designRetry()}
        </Button>
      </BodyNotice>
    );
  }
  // The frame's title joins the name of the view with that of the task, so it changes with the tab
  // while the frame itself stays mounted.
  return (
    <RecordBodyFrame
      taskId={detail.id}
      body={body}
      title={recordBody({ view: VIEWS[view](), title: detail.title })}
      isShown={isShown}
      onDrawn={onDrawn}
      onStopped={stop}
      onEscape={onEscape}
    />
  );
}
