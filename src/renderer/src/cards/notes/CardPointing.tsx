import { useEffect } from 'react';
import { late, useLate } from '../../common/late.ts';
import { takeEscape } from '../../frameRealm/escapeInFrame.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';

const POPOVER = late(async () => (await import('./NotePopover.tsx')).NotePopover);

/** Takes the comment on what was pointed at in the shown card. Escape ends the comment first, then the pointing. */
export function CardPointing({ cardId }: { readonly cardId: string }) {
  const isOn = useShellStore(({ pointAtCard }) => pointAtCard === cardId);
  // A place on a picture is commented on over the viewer.
  const pick = useShellStore(({ annotationPick: picked, viewedPictures }) =>
    picked?.cardId === cardId && !viewedPictures ? picked : undefined,
  );
  const NotePopover = useLate(POPOVER, isOn || pick !== undefined);
  useEffect(() => {
    if (!isOn) return;
    return takeEscape((pressedOn) => {
      const { annotationPick, togglePointAt } = shellStore.getState();
      if (annotationPick || pressedOn?.closest('dialog')) return false;
      togglePointAt(cardId);
      return true;
    });
  }, [cardId, isOn]);
  if (!pick || !NotePopover) return null;
  return (
    <NotePopover
      pick={pick}
      layer={document.body}
      onQueue={(note) => shellStore.getState().queueNote(cardId, note)}
    />
  );
}
