import { type Ref, useEffect, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { ownAddress } from '../../../../main/webview/page/addresses.ts';
import { isSafeCardHref } from '../../../../shared/cardMarkup/links.ts';
import { CARD_DATA_HOST, servedNameIn } from '../../../../shared/cardMarkup/servedFiles.ts';
import { viewablePictures } from '../../../../shared/cardMarkup/viewablePictures.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import { titleOf } from '../../../../shared/cards/words.ts';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import { currentLanguage } from '../../../../shared/i18n/language.ts';
import {
  cardViewBodyOf,
  viewerFullScreen,
  viewerFullScreenOf,
  viewerLeaveFullScreen,
} from '../../../../shared/i18n/messages.ts';
import { ignored } from '../../common/ignored.ts';
import { noteDroppedLink } from '../../frameRealm/droppedLink.ts';
import { type FrameContent, FrameView, type ShownFrame } from '../../frameRealm/FrameView.tsx';
import type { FrameMountSpec } from '../../frameRealm/frameController.ts';
import { frameLook } from '../../frameRealm/frameLook.ts';
import { whenPressedInFrame } from '../../frameRealm/gestures.ts';
import type { FramePicture, QuestionLanding, QuestionStep } from '../../frameRealm/messages.ts';
import type { CardReading } from '../../state/cards/cardAnswers.ts';
import type { CollectAnswers } from '../../state/cards/cardSliceActions.ts';
import { cardTakesReplies } from '../../state/cards/cardTakesReplies.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { useEntryLinks } from '../links/useEntryLinks.ts';
import { useTaskLinks } from '../links/useTaskLinks.ts';
import { targetOf } from '../notes/bodyNotes.ts';
import { usePointing } from '../notes/usePointing.ts';
import { buildPrototypeSrcdoc, type CardBody, cardBodyMount } from './bodyDocument.ts';
import { readingFrom } from './bodyReading.ts';
import { pointerInBody } from './pointerInBody.ts';
import { useFullScreenPart } from './useFullScreenPart.ts';

/** What the card around a body can ask of it. */
export interface ShownBody {
  /** The card has been revised, and its new body is still being drawn behind this one. */
  readonly isOutdated: boolean;
  readonly collect: CollectAnswers;
  readonly step: (step: QuestionStep) => Promise<QuestionLanding | undefined>;
  readonly reveal: (start: number, keyboard: boolean) => Promise<boolean>;
  /** Shows what a note is on; false once that has left the card. */
  readonly revealNote: (note: CardNote) => Promise<boolean>;
}

export interface PrototypeBodyProps {
  readonly card: Card;
  readonly body: CardBody;
  /** Whether it is what the stage shows now. A body that is drawn ahead waits, and nothing it asks for happens. */
  readonly isAdmitted: boolean;
  /** Whether a newer version is being drawn behind it. */
  readonly isOutdated: boolean;
  /** Its scripts don't run. */
  readonly isOff: boolean;
  /** The strip of facts beside a card's buttons: no taller than its words, and without a part in the card's answers. */
  readonly isFacts?: boolean;
  readonly onDrawn?: () => void;
  /** Its scripts can't run, since too many cards run theirs already. */
  readonly onRefused?: () => void;
  readonly onStopped?: () => void;
  readonly onEscape?: () => void;
  readonly ref?: Ref<ShownBody>;
}

/** Nothing is drawn lower than a line of words with its air. */
const BODY_MIN_HEIGHT_PX = 48;

/** A card's markup in a frame that contains it: nothing of it reaches the window's page, the network or the app. */
export function PrototypeBody({
  card,
  body,
  isAdmitted,
  isOutdated,
  isOff,
  isFacts = false,
  onDrawn,
  onRefused,
  onStopped,
  onEscape,
  ref,
}: PrototypeBodyProps) {
  const shown = useRef<ShownFrame>(null);
  const look = useShellStore(({ appearance }) => frameLook(appearance));
  // A look that changes later reaches the document as it stands.
  const [born] = useState(() => ({ ...look, language: currentLanguage() }));
  const content = useMemo<FrameContent>(
    () =>
      body.playable && !isOff
        ? { serve: () => serveCard(cardBodyMount(body, born)) }
        : { markup: buildPrototypeSrcdoc(body, born) },
    [body, born, isOff],
  );

  useImperativeHandle(ref, (): ShownBody => {
    const controller = () => shown.current?.controller;
    return {
      isOutdated,
      async collect(focusUnanswered) {
        const reading = readingFrom(await controller()?.collect());
        if (focusUnanswered && reading && reading.answered < reading.of) {
          // A frame can't take the keyboard by itself.
          shown.current?.element()?.focus({ preventScroll: true });
          await controller()?.collect(true);
        }
        return reading;
      },
      async step(step) {
        if (step.keyboard) shown.current?.element()?.focus({ preventScroll: true });
        return controller()?.question(step);
      },
      async reveal(start, keyboard) {
        if (keyboard) shown.current?.element()?.focus({ preventScroll: true });
        return (await controller()?.reveal(card.offerId ?? '', start, keyboard)) ?? false;
      },
      async revealNote(note) {
        const target = targetOf(body, note);
        if (!target) return false;
        return (await controller()?.reveal(card.offerId ?? '', target.start, false, target.span)) ?? false;
      },
    };
  }, [card.offerId, isOutdated, body]);

  const kept = useShellStore(({ cardAnswers }) => cardAnswers[card.id]);
  const told = useRef<CardReading>(undefined);
  const keepAnswers = (answered: unknown) => {
    const reading = readingFrom(answered);
    // What is drawn ahead only knows what was answered until then.
    if (!reading || !isAdmitted || isFacts) return;
    told.current = reading;
    shellStore.getState().setCardAnswers(card.id, reading);
  };
  // What was answered elsewhere, or in the version before this one, is put into the document.
  useEffect(() => {
    const controller = shown.current?.controller;
    // What is about to go may lack what the newer version asks, and must not answer for it.
    if (!isAdmitted || isFacts || isOutdated || !controller?.isReady || (kept && kept === told.current))
      return;
    controller.fill(answersElsewhere(kept, told.current));
  }, [isAdmitted, isFacts, isOutdated, kept]);

  /** Runs what the body asks for only when the person's own press is behind it. */
  const onGesture = (then: () => void) => {
    if (isAdmitted) whenPressedInFrame(() => shown.current?.element() ?? null, then);
  };
  const taskLinks = useTaskLinks({ frame: shown, isAdmitted });
  const entryLinks = useEntryLinks({ frame: shown, isAdmitted });
  const pointing = usePointing({ cardId: card.id, body, frame: shown, isAdmitted: isAdmitted && !isFacts });
  const fullScreen = useFullScreenPart(shown, isAdmitted);
  const spec: FrameMountSpec = {
    ...taskLinks,
    ...entryLinks,
    ...pointing,
    onExpand: (expanded) => onGesture(() => fullScreen.expand(expanded)),
    expandWords: { more: viewerFullScreen(), less: viewerLeaveFullScreen() },
    onDemo(src) {
      const recording = body.recordings.find((each) => each.src === src);
      if (!recording) return;
      onGesture(() =>
        shellStore.getState().viewPictures({
          index: 0,
          pictures: [],
          title: titleOf(card),
          recording: { ...recording, play: true },
        }),
      );
    },
    onImage(index, pictures) {
      const viewed = viewedIn(body, index, pictures);
      if (viewed) {
        onGesture(() =>
          shellStore.getState().viewPictures({
            ...viewed,
            title: titleOf(card),
            ...(cardTakesReplies(card) && { cardId: card.id }),
          }),
        );
      }
    },
    actions: card.actions.map(({ id }) => id),
    onAction(action, value) {
      if (!isAdmitted || isOutdated) throw new Error('this version of the card is not the one that is shown');
      return shellStore.getState().actOnCard(card.id, action, 'frame', value);
    },
    data: body.data,
    readData: readCardData,
    ...(card.offerId !== undefined && { revision: { offerId: card.offerId, starts: body.starts } }),
    ...(onDrawn && { onDrawn }),
    onKey(press) {
      if (!isAdmitted) return;
      if (press.key === 'Escape') onEscape?.();
      else ambrovex.keyboard.offer(press, shown.current?.element()?.name ?? null).catch(ignored);
    },
    onPointer(pressed) {
      if (isAdmitted) shown.current?.element()?.dispatchEvent(pointerInBody(pressed));
    },
    onLink: (href) => onGesture(() => openLink(href, body)),
    onDraft: (words) => onGesture(() => beginMessage(words)),
    answers: () => shellStore.getState().cardAnswers[card.id]?.answers ?? [],
    onAnswers: keepAnswers,
    ...(onStopped && { onUnresponsive: onStopped }),
  };
  return (
    <FrameView
      ref={shown}
      content={content}
      spec={spec}
      title={
        fullScreen.isFull
          ? viewerFullScreenOf({ title: titleOf(card) })
          : cardViewBodyOf({ title: titleOf(card) })
      }
      theme={look.theme}
      colors={look.colors}
      width={card.width ?? 'wide'}
      isHeld={!isAdmitted}
      isFull={fullScreen.isFull}
      minHeight={isFacts ? 0 : BODY_MIN_HEIGHT_PX}
      onRefused={(error) => {
        console.error(`[cards] the drawings of ${card.id} are off:`, error);
        onRefused?.();
      }}
    />
  );
}

/** The pictures that the viewer can show, at the pressed one. The drawings of a playable body are its own controls. */
function viewedIn({ parts, playable }: CardBody, index: number, pictures: readonly FramePicture[]) {
  const own = pictures.map(({ src, alt, drawing = false, asked, start }) => ({
    src: ownAddress(src) ?? src,
    alt,
    drawing,
    asked,
    part: partNotedAt(parts, start),
  }));
  return viewablePictures(index, own, !playable);
}

function partNotedAt(parts: CardBody['parts'], start: number | undefined) {
  const part = parts.find((each) => each.start === start);
  return part && { start: part.written, key: part.key, kind: part.kind };
}

/** The answers that the body hasn't given itself: it may be ahead of the others by a letter. */
function answersElsewhere(kept: CardReading | undefined, told: CardReading | undefined) {
  const own = new Map(told?.answers.map((answer) => [answer.name, answer]));
  return kept?.answers.filter((answer) => !sameValue(answer, own.get(answer.name))) ?? [];
}

async function serveCard(html: string): Promise<{ address: string; letGo: () => void }> {
  const { mountId, url } = await ambrovex.plugins.mountFrame({ kind: 'card', html });
  return { address: url, letGo: () => void ambrovex.plugins.unmountFrame(mountId).catch(ignored) };
}

/** The text of a data file of the card. */
async function readCardData(src: string): Promise<string> {
  const file = await ambrovex.cards.data(servedNameIn(src, CARD_DATA_HOST) ?? '');
  if (!file) throw new Error(`The data file "${src}" is no longer there.`);
  const bytes = Uint8Array.from(atob(file.data), (character) => character.charCodeAt(0));
  return new TextDecoder().decode(bytes);
}

/** A script could write what the person answers into an address, so its body opens only those that it names whole. */
function openLink(href: string, { playable, html }: CardBody): void {
  const isNamed = !playable || html.replaceAll('&amp;', '&').includes(href);
  if (isNamed && isSafeCardHref(href)) {
    ambrovex.app.openExternal(href).catch(ignored);
    return;
  }
  noteDroppedLink(href, isNamed ? 'a card opens only secure pages' : "the card's body doesn't name it");
}

function beginMessage(words: string): void {
  const { beginDraft, focusMainMessage } = shellStore.getState();
  beginDraft(words);
  focusMainMessage();
}
