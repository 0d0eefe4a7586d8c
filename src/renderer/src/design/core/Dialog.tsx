import { type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import './Dialog.css';

export interface DialogProps {
  readonly title: string;
  /** Escape or a press outside asks for it. */
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/**
 * A question or form that everything else waits for. It is open as long as it is drawn, keeps the focus inside, and
 * gives it back when it goes.
 */
export function Dialog({ title, onClose, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const titleId = useId();
  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    return () => element?.close();
  }, []);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does it from the keyboard.
    <dialog
      ref={dialog}
      className="kit-dialog"
      aria-modal="true"
      aria-labelledby={titleId}
      onCancel={(event) => {
        event.preventDefault();
        onClose();
      }}
      onClick={({ target, clientX, clientY }) => {
        const element = dialog.current;
        if (element && target === element && !isInside(element.getBoundingClientRect(), clientX, clientY)) {
          onClose();
        }
      }}
    >
      <h2 className="kit-dialog-title" id={titleId}>
        {title}
      </h2>
      {children}
    </dialog>
  );
}

function isInside({ left, right, top, bottom }: DOMRect, x: number, y: number): boolean {
  return x >= left && x <= right && y >= top && y <= bottom;
}
