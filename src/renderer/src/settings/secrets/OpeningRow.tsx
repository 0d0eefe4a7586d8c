/*
 * Draws a button with a title and a line, and under it a body that exists only while `isOpen`. The
 * open state belongs to the caller, who changes it in `onToggle`.
 */
import { type ReactNode, useId } from 'react';
import { ChevronGlyph } from '../../design/index.ts';

export interface OpeningRowProps {
  readonly title: string;
  readonly line: ReactNode;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
  /** What finds the row's button from outside. */
  readonly marks?: Readonly<Record<`data-${string}`, string>>;
  readonly children: ReactNode;
}

/** One quiet line that opens in place. */
export function OpeningRow({ title, line, isOpen, onToggle, marks, children }: OpeningRowProps) {
  // `aria-controls` names this id only while the body exists. Closing unmounts the children, so
  // their own state starts anew.
  const body = useId();
  return (
    <>
      <button
        type="button"
        className="secrets-summary"
        aria-expanded={isOpen}
        aria-controls={isOpen ? body : undefined}
        onClick={onToggle}
        {...marks}
      >
        <ChevronGlyph size={12} />
        <span className="secrets-words">
          <strong dir="auto">{title}</strong>
          <small>{line}</small>
        </span>
      </button>
      {isOpen && (
        <div id={body} className="secrets-details">
          {children}
        </div>
      )}
    </>
  );
}
