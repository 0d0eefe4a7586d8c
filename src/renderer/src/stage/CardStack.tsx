/*
 * Stages the card stack: it takes the target entry and the visible stack from the shell store,
 * lets useStageEntries decide which entries are mounted and in what role, and draws each as a
 * StagedEntry. An entry reports back through onReady and onGone, so the shown entry can differ
 * from the target for a while. CardStack owns what concerns the whole stage, such as the maximised
 * card, Escape and the focus going round, while each StagedEntry owns its thread, its dragged
 * width and the handle on its drawn body. Keyboard listeners sit on the window and are split so
 * that one Escape press does one thing.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { RevisionTarget } from '../../../shared/cards/thread.ts';
import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typing.ts';
import type { ShownBody } from '../cards/body/PrototypeBody.tsx';
import { type CardSize, CardSizeContext } from '../cards/frame/CardCorner.tsx';
import { REVISION_EVENT } from '../cards/revisionEvent.ts';
import { late, useLate } from '../common/late.ts';
import { isComposing } from '../design/index.ts';
import { modalOpen } from '../focus/available.ts';
import { FocusEdge } from '../focus/FocusEdge.tsx';
import { focusRegion } from '../focus/windowRegions.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { dismissalSuccessor, isHeldEntry, shownEntry, visibleStack } from '../state/stack/stack.ts';
import { CardEdgeTab } from './CardEdgeTab.tsx';
import { CardPager } from './CardPager.tsx';
import { StageFrame } from './StageFrame.tsx';
import { useCardRoom } from './useCardRoom.ts';
import { type StageEntry, useStageEntries } from './useStageEntries.ts';
import './CardStack.css';

/**
 * These views load on demand. Until one has arrived useLate gives nothing to draw, so each use
 * below checks for it first.
 */
const HELD_ENTRY = late(async () => (await import('./HeldEntryView.tsx')).HeldEntryView);
const STACKED_CARD = late(async () => (await import('../cards/StackedCard.tsx')).StackedCard);
const CREWMATE_DOING = late(async () => (await import('../crewmate/CrewmateDoing.tsx')).CrewmateDoing);
const THREAD = late(async () => (await import('../cards/thread/CardThread.tsx')).CardThread);

/** The card stack on the home screen: the shown card, the edges of those behind it, and the pager under it. */
export function CardStack() {
  const records = useShellStore((state) => state.records);
  const cards = useShellStore((state) => state.cards);
  const heldBackCardIds = useShellStore((state) => state.heldBackCardIds);
  const target = useShellStore(shownEntry);
  const unreadCardIds = useShellStore((state) => state.unreadCardIds);
  // The list is built from the three parts of the state it depends on and is remembered, so that
  // other changes in the store don't hand useStageEntries a new list.
  const stack = useMemo(
    () => visibleStack({ records, cards, heldBackCardIds }),
    [records, cards, heldBackCardIds],
  );
  // The entry that would follow if the target were dismissed is handed over along with the target.
  // Without a target there is no successor either.
  const successor = target && dismissalSuccessor(stack, stack.indexOf(target), unreadCardIds);
  const { entries, onReady, onGone } = useStageEntries({ target, successor, stack });
  // What follows goes by the entry in the shown role and not by the target, as the two can differ
  // while cards change over.
  const shown = entries.find(({ role }) => role === 'shown');

  // This holds the id of a card and not a plain flag, so a different card coming to the front
  // isn't maximised, even in the render before the effect below clears the id.
  const [maximizedId, setMaximized] = useState<string>();
  const shownId = shown?.entry.id;
  // The first check matters when nothing is shown: both ids are then undefined and would otherwise
  // count as equal.
  const isMaximized = maximizedId !== undefined && maximizedId === shownId;
  // A card that comes back later has its usual size.
  useEffect(() => setMaximized((id) => (id === shownId ? id : undefined)), [shownId]);
  useRootMark('cardMaximized', isMaximized);
  // Focus requests wait until the target is the shown entry, so the focus doesn't go to the card
  // that is about to leave.
  useFocusRequests(shownId === target?.id);
  // While a card is maximised this listener is off, and Escape restores the size instead of
  // closing the record.
  useLeavingByEscape(!isMaximized);
  const size: CardSize = {
    maximized: isMaximized,
    // The id is the one shown at this render, so the toggle acts on the card that carries it.
    toggle: () => setMaximized(isMaximized ? undefined : shownId),
  };
  // The focus waits for the next animation frame, so that React can first draw the card in its
  // usual size with the toggle in place. A maximised card also gets this function as its onEscape.
  const restore = useCallback(() => {
    setMaximized(undefined);
    requestAnimationFrame(() => document.querySelector<HTMLElement>('[data-card-size-toggle]')?.focus());
  }, []);
  useEffect(() => {
    if (!isMaximized) return;
    const hear = (event: KeyboardEvent) => {
      // A press that something else has already used is left alone.
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      // Marks the press as used, so that listeners which check defaultPrevented, as
      // useLeavingByEscape does, don't act on it too.
      event.preventDefault();
      restore();
    };
    addEventListener('keydown', hear);
    return () => removeEventListener('keydown', hear);
  }, [isMaximized, restore]);

  return (
    <div className="card-layer" data-card-layer data-card-empty={shown === undefined || undefined}>
      {shown && <FocusEdge onFocus={() => focusEdge('last')} />}
      {entries.map((stageEntry) => (
        <StagedEntry
          key={stageEntry.entry.id}
          {...stageEntry}
          size={size}
          onReady={onReady}
          onGone={onGone}
          onEscape={isMaximized ? restore : focusShown}
        />
      ))}
      {shown && !isMaximized && (
        <>
          <CardPeeks count={stack.length} />
          <CardPager />
        </>
      )}
      {shown && <FocusEdge onFocus={() => focusEdge('first')} />}
    </div>
  );
}

/**
 * The callbacks take an id because one pair of them serves all mounted entries.
 */
interface StagedEntryProps extends StageEntry {
  readonly size: CardSize;
  readonly onReady: (id: string) => void;
  readonly onGone: (id: string) => void;
  readonly onEscape: () => void;
}

/**
 * Draws one entry with its thread beside it or, where the room is narrow, in its place. The
 * entry's id is the key in CardStack, so the state here belongs to that entry and is lost once it
 * leaves the stage.
 */
function StagedEntry({ entry, role, move, size, onReady, onGone, onEscape }: StagedEntryProps) {
  const { id } = entry;
  const isShown = role === 'shown';
  // The flag tells useLate whether the view is needed, so an entry asks for just the one of the
  // two views that fits it.
  const HeldEntryView = useLate(HELD_ENTRY, isHeldEntry(entry));
  const StackedCard = useLate(STACKED_CARD, !isHeldEntry(entry));
  const [isThreadOpen, setThreadOpen] = useState(false);
  const CardThread = useLate(THREAD, isThreadOpen);
  const CrewmateDoing = useLate(CREWMATE_DOING, isThreadOpen);
  // Undefined means that the card has its own width, which a double click on the edge tab brings
  // back.
  const [dragged, setDragged] = useState<number>();
  const body = useRef<ShownBody>(null);
  const surface = useRef<HTMLDivElement>(null);
  // The body lives in a ref, as it is needed only when a target is to be shown and its arrival
  // shouldn't cause a render. The stable callback keeps the same identity between renders.
  const takeBody = useCallback((drawn: ShownBody | null) => {
    body.current = drawn;
  }, []);
  useRevisionSteps(surface, id, body);
  // Binds the id, so the views can report that they are ready without knowing their place on the
  // stage.
  const ready = useCallback(() => onReady(id), [id, onReady]);
  const { card: width, thread, home } = useCardRoom({ width: entry.width, dragged }, isThreadOpen, isShown);
  const isNarrow = home === 'in-place';
  // In this case the card's surface is hidden but stays mounted, so closing the thread brings the
  // same card back with its state.
  const isInPlace = isThreadOpen && isNarrow;

  return (
    <StageFrame id={id} role={role} move={move} onGone={onGone}>
      <div className="card-pair" data-card-pair={(isThreadOpen && !isInPlace) || undefined}>
        <div
          ref={surface}
          className="card-surface"
          style={{ '--card-width': `${width}px` }}
          hidden={isInPlace}
          tabIndex={-1}
          data-card-surface
          data-window-region={isShown ? 'card' : undefined}
        >
          <CardSizeContext value={isShown ? size : null}>
            {isHeldEntry(entry)
              ? HeldEntryView && (
                  <HeldEntryView entry={entry} isShown={isShown} onReady={ready} onEscape={onEscape} />
                )
              : StackedCard && (
                  <StackedCard
                    card={entry}
                    isShown={isShown}
                    isThreadOpen={isThreadOpen}
                    isNarrow={isNarrow}
                    onThread={() => setThreadOpen(true)}
                    onReady={ready}
                    onEscape={onEscape}
                    onBody={takeBody}
                  />
                )}
          </CardSizeContext>
          {isShown && !isThreadOpen && !size.maximized && <CardEdgeTab width={width} onDrag={setDragged} />}
        </div>
        {isThreadOpen && CardThread && !isHeldEntry(entry) && (
          <div className="card-thread-column" style={{ width: thread }}>
            <CardThread
              card={entry}
              isInPlace={isInPlace}
              crewmateDoing={CrewmateDoing && entry.taskId && <CrewmateDoing taskId={entry.taskId} />}
              onClose={() => setThreadOpen(false)}
              onTarget={(target) => showTarget(target, body.current)}
            />
          </div>
        )}
      </div>
    </StageFrame>
  );
}

/** The edges of the cards behind the shown one: two at most, however many there are. */
function CardPeeks({ count }: { readonly count: number }) {
  // The shown card isn't counted: a stack of 1 has no edges, a stack of 2 has one, and a stack of
  // 5 has two.
  return [1, 2]
    .slice(0, Math.max(0, count - 1))
    .map((step) => (
      <div
        key={step}
        className="card-peek"
        style={{ '--peek': step }}
        aria-hidden="true"
        data-card-peek={step}
      />
    ));
}

function showTarget({ region, start }: RevisionTarget, body: ShownBody | null): void {
  // Only the entry in the shown role carries this mark, so the lookups below can't land in a card
  // that is leaving or waiting.
  const card = '[data-window-region="card"]';
  // A start of 0 is a real place in the body, hence the test against undefined. A body target
  // without a start falls through to the last case and scrolls to the title.
  if (region === 'body' && start !== undefined) void body?.reveal(start, false);
  else if (region === 'buttons')
    document.querySelector<HTMLElement>(`${card} [data-card-actions] button`)?.focus();
  else
    document
      .querySelector(`${card} [data-card-title]`)
      ?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
}

/** Leads from one part that the card's last revision changed to the next. */
function useRevisionSteps(
  surface: { readonly current: HTMLElement | null },
  cardId: string,
  body: { readonly current: ShownBody | null },
): void {
  useEffect(() => {
    // The element is held in a constant, so the cleanup takes the listener off the same one even
    // if the ref has changed by then.
    const element = surface.current;
    // The position in the round lives in this closure. It starts over when the effect runs again,
    // as for another card id.
    let last: readonly RevisionTarget[] = [];
    let place = -1;
    const hear = () => {
      // The thread is read at the moment of the event, so the listener needn't be replaced when
      // messages arrive.
      const messages = shellStore.getState().threads[cardId] ?? [];
      // A later revision without targets is passed over in favour of the last one that has some.
      const targets = messages.findLast(({ revision }) => revision?.targets.length)?.revision?.targets ?? [];
      // The lists are compared by identity: the same revision moves on by one and wraps, so three
      // targets give 0, 1, 2 and 0 again, while a new revision starts at 0. Without any targets
      // the fallback is a new array each time, so the remainder by a length of 0 isn't reached.
      place = targets === last ? (place + 1) % targets.length : 0;
      last = targets;
      const target = targets[place];
      if (target) showTarget(target, body.current);
    };
    element?.addEventListener(REVISION_EVENT, hear);
    return () => element?.removeEventListener(REVISION_EVENT, hear);
  }, [surface, cardId, body]);
}

/** Puts the focus on the shown card whenever that is asked for, once the card is there. */
function useFocusRequests(isThere: boolean): void {
  const request = useShellStore((state) => state.focusRequest);
  // The request found at mounting counts as answered, so drawing the stack doesn't take the focus
  // by itself.
  const answered = useRef(request);
  useEffect(() => {
    if (!isThere || answered.current === request) return;
    // The request is noted before the focus is decided. It therefore counts as answered even when
    // the focus stays where it is, and doesn't fire later.
    answered.current = request;
    // A panel's page that has the keyboard keeps it where it is.
    const page = document.activeElement?.closest('[data-region-landing]');
    // The focus stays put only if that page lies inside the card's own region; in any other case
    // the card takes it.
    if (!page?.closest('[data-window-region="card"]')) focusRegion('card');
  }, [request, isThere]);
}

/** Tab goes round the card and its pager. */
function focusEdge(end: 'first' | 'last'): void {
  // Stops come in document order, the card's before the pager's. Those without a box or inside a
  // hidden part are dropped, as focusing them would do nothing and the round would break there.
  const stops = [
    ...document.querySelectorAll<HTMLElement>(
      '[data-stage-entry="shown"] :is(button, textarea, iframe, [tabindex="0"]), [data-card-pager] button',
    ),
  ].filter((element) => element.getClientRects().length > 0 && !element.closest('[hidden]'));
  // The edge before the card leads to the last stop and the one after the pager to the first. With
  // no stops nothing happens.
  (end === 'first' ? stops[0] : stops.at(-1))?.focus();
}

function useRootMark(name: string, isOn: boolean): void {
  useEffect(() => {
    // A name such as cardMaximized becomes the attribute data-card-maximized on the root element,
    // where styles anywhere in the page can see it. The cleanup removes it on switching off and on
    // unmounting, so a name should have one user at a time.
    const { dataset } = document.documentElement;
    if (!isOn) return;
    dataset[name] = '';
    return () => {
      delete dataset[name];
    };
  }, [name, isOn]);
}

/** Whoever leaves a body's own document is at its card. */
function focusShown(): void {
  focusRegion('card');
}

/** Escape closes what the window itself put on the stack, unless something over it or a field takes the press. */
function useLeavingByEscape(isListening: boolean): void {
  useEffect(() => {
    if (!isListening) return;
    // The state is read at the press and not at render, so the listener stays in place while view
    // or dialogs change.
    const hear = (event: KeyboardEvent) => {
      const { view, commandSearchOpen, recordingKeys, closeRecord } = shellStore.getState();
      // Composing text also uses Escape, as do the open command search and the recording of keys.
      // Closing the record then would do two things with one press.
      const isTaken = event.defaultPrevented || isComposing(event) || commandSearchOpen || recordingKeys;
      const isTyped = event.target instanceof Element && event.target.matches(TYPING_CONTROL_SELECTOR);
      // Only a free Escape on the home view with no modal open gets through to closeRecord.
      if (event.key !== 'Escape' || isTaken || isTyped || view !== 'home' || modalOpen()) return;
      closeRecord();
    };
    addEventListener('keydown', hear);
    return () => removeEventListener('keydown', hear);
  }, [isListening]);
}
