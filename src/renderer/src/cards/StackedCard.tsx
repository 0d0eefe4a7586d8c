/*
 * Draws a card of the stack with its body, buttons, reply field and corner, and ties these to the
 * shell store. The body is split first, so that a settle card's facts stand in a second frame
 * beside the buttons. Both frames report when they can be read, and until then only the buttons
 * that decline work. Presses reach the main body through a ref, to collect its answers or step
 * through its questions. An ended card is closed from its corner, any other is put aside.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { splitSettleFacts } from '../../../shared/cardMarkup/settleFacts.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { endedLineWords } from '../../../shared/cards/ended.ts';
import { CARD_LEAVE, NOTE_DONE_LABEL } from '../../../shared/cards/leave.ts';
import { revisionNotice } from '../../../shared/cards/revisionNotice.ts';
import { cardPresentation } from '../../../shared/cards/stack.ts';
import { titleOf } from '../../../shared/cards/words.ts';
import { FIRST_CREWMATE_NOTE, firstCrewmateNote } from '../../../shared/firstCrewmateNote.ts';
import { cardViewQuickAnswer } from '../../../shared/i18n/messages.ts';
import { wordedLine } from '../../../shared/i18n/said.ts';
import { WELCOME_NOTE, welcomeNote } from '../../../shared/welcome/welcomeNote.ts';
import { Badge, Button } from '../design/index.ts';
import { cardTakesReplies } from '../state/cards/cardTakesReplies.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { HtmlCardBody } from './body/HtmlCardBody.tsx';
import type { ShownBody } from './body/PrototypeBody.tsx';
import { AfterMerge } from './frame/AfterMerge.tsx';
import { AskedLine } from './frame/AskedLine.tsx';
import { AttachmentStrip } from './frame/AttachmentStrip.tsx';
import { CardActionButton } from './frame/CardActionButton.tsx';
import { CardCorner, useKeyCap } from './frame/CardCorner.tsx';
import { QuestionSteps } from './frame/QuestionSteps.tsx';
import { ResponseCard } from './frame/ResponseCard.tsx';
import { SecretForm } from './frame/SecretForm.tsx';
import { useReadFirst } from './frame/useReadFirst.ts';
import { useSeenReport } from './frame/useSeenReport.ts';
import { CardPointing } from './notes/CardPointing.tsx';
import { QUESTION_EVENT, type QuestionEventDetail } from './questionEvent.ts';
import { ReplyField } from './thread/ReplyField.tsx';
import { ThreadCue } from './thread/ThreadCue.tsx';
import { ThreadSwitch } from './thread/ThreadSwitch.tsx';

export interface StackedCardProps {
  readonly card: Card;
  /** Whether the stage shows it now; else it is drawn ahead, or on its way out. */
  readonly isShown: boolean;
  readonly isThreadOpen: boolean;
  /** The card and its thread don't fit beside one another. */
  readonly isNarrow: boolean;
  /**
   * Called by the switch on a narrow card, and by the cue while the thread is closed.
   */
  readonly onThread: () => void;
  /** The card is as it will look. */
  readonly onReady: () => void;
  /**
   * Comes from the main body's frame only; the facts frame isn't given it.
   */
  readonly onEscape: () => void;
  /** Takes the body, for whoever leads the person to a part of it. */
  readonly onBody: (body: ShownBody | null) => void;
}

/** A card of the home's on the stage, with everything that can be done with it. */
export function StackedCard({
  card: saved,
  isShown,
  isThreadOpen,
  isNarrow,
  onThread,
  onReady,
  onEscape,
  onBody,
}: StackedCardProps) {
  // Kept between renders, since the split of the body below is worked out anew whenever the card
  // object changes.
  const card = useMemo(() => inWindowsLanguage(saved), [saved]);
  const { id } = card;
  const scroller = useRef<HTMLDivElement>(null);
  const body = useRef<ShownBody>(null);
  const factsBody = useRef<ShownBody>(null);
  // A ref and not state: it is only read at a press, to tell the store whether the body had been
  // drawn when the card was closed or its note pressed, and needs no render of its own.
  const isBodyDrawn = useRef(false);
  const [isBodyReadable, setBodyReadable] = useState(false);
  const [areFactsReadable, setFactsReadable] = useState(false);
  const error = useShellStore(({ cardActionErrors }) => cardActionErrors[id]);
  const messageCount = useShellStore(({ threads }) => threads[id]?.length ?? 0);
  // Taken without subscribing, as actions are called here and not drawn.
  const { closeCard, minimizeCard, loadThread } = shellStore.getState();
  useSeenReport(card, isShown);
  useEffect(() => void loadThread(id), [id, loadThread]);
  useQuestionSteps(scroller, body);
  const { shown, facts } = useSettleFacts(card);
  // Without facts the body alone decides. With them both frames must be readable, or a person
  // could agree before seeing what the agreement covers.
  const isReadable = isBodyReadable && (areFactsReadable || !facts);
  const onOtherWords = useReadFirst(scroller, isShown ? card.offerId : undefined);
  // Kept stable, because React lets go of a callback ref and hands it the body again whenever the
  // function changes, which would report other words at each render.
  const takeBody = useCallback(
    (drawn: ShownBody | null) => {
      body.current = drawn;
      onOtherWords();
      onBody(drawn);
    },
    [onBody, onOtherWords],
  );
  // Facts report changed words too, but aren't passed on to the parent: only the main body can be
  // led to.
  const takeFacts = useCallback(
    (drawn: ShownBody | null) => {
      factsBody.current = drawn;
      onOtherWords();
    },
    [onOtherWords],
  );

  // Null for a note of another card, so that of all the cards drawn just the one it belongs to
  // reveals it.
  const shownNote = useShellStore(({ shownNote: asked }) => (asked?.cardId === id ? asked : null));
  useEffect(() => {
    if (shownNote) void body.current?.revealNote(shownNote.note);
  }, [shownNote]);

  // Looks the body up at the press, so a revised body that has taken over is the one asked. Facts
  // have no part in the answers.
  const collect: ShownBody['collect'] = async (focus) => body.current?.collect(focus);
  // Nobody has read the words yet that a press would be about.
  const isUnread = () => [body, factsBody].some(({ current }) => current?.isOutdated);
  // A card can bring its own words for its corner, which then serve both as the label and at rest;
  // else the usual ones for a decision are used.
  const leave = card.corner
    ? {
        label: () => wordedLine(card.corner ?? { text: '' }),
        restWords: () => wordedLine(card.corner ?? { text: '' }),
      }
    : CARD_LEAVE.decision;
  return (
    <ResponseCard
      kind={cardPresentation(card)}
      title={titleOf(card)}
      meta={<Meta card={card} />}
      corner={
        <>
          {isNarrow && messageCount > 0 && (
            <ThreadSwitch to="thread" count={messageCount} onShow={onThread} />
          )}
          <CardCorner
            leave={leave}
            onLeave={() => void (card.ended ? closeCard(id, isBodyDrawn.current) : minimizeCard(id))}
            {...(!card.ended && { onLeaveEvery: putEveryCardAside })}
          />
        </>
      }
      scroller={scroller}
      error={error}
      comment={
        cardTakesReplies(card) && (
          <>
            {!isThreadOpen && <ThreadCue card={card} onOpen={onThread} />}
            <ReplyField cardId={id} />
            {isShown && <CardPointing cardId={id} />}
          </>
        )
      }
      facts={
        facts && (
          <HtmlCardBody
            ref={takeFacts}
            card={facts}
            isAdmitted={isShown}
            isFacts
            onReadable={setFactsReadable}
          />
        )
      }
      actions={
        <>
          {card.actions.length > 0 ? (
            card.actions.map((action) => (
              <CardActionButton
                key={action.id}
                cardId={id}
                action={action}
                actions={card.actions}
                collect={collect}
                isUnread={isUnread}
                isOff={!isReadable && !action.declines}
              />
            ))
          ) : (
            <NoteButton card={card} isUnread={isUnread} isBodyDrawn={() => isBodyDrawn.current} />
          )}
          <QuestionSteps cardId={id} onStep={(step) => void takeStep(body.current, step, false)} />
        </>
      }
    >
      {card.taskId !== undefined && <AskedLine taskId={card.taskId} />}
      <HtmlCardBody
        ref={takeBody}
        card={shown}
        isAdmitted={isShown}
        onEscape={onEscape}
        onReadable={setBodyReadable}
        onDrawn={() => {
          // Set before the parent is told, so that whatever it does in answer already finds the
          // body counted as drawn.
          isBodyDrawn.current = true;
          onReady();
        }}
      />
      <AttachmentStrip card={card} />
      <SecretForm card={card} />
      <AfterMerge card={card} />
    </ResponseCard>
  );
}

function Meta({ card }: { readonly card: Card }) {
  return (
    <>
      {card.quick && <Badge outline>{cardViewQuickAnswer()}</Badge>}
      {card.meta && <span>{card.meta}</span>}
      {card.ended && <span className="card-ended">{wordedLine(endedLineWords(card.ended))}</span>}
      {card.changes && <span className="card-revised">{revisionNotice(card.changes)}</span>}
    </>
  );
}

/** The app's first notes are saved in English, and drawn in the language of the window. */
function inWindowsLanguage(card: Card): Card {
  // Recognised by the exact saved body, so a note with any other text is drawn as saved. The
  // translated fields go over the card's, and the rest, such as its id, stays.
  if (card.body === FIRST_CREWMATE_NOTE.body) return { ...card, ...firstCrewmateNote() };
  return card.body === WELCOME_NOTE.body ? { ...card, ...welcomeNote() } : card;
}

/** A note's one press. */
function NoteButton({
  card,
  isUnread,
  isBodyDrawn,
}: {
  readonly card: Card;
  /**
   * Asked at the press and not passed as a value, since the refs behind it change without a
   * render.
   */
  readonly isUnread: () => boolean;
  readonly isBodyDrawn: () => boolean;
}) {
  // Whatever is kept under the card's id counts as pending; only a missing entry leaves the button
  // free.
  const isPending = useShellStore(({ pendingCardActions }) => pendingCardActions[card.id] !== undefined);
  const key = useKeyCap('cards.done');
  const { pressNote, closeCard } = shellStore.getState();
  return (
    <Button
      variant={card.ended ? 'secondary' : 'primary'}
      pending={isPending}
      hint={key}
      data-key-command="cards.done"
      data-card-done
      onClick={() => {
        // While a newer body is being drawn the press does nothing. Otherwise an ended card is
        // closed, and an open one has its note pressed.
        if (!isUnread()) void (card.ended ? closeCard : pressNote)(card.id, isBodyDrawn());
      }}
    >
      {card.noteDone ? wordedLine(card.noteDone) : NOTE_DONE_LABEL()}
    </Button>
  );
}

/** What a settle card must be known by before it is pressed stands beside its buttons, and not in its body. */
function useSettleFacts(card: Card): { readonly shown: Card; readonly facts: Card | undefined } {
  return useMemo(() => {
    const split = splitSettleFacts(card.body);
    // Nothing to set apart: the same card object goes on, and no facts frame is drawn.
    if (!split) return { shown: card, facts: undefined };
    const { body, facts, at } = split;
    const after = at + facts.length;
    // Marks are offsets into the whole body, so they must follow the cut. With facts of length 5
    // at 10, a mark at 4 stays, one at 12 falls inside the facts and is dropped, and one at 20
    // becomes 15.
    const changes = card.changes && {
      ...card.changes,
      marks: card.changes.marks.flatMap((mark) =>
        mark < at ? [mark] : mark < after ? [] : [mark - facts.length],
      ),
    };
    // Taken out of what both cards share: the facts carry no marks, and the shown card gets the
    // moved ones only if it had any.
    const { changes: _, ...rest } = card;
    return { shown: { ...rest, body, ...(changes && { changes }) }, facts: { ...rest, body: facts } };
  }, [card]);
}

/** Hears the steps through the body's questions that the window's commands ask for. */
function useQuestionSteps(
  scroller: { readonly current: HTMLElement | null },
  body: { readonly current: ShownBody | null },
): void {
  useEffect(() => {
    const element = scroller.current;
    const hear = (event: Event) => {
      // Other events of the same name are passed over, as they carry no step. These steps count as
      // made by keyboard, so the body's frame takes the focus; the card's own step buttons pass
      // false and leave it where it is.
      if (event instanceof CustomEvent) void takeStep(body.current, event.detail, true);
    };
    element?.addEventListener(QUESTION_EVENT, hear);
    // Uses the element caught when the effect ran, since the ref may already be empty when the
    // card is taken down.
    return () => element?.removeEventListener(QUESTION_EVENT, hear);
  }, [scroller, body]);
}

/**
 * Both ways of stepping meet here, so they wrap round at the ends alike. Without a drawn body
 * nothing happens.
 */
function takeStep(body: ShownBody | null, { step, unpicked }: QuestionEventDetail, keyboard: boolean) {
  return body?.step({ step, unpicked, wrap: true, restart: false, keyboard });
}

/**
 * Goes through the cards as they stood at the press. Those already aside are skipped, and ended
 * ones stay, as they are closed and not put aside.
 */
function putEveryCardAside(): void {
  const { cards, minimizeCard } = shellStore.getState();
  for (const { id, minimized, ended } of cards) {
    if (!minimized && !ended) void minimizeCard(id);
  }
}
