import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import type { ShownFrame } from '../../frameRealm/FrameView.tsx';
import type { FrameMountSpec } from '../../frameRealm/frameController.ts';
import { whenPressedInFrame } from '../../frameRealm/gestures.ts';
import { placeInWindow } from '../../frameRealm/placeInWindow.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import type { CardBody } from '../body/bodyDocument.ts';
import { noteOn, targetOf } from './bodyNotes.ts';

export interface PointedBody {
  readonly cardId: string;
  readonly body: CardBody;
  readonly frame: RefObject<ShownFrame | null>;
  /** Whether the body is what the stage shows now. */
  readonly isAdmitted: boolean;
}

const NO_NOTES: readonly CardNote[] = [];

/** Keeps the marks of a card's notes in its body, and takes what the captain points at there. */
export function usePointing({
  cardId,
  body,
  frame,
  isAdmitted,
}: PointedBody): Required<Pick<FrameMountSpec, 'onPointed'>> {
  const isOn = useShellStore(({ pointAtCard }) => pointAtCard === cardId);
  const notes = useShellStore(({ replyNotes }) => replyNotes[cardId] ?? NO_NOTES);
  const picked = useShellStore(({ annotationPick: pick }) => (pick?.cardId === cardId ? pick.note : null));
  const before = useRef({ isOn, notes });
  useLayoutEffect(() => {
    const { isOn: wasOn, notes: had } = before.current;
    before.current = { isOn, notes };
    // A place on a picture is drawn in the viewer, on its picture.
    const onBody = (note: CardNote) => (note.place ? undefined : targetOf(body, note));
    const isNew = isAdmitted && isOn && !wasOn;
    // A frame that holds the focus is believed that its person pressed something. A script's has to get it from them.
    if (isNew && !body.playable) frame.current?.element()?.focus({ preventScroll: true });
    frame.current?.controller.annotate(
      isOn && isAdmitted,
      notes.flatMap((note) => onBody(note) ?? []),
      (picked && onBody(picked)) ?? undefined,
      isNew,
      notes.length > had.length,
    );
  }, [frame, body, isAdmitted, isOn, notes, picked]);
  return {
    onPointed({ target, place, words }) {
      const note = noteOn(body, target);
      if (!note || !isAdmitted || !isOn) return;
      whenPressedInFrame(
        () => frame.current?.element() ?? null,
        () => {
          const element = frame.current?.element();
          if (!element) return;
          shellStore.getState().pickAnnotation({
            cardId,
            note: { ...note, id: crypto.randomUUID(), comment: '' },
            box: placeInWindow(element, place),
            isOffer: words,
          });
        },
      );
    },
  };
}
