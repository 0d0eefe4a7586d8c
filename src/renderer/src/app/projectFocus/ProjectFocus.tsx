/*
 * Draws a pill with the name of the focused project, which opens into a row of pills to choose
 * from. The store says whether the row is wanted; a local phase follows that wish through
 * measuring and gliding, so the row stays drawn until its way out has ended. While measuring, the
 * row holds all pills, then keeps those that fit and moves the others into a menu. A choice goes
 * to the store and closes the row, and cards are held back anew when the movement is over.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { formatNumber } from '../../../../shared/i18n/language.ts';
import {
  commandProjectsFocus,
  projectsCloseRow,
  projectsEvery,
  projectsFocusedOn,
  projectsMore,
  taskStatusWaiting,
  taskStatusWorking,
} from '../../../../shared/i18n/messages.ts';
import { runsRightToLeft, stepOfKey, stepTo } from '../../design/focus/rovingFocus.ts';
import {
  ChevronGlyph,
  CloseGlyph,
  focusWithRing,
  IconButton,
  MoreGlyph,
  PointMenu,
  TaskStatusMark,
} from '../../design/index.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { focusedProject, shownProjects } from '../../state/stack/projectHold.ts';
import { glideIn, glideOut } from './glide.ts';
import { type ProjectCounts, projectCounts } from './projectCounts.ts';
import './ProjectFocus.css';

/** The id of the pill for every project. */
const EVERY = 'all';
/**
 * Matches the pills of the open row, but neither the closed pill nor the two icon buttons, so
 * measuring and the arrow keys leave those out.
 */
const PILL = '[data-pf-id]';
const NOTHING: ProjectCounts = { waiting: 0, working: 0 };

/**
 * Opening goes from closed over measuring to open, and closing from open over closing to closed. A
 * resize leads back to measuring.
 */
type Phase = 'closed' | 'measuring' | 'open' | 'closing';

interface Pill {
  readonly id: string;
  readonly name: string;
  readonly counts: ProjectCounts;
}

/** Says which project the window is focused on, and opens into a row of all of them. */
export function ProjectFocus() {
  const board = useShellStore((state) => state.board);
  const focusedId = useShellStore((state) => focusedProject(state)?.id ?? EVERY);
  const isWanted = useShellStore((state) => state.projectRowOpen && state.view === 'home');
  const isHome = useShellStore(({ view }) => view === 'home');
  const [phase, setPhase] = useState<Phase>('closed');
  const place = useRef<HTMLDivElement>(null);
  const { openProjectRow, applyHold } = shellStore.getState();
  // The pill for all projects comes first and takes the totals, which the counts keep under null.
  // A project without tasks has no entry there and gets zeros.
  const pills = useMemo((): readonly Pill[] => {
    const counts = projectCounts(board);
    const projects = shownProjects(board).map(({ id, name }) => ({ id, name }));
    const every = { id: EVERY, name: projectsEvery(), counts: counts.get(null) ?? NOTHING };
    return [every, ...projects.map((project) => ({ ...project, counts: counts.get(project.id) ?? NOTHING }))];
  }, [board]);

  // At rest means that the phase has reached what the store wants. Measuring and closing never
  // count, so the cards do not change under a moving row.
  const isAtRest = phase === (isWanted ? 'open' : 'closed');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another focus or board holds back other cards.
  useEffect(() => {
    if (isAtRest) applyHold();
  }, [isAtRest, focusedId, board, applyHold]);
  // When the row becomes wanted, the first button is still the closed pill, so its half width must
  // be stored before the phase replaces it. A layout effect does both before the browser paints.
  // The updaters leave a phase alone that is already where it should be.
  useLayoutEffect(() => {
    const pill = place.current?.querySelector('button');
    if (isWanted && pill) place.current?.style.setProperty('--pill-half', `${pill.offsetWidth / 2}px`);
    if (isWanted) setPhase((now) => (now === 'open' ? now : 'measuring'));
    else setPhase((now) => (now === 'closed' ? now : 'closing'));
  }, [isWanted]);

  // Nothing is found when the focused project is not among the shown ones, and then the control is
  // not drawn. The limit of three counts the pill for all projects: one project makes two pills,
  // two projects make three.
  const focused = pills.find(({ id }) => id === focusedId);
  // With one project there is nothing to choose.
  if (!isHome || !focused || pills.length < 3) return null;
  return (
    <div ref={place} className="project-focus" data-project-focus={phase}>
      {phase === 'closed' ? (
        <button
          type="button"
          className="project-pill"
          aria-label={projectsFocusedOn({ words: focused.name })}
          aria-expanded={false}
          data-key-command="projects.focus"
          onClick={openProjectRow}
        >
          <span dir="auto">{focused.name}</span>
          <ChevronGlyph size={12} />
        </button>
      ) : (
        <ProjectRow pills={pills} focusedId={focusedId} phase={phase} onPhase={setPhase} />
      )}
    </div>
  );
}

interface ProjectRowProps {
  readonly pills: readonly Pill[];
  readonly focusedId: string;
  readonly phase: Exclude<Phase, 'closed'>;
  readonly onPhase: (phase: Phase) => void;
}

function ProjectRow({ pills, focusedId, phase, onPhase }: ProjectRowProps) {
  const row = useRef<HTMLDivElement>(null);
  // Outlives a new measuring, so that a resize neither plays the glide again nor pulls the focus
  // back to the row.
  const hasOpened = useRef(false);
  const [fitting, setFitting] = useState(pills.length);
  const [stop, setStop] = useState(focusedId);
  const [menuAt, setMenuAt] = useState<{ readonly x: number; readonly y: number } | null>(null);
  // All pills must stand in the document while they are measured; afterwards the count cuts the
  // list, and the rest goes to the menu.
  const shown = phase === 'measuring' ? pills : pills.slice(0, fitting);
  const rest = pills.slice(shown.length);
  // A resize can move the pill with the tab stop into the menu. The first pill then takes the
  // stop, as it is always shown, and the row stays reachable by Tab.
  const stopId = shown.some(({ id }) => id === stop) ? stop : EVERY;
  const { closeProjectRow, focusProject } = shellStore.getState();

  // Each phase does its work here and reports the next one. Measuring sets the count and the open
  // phase before a paint, so the uncut row is not seen.
  useLayoutEffect(() => {
    const element = row.current;
    if (!element) return;
    if (phase === 'measuring') {
      setFitting(countFitting(element));
      onPhase('open');
    } else if (phase === 'open') {
      if (hasOpened.current) return;
      hasOpened.current = true;
      const moves = glideIn(element);
      element.querySelector<HTMLElement>(`${PILL}[tabindex="0"]`)?.focus();
      return () => {
        for (const move of moves) move.cancel();
      };
    } else {
      // Asked before the row goes, because its removal would lose the answer. The closed pill is
      // drawn after the phase changes, so the focus waits for the next frame.
      const hadFocus = element.contains(document.activeElement);
      return glideOut(element, () => {
        onPhase('closed');
        if (hadFocus) requestAnimationFrame(focusClosedPill);
      });
    }
  }, [phase, onPhase]);
  useEffect(() => {
    const measure = () => onPhase('measuring');
    addEventListener('resize', measure);
    return () => removeEventListener('resize', measure);
  }, [onPhase]);

  const pick = (id: string) => {
    // The store knows the focus on all projects as null, not as the id of their pill.
    focusProject(id === EVERY ? null : id);
    closeProjectRow();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Escape stops here, so that handlers further out do not act on it too. The menu is drawn
    // outside this group, so its own Escape does not close the row.
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      closeProjectRow();
      return;
    }
    const { currentTarget, target } = event;
    const step = stepOfKey(event, runsRightToLeft(currentTarget));
    const stops = [...currentTarget.querySelectorAll<HTMLElement>(PILL)];
    // On the two icon buttons the place is -1, and the arrow keys are left to the browser.
    const place = target instanceof HTMLElement ? stops.indexOf(target) : -1;
    if (!step || place < 0) return;
    event.preventDefault();
    // Moves the tab stop and the focus together, without choosing; a project is picked by pressing
    // its pill.
    const next = stops[stepTo(step, place, stops.length)];
    setStop(next?.dataset.pfId ?? EVERY);
    if (next) focusWithRing(next);
  };

  return (
    <div ref={row} className="project-row" inert={phase !== 'open'}>
      <div
        className="project-row-pills"
        role="radiogroup"
        aria-label={commandProjectsFocus()}
        onKeyDown={onKeyDown}
      >
        {shown.map(({ id, name, counts }) => (
          // biome-ignore lint/a11y/useSemanticElements: the arrow keys lead from one to the next without choosing.
          <button
            key={id}
            type="button"
            role="radio"
            className="project-pill"
            aria-checked={id === focusedId}
            tabIndex={id === stopId ? 0 : -1}
            data-pf-id={id}
            data-pf-quiet={counts.waiting + counts.working === 0 || undefined}
            onClick={() => pick(id)}
          >
            <span dir="auto">{name}</span>
            <Counts {...counts} />
          </button>
        ))}
        {(rest.length > 0 || phase === 'measuring') && (
          <IconButton
            size="sm"
            label={projectsMore()}
            aria-haspopup="menu"
            aria-expanded={menuAt !== null}
            data-pf-more
            onClick={({ currentTarget }) => {
              // The menu opens 6 pixels under the button, from its left edge.
              const { left, bottom } = currentTarget.getBoundingClientRect();
              setMenuAt({ x: left, y: bottom + 6 });
            }}
          >
            <MoreGlyph size={14} />
          </IconButton>
        )}
        <IconButton size="sm" label={projectsCloseRow()} data-pf-close onClick={closeProjectRow}>
          <CloseGlyph size={14} />
        </IconButton>
      </div>
      <PointMenu
        label={projectsMore()}
        at={phase === 'open' ? menuAt : null}
        onClose={() => setMenuAt(null)}
        items={rest.map(({ id, name }) => ({
          label: name,
          checked: id === focusedId,
          onPick: () => pick(id),
        }))}
      />
    </div>
  );
}

/** What waits and what is worked on; nothing where there is none. */
function Counts({ waiting, working }: ProjectCounts) {
  return (
    <>
      {waiting > 0 && (
        <span className="project-count" data-pf-count="waiting">
          <TaskStatusMark reading={{ mark: 'waiting', word: taskStatusWaiting(), reason: '' }} />
          {formatNumber(waiting)}
        </span>
      )}
      {working > 0 && (
        <span className="project-count" data-pf-count="working">
          <TaskStatusMark reading={{ mark: 'working', word: taskStatusWorking(), reason: '' }} />
          {formatNumber(working)}
        </span>
      )}
    </>
  );
}

/** How many of the pills have room beside the controls of the top bar. */
function countFitting(row: HTMLElement): number {
  // Each width includes a gap. Say 300 pixels are left after the close button, the pills take 100,
  // 90, 80 and 70, and the menu button 30. All four need 340, too much; three with the menu button
  // need exactly 300, so the answer is 3.
  const pills = [...row.querySelectorAll<HTMLElement>(PILL)].map(widthOf);
  const [more = 0, close = 0] = ['[data-pf-more]', '[data-pf-close]'].map((selector) =>
    widthOf(row.querySelector<HTMLElement>(selector)),
  );
  const room = roomFor(row) - close;
  const fits = (count: number, others: number) =>
    pills.slice(0, count).reduce((sum, width) => sum + width, others) <= room;
  // The menu button takes no room when all pills fit, so this is tried before it is counted in.
  if (fits(pills.length, 0)) return pills.length;
  // If not even one pill fits, the index is -1 and the count 0, which is raised to 1: the pill for
  // all projects stays.
  const count = pills.findLastIndex((_, place) => fits(place + 1, more)) + 1;
  return Math.max(1, count);
}

/** From where the row begins to the bar's controls that stand after it. */
function roomFor(row: HTMLElement): number {
  const { left, right } = row.getBoundingClientRect();
  // The row's parent is the control itself, so the neighbour is what follows it in the bar.
  // Without one, the row's own width has to do.
  const after = row.parentElement?.nextElementSibling?.getBoundingClientRect();
  if (!after) return row.clientWidth;
  const room = runsRightToLeft(row) ? right - after.right : after.left - left;
  // The rectangles are measured with the zoom and offsetWidth without it, hence the division. From
  // 200 to 620 at zoom 2 there are 210 pixels, less two gaps of 6, so 198.
  return room / row.currentCSSZoom - 2 * GAP_PX;
}

/**
 * Counted once with each pill and button, and twice at the end of the room.
 */
const GAP_PX = 6;

function widthOf(element: HTMLElement | null): number {
  return element ? element.offsetWidth + GAP_PX : 0;
}

/**
 * Looks in the whole document, since the row that had the focus is gone by then. If the closed
 * pill is not there, the focus stays where it is.
 */
function focusClosedPill(): void {
  const pill = document.querySelector<HTMLElement>('[data-project-focus="closed"] button');
  if (pill) focusWithRing(pill);
}
