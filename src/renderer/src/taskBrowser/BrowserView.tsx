/*
 * Draws a task's card on its Browser tab. The task's detail and the shell store supply the title
 * and the browser's fact, and that fact picks the body: an open page, a stopped one, or a line
 * saying there is none. For an open page, one component works out the driver and holds the size
 * and pointing state, since the row above and the screen below both depend on them. The crew
 * column stands beside the body as soon as the task is known from either source.
 */
import { useEffect, useId, useState } from 'react';
import { canOpenAgain, type TaskBrowserFact } from '../../../shared/browser/taskBrowser.ts';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import {
  cardViewTask,
  recordLoading,
  recordUnreadable,
  taskBrowserNone,
  taskBrowserNotOpened,
  taskBrowserOpenAgain,
  taskBrowserView,
} from '../../../shared/i18n/messages.ts';
import { browserLine, driverOf } from '../../../shared/taskWords/browserFact.ts';
import { CardCorner } from '../cards/frame/CardCorner.tsx';
import type { HeldEntryViewProps } from '../cards/heldEntryViewProps.ts';
import { Badge, Button } from '../design/index.ts';
import { RecordStatus } from '../records/RecordCard.tsx';
import { TaskCardTabs } from '../records/TaskCardTabs.tsx';
import { useTaskDetail } from '../records/useTaskDetail.ts';
import { changesOff } from '../state/home/place.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { useNow } from '../taskFacts/useNow.ts';
import { BrowserChrome } from './BrowserChrome.tsx';
import { CaptainBar } from './CaptainBar.tsx';
import { CrewColumn } from './CrewColumn.tsx';
import { PageScreen } from './PageScreen.tsx';
import { useAsked } from './useAsked.ts';
import { useFrames } from './useFrames.ts';
import '../cards/frame/ResponseCard.css';
import './TaskBrowser.css';

type BrowserViewProps = Pick<HeldEntryViewProps<'browser'>, 'entry' | 'isShown' | 'onReady'>;
type OpenFact = Extract<TaskBrowserFact, { state: 'open' }>;

/** A task's card on its Browser tab: the page that its crewmate drives, live, with the crewmate beside it. */
export function BrowserView({ entry, isShown, onReady }: BrowserViewProps) {
  const { browserTaskId: taskId, from } = entry;
  const heading = useId();
  // Has three states that the code below tells apart: undefined while it loads, null when it
  // couldn't be read, and otherwise the record.
  const { detail } = useTaskDetail(taskId, isShown);
  const row = useShellStore(({ board }) => board?.tasks.find(({ id }) => id === taskId));
  const told = useShellStore(({ taskBrowsers }) => taskBrowsers[taskId]);
  // Set only while the card is still among the store's cards, so the menu loses its way back once
  // the card has gone. The crew column gets the id from the entry itself, without this check.
  const cardId = useShellStore(({ cards }) => cards.find(({ id }) => id === from?.cardId)?.id);
  // The board's row stands in while the detail loads and also when it can't be read, so the title
  // may show in both cases.
  const task = detail ?? row;
  const now = useNow();
  // Judged by the board's row alone: without a row it is false, whatever the detail says. Starting
  // counts as being in turn.
  const isInTurn = row?.activity === 'running' || row?.activity === 'starting';
  // The store's fact wins over the one in the detail, which only fills in until the store has one
  // for this task.
  const fact = told ?? detail?.browser;
  // A record that can't be read counts as ready too, so the caller isn't left waiting for it. The
  // effect runs again whenever the detail or the callback changes, so `onReady` must bear being
  // called more than once.
  useEffect(() => {
    if (detail !== undefined) onReady();
  }, [detail, onReady]);
  // With no fact, the line saying there is no browser waits until the detail has been answered.
  // Until then the room stays without it, as a browser may still turn up.
  return (
    <section
      className="response-card task-browser"
      aria-labelledby={heading}
      data-response-card="task"
      data-browser-state={stateOf(fact, isInTurn)}
    >
      <header className="card-head">
        <Badge tone="info">{cardViewTask()}</Badge>
        <h2 id={heading} className="card-title" dir="auto" data-card-title>
          {task?.title ?? (detail === null ? recordUnreadable() : recordLoading())}
        </h2>
        <span className="card-meta" dir="auto">
          {detail && <RecordStatus detail={detail} isStarting={false} now={now} />}
        </span>
        <CardCorner leave={CARD_LEAVE.task} onLeave={() => shellStore.getState().closeTaskRecord(taskId)} />
      </header>
      <TaskCardTabs taskId={taskId} shown="browser" />
      {/* biome-ignore lint/a11y/useSemanticElements: a region inside of the card's own section. */}
      <div role="region" className="task-browser-room" aria-label={taskBrowserView()}>
        {fact?.state === 'open' && (
          <OpenBrowser taskId={taskId} cardId={cardId} fact={fact} isInTurn={isInTurn} isShown={isShown} />
        )}
        {fact?.state === 'stopped' && <StoppedBrowser taskId={taskId} fact={fact} />}
        {!fact && detail !== undefined && <p className="task-browser-empty">{taskBrowserNone()}</p>}
        {task && <CrewColumn task={task} cardId={from?.cardId} isShown={isShown} />}
      </div>
    </section>
  );
}

interface OpenBrowserProps {
  readonly taskId: string;
  readonly cardId: string | undefined;
  readonly fact: OpenFact;
  readonly isInTurn: boolean;
  readonly isShown: boolean;
}

/**
 * Mounted only while the fact is open, so a browser that stops and is opened again starts with the
 * page fitted and pointing off.
 */
function OpenBrowser({ taskId, cardId, fact, isInTurn, isShown }: OpenBrowserProps) {
  const [isActual, setActual] = useState(false);
  const [isPointing, setPointing] = useState(false);
  const { frame, isWatching } = useFrames(taskId, isShown);
  const driver = driverOf(fact, isInTurn);
  const isMine = driver === 'captain';
  // Pointing needs a frame to point at and somebody other than the captain at the wheel.
  const canPoint = frame !== undefined && !isMine;
  // Pointing is passed on only together with `canPoint`, which hides it without clearing it: if
  // the captain takes over while pointing, both children get false at once. The key on the
  // captain's bar joins session and generation, so a change of either mounts a new bar and drops
  // what the old one held.
  return (
    <div className="task-browser-main">
      <BrowserChrome
        {...{ taskId, cardId, fact, driver, isActual, canPoint }}
        isPointing={isPointing && canPoint}
        onActual={() => setActual(!isActual)}
        onPoint={() => setPointing(!isPointing)}
      />
      <PageScreen
        {...{ taskId, fact, frame, isWatching, isActual, isMine }}
        isPointing={isPointing && canPoint}
        onPointed={() => setPointing(false)}
      />
      <CaptainBar key={`${fact.session} ${fact.generation}`} taskId={taskId} fact={fact} />
    </div>
  );
}

function StoppedBrowser({
  taskId,
  fact,
}: {
  readonly taskId: string;
  readonly fact: Extract<TaskBrowserFact, { state: 'stopped' }>;
}) {
  const isOff = useShellStore(({ thisMac }) => changesOff(thisMac));
  const { ask, pending, failure } = useAsked(taskBrowserNotOpened);
  // False because no crewmate drives a stopped browser.
  const { site, words } = browserLine(fact, false);
  // The button is there only if the fact allows opening again. It is pending during this view's
  // own request and also while the fact says that the browser is starting, which covers a start
  // asked for elsewhere.
  return (
    <div className="task-browser-main task-browser-stopped">
      <p role="status" dir="auto">
        <span className="task-browser-site">{site}</span> {words}
      </p>
      {canOpenAgain(fact) && (
        <Button
          variant="primary"
          pending={pending || fact.starting === true}
          disabled={isOff}
          data-browser-reopen
          onClick={() => void ask(() => ambrovex.browser.reopen(taskId))}
        >
          {taskBrowserOpenAgain()}
        </Button>
      )}
      {failure && (
        <p className="card-error" role="alert">
          {failure}
        </p>
      )}
    </div>
  );
}

/**
 * The value of the card's state attribute. It uses the same driver rule as the open view, so the
 * two agree.
 */
function stateOf(fact: TaskBrowserFact | undefined, isInTurn: boolean): string | undefined {
  // Without a fact this is undefined, and React then leaves the attribute out. A stopped browser
  // gives "stopped".
  if (fact?.state !== 'open') return fact?.state;
  const driver = driverOf(fact, isInTurn);
  // Only the crewmate's turn is renamed, to "watching"; another driver, such as "captain", keeps
  // its own name.
  return driver === 'crewmate' ? 'watching' : driver;
}
