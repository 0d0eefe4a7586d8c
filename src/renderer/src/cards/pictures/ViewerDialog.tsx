import { type ReactNode, type RefObject, useLayoutEffect } from 'react';
import { viewerClose } from '../../../../shared/i18n/messages.ts';
import { CloseGlyph, IconButton, KeyCap } from '../../design/index.ts';
import { shellStore } from '../../state/shell.ts';
import { useViewerFade } from './useViewerFade.ts';
import './ViewerDialog.css';

export interface ViewerDialogProps {
  readonly label: string;
  readonly dialog: RefObject<HTMLDialogElement | null>;
  /** What stands before the way out. */
  readonly head: ReactNode;
  /** Answers whether Escape ends something else than the viewer. */
  readonly onEscape?: () => boolean;
  readonly children: ReactNode;
}

/** Fills the window with what was opened from a card, until it is closed. */
export function ViewerDialog({ label, dialog, head, onEscape, children }: ViewerDialogProps) {
  const { viewPictures, pickAnnotation } = shellStore.getState();
  const fade = useViewerFade(dialog, () => viewPictures(null));
  // biome-ignore lint/correctness/useExhaustiveDependencies: it opens once.
  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    // The picture takes it from there, once it has been read.
    element?.focus();
    fade.open();
    return () => {
      pickAnnotation(null);
      element?.close();
    };
  }, []);
  return (
    <dialog
      ref={dialog}
      className="viewer-dialog"
      tabIndex={-1}
      aria-modal="true"
      aria-label={label}
      data-picture-viewer
      data-shown={fade.shown}
      onCancel={(event) => {
        event.preventDefault();
        if (!onEscape?.()) fade.close();
      }}
    >
      <header className="viewer-head">
        {head}
        <IconButton
          label={viewerClose()}
          hint={<KeyCap>Esc</KeyCap>}
          aria-keyshortcuts="Escape"
          onClick={fade.close}
        >
          <CloseGlyph />
        </IconButton>
      </header>
      {children}
    </dialog>
  );
}
