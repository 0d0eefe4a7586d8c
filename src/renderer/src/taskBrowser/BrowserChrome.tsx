/*
 * Draws the row over an open page, with a failure line and a menu under it. The driver handed in
 * decides what the row offers: back, forward and reload send input only while the captain drives,
 * and otherwise a button to take control stands beside them. Taking and stopping go through one
 * shared asker, so they have one pending flag and one failure text between them. Size and pointing
 * belong to the parent, which is only told of presses, while the other menu picks mostly act on
 * the shell store.
 */
import { useRef, useState } from 'react';
import type { TaskBrowserFact, TaskBrowserInput } from '../../../shared/browser/taskBrowser.ts';
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  notePointAt,
  taskBrowserActualSize,
  taskBrowserAskFailed,
  taskBrowserBack,
  taskBrowserBackToCard,
  taskBrowserCopyAddress,
  taskBrowserFit,
  taskBrowserForward,
  taskBrowserIsTheirs,
  taskBrowserManage,
  taskBrowserMore,
  taskBrowserPageOf,
  taskBrowserRecord,
  taskBrowserReload,
  taskBrowserReport,
  taskBrowserReportStart,
  taskBrowserStop,
  taskBrowserTake,
} from '../../../shared/i18n/messages.ts';
import { type BrowserDriver, browserLine } from '../../../shared/taskWords/browserFact.ts';
import { useKeyCap } from '../cards/frame/CardCorner.tsx';
import {
  Button,
  ChevronGlyph,
  IconButton,
  MaximizeGlyph,
  MoreGlyph,
  PointGlyph,
  PointMenu,
  RestoreGlyph,
  UndoGlyph,
} from '../design/index.ts';
import { changesOff } from '../state/home/place.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { useAsked } from './useAsked.ts';

export interface BrowserChromeProps {
  readonly taskId: string;
  /** The card that the view was opened from, while it is there. */
  readonly cardId: string | undefined;
  /**
   * Only the open state fits here, so the caller must tell a stopped browser apart before drawing
   * the row.
   */
  readonly fact: Extract<TaskBrowserFact, { state: 'open' }>;
  readonly driver: BrowserDriver;
  /**
   * The size in force now. The button names the other one: while this is true it offers to fit the
   * page.
   */
  readonly isActual: boolean;
  /**
   * While false, the point button stays in its place but is marked disabled, and its press does
   * nothing.
   */
  readonly canPoint: boolean;
  readonly isPointing: boolean;
  readonly onActual: () => void;
  /**
   * Called only while `canPoint` holds, whereas `onActual` is called at each press.
   */
  readonly onPoint: () => void;
}

/** The row over a task's page: its ways, where it is, who drives, and what the captain can do with it. */
export function BrowserChrome({
  taskId,
  cardId,
  fact,
  driver,
  isActual,
  canPoint,
  isPointing,
  onActual,
  onPoint,
}: BrowserChromeProps) {
  const more = useRef<HTMLButtonElement>(null);
  // The menu's corner in viewport pixels, or null once it has been closed.
  const [menuAt, setMenuAt] = useState<{ readonly x: number; readonly y: number } | null>(null);
  const isOff = useShellStore(({ thisMac }) => changesOff(thisMac));
  // Serves both take and stop, so a stop under way also shows the take button as pending, and a
  // failure of either appears in the same line under the row.
  const { ask, pending, failure } = useAsked(taskBrowserAskFailed);
  const controlKey = useKeyCap('browser.control');
  const pointKey = useKeyCap('cards.point-at');
  // Used twice: as the status text, and inside the labels of the ways that the captain can't use
  // now.
  const { words } = browserLine(fact, driver === 'crewmate');
  const isMine = driver === 'captain';
  // Names the very browser that this render shows. Input and take both carry it, so a request made
  // from an older drawing still says which session and generation it meant.
  const handle = { session: fact.session, generation: fact.generation };
  // Builds a click handler, so calling it while drawing sends nothing. The check inside is needed
  // because the buttons are only marked with aria-disabled, which doesn't stop clicks.
  const go = (kind: 'back' | 'forward' | 'reload') => () => {
    if (isMine) void ambrovex.browser.input(taskId, handle, [{ kind } satisfies TaskBrowserInput]);
  };
  // A blocked way keeps its place and can still be focused, which the disabled attribute would
  // prevent. Its label then tells who is driving besides naming the control.
  const way = (label: string) => ({
    label: isMine ? label : taskBrowserIsTheirs({ control: label, driver: words }),
    'aria-disabled': !isMine,
  });
  // The page count appears only where the fact lists pages, and a missing page number counts as
  // the first: three pages without a number read as page 1 of 3. The take button is primary while
  // the driver is "waiting" and pending while it is "taking", even if the request didn't start
  // here.
  return (
    <>
      <div className="task-browser-chrome">
        <IconButton {...way(taskBrowserBack())} data-browser-way="back" onClick={go('back')}>
          <ChevronGlyph />
        </IconButton>
        <IconButton {...way(taskBrowserForward())} data-browser-way="forward" onClick={go('forward')}>
          <ChevronGlyph />
        </IconButton>
        <IconButton {...way(taskBrowserReload())} data-browser-way="reload" onClick={go('reload')}>
          <UndoGlyph />
        </IconButton>
        <span className="task-browser-address" dir="ltr" title={fact.url} data-browser-address>
          <span className="task-browser-site">{fact.site}</span>
          {pathOf(fact.url)}
        </span>
        {fact.pages && (
          <span className="task-browser-pages" data-browser-pages>
            {taskBrowserPageOf({
              page: formatNumber(fact.page ?? 1),
              pages: formatNumber(fact.pages.length),
            })}
          </span>
        )}
        <span className="task-browser-driver" role="status" data-browser-driver={driver}>
          {words}
        </span>
        {!isMine && (
          <Button
            size="sm"
            variant={driver === 'waiting' ? 'primary' : 'secondary'}
            pending={pending || driver === 'taking'}
            disabled={isOff}
            hint={controlKey}
            data-browser-control="take"
            data-key-command="browser.control"
            onClick={() => void ask(() => ambrovex.browser.take(taskId, handle))}
          >
            {taskBrowserTake()}
          </Button>
        )}
        <IconButton
          label={notePointAt()}
          hint={pointKey}
          aria-pressed={isPointing}
          aria-disabled={!canPoint}
          data-browser-point={canPoint || undefined}
          data-key-command="cards.point-at"
          onClick={() => canPoint && onPoint()}
        >
          <PointGlyph />
        </IconButton>
        <IconButton label={isActual ? taskBrowserFit() : taskBrowserActualSize()} onClick={onActual}>
          {isActual ? <RestoreGlyph /> : <MaximizeGlyph />}
        </IconButton>
        <IconButton
          ref={more}
          label={taskBrowserMore()}
          aria-haspopup="menu"
          onClick={() => {
            // Measured at the press, so the menu follows the button wherever the layout has put
            // it. A button with left 40 and bottom 32 gives x 40 and y 32, and without an element
            // the menu falls back to 0, 0.
            const { left, bottom } = more.current?.getBoundingClientRect() ?? { left: 0, bottom: 0 };
            setMenuAt({ x: left, y: bottom });
          }}
        >
          <MoreGlyph />
        </IconButton>
      </div>
      {failure && (
        <p className="card-error" role="alert" dir="auto">
          {failure}
        </p>
      )}
      <PointMenu
        label={taskBrowserMore()}
        at={menuAt}
        onClose={() => setMenuAt(null)}
        items={[
          ...(cardId === undefined
            ? []
            : [{ label: taskBrowserBackToCard(), onPick: () => shellStore.getState().focusCard(cardId) }]),
          {
            label: taskBrowserRecord(),
            // The store is read when the item is picked, so the row needn't subscribe to it for
            // this.
            onPick: () => shellStore.getState().showTaskTab(taskId, 'info'),
          },
          { label: taskBrowserCopyAddress(), onPick: () => void navigator.clipboard.writeText(fact.url) },
          {
            label: taskBrowserReport(),
            onPick: () => {
              const { beginDraft, focusMainMessage } = shellStore.getState();
              beginDraft(taskBrowserReportStart());
              focusMainMessage();
            },
          },
          {
            label: taskBrowserManage(),
            onPick: () => shellStore.getState().openSettings('integrations'),
          },
          {
            label: taskBrowserStop(),
            disabled: isOff,
            // Takes the task alone, without the session and generation that take sends, so it
            // isn't bound to the browser that was drawn.
            onPick: () => void ask(() => ambrovex.browser.stop(taskId)),
          },
        ]}
      />
    </>
  );
}

/**
 * What follows the site in the shown address. The fragment is left out here, but the row's tooltip
 * has the whole address.
 */
function pathOf(url: string): string {
  // An address that can't be parsed gives null, and the defaults then make the result an empty
  // string instead of throwing.
  const { pathname = '', search = '' } = URL.parse(url) ?? {};
  // A bare "/" adds nothing after the site and is dropped, but "/?q=1" is kept whole, as is
  // "/docs".
  return pathname === '/' && search === '' ? '' : pathname + search;
}
