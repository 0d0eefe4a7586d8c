/*
 * Draws files as chips beside a message. Held texts and files still being prepared go through the
 * same chip, which shows a name and a button to take the file off. Nothing is kept here: a click
 * hands the id to the caller, and the chip goes when the caller's list no longer has it.
 */
import type { ReactNode } from 'react';
import {
  attachmentCancelPreparing,
  attachmentLines,
  attachmentPreparing,
  attachmentRemoveLines,
  designRemoveNamed,
} from '../../../shared/i18n/messages.ts';
import { CloseGlyph, IconButton } from '../design/index.ts';
import type { HeldText } from './fileDestination.ts';
import type { FileIntake } from './useFileIntake.ts';
import './FileChips.css';

/** The texts that go with the next message as files. */
export function TextChips({
  texts,
  onRemove,
}: {
  readonly texts: readonly HeldText[];
  readonly onRemove: (id: string) => void;
}) {
  return texts.map(({ id, name, text }) => {
    // Counts line breaks plus one, so "a\nb" is 2 and an empty text is 1. A text without a name is
    // called by this count, both on the chip and on its button.
    const lines = attachmentLines({ count: text.split('\n').length });
    return (
      <FileChip
        key={id}
        name={name || lines}
        removal={name ? designRemoveNamed({ name }) : attachmentRemoveLines({ lines })}
        onRemove={() => onRemove(id)}
      />
    );
  });
}

/** The files that are still being prepared for a message. */
export function PendingChips({ intake }: { readonly intake: Pick<FileIntake, 'pending' | 'onCancel'> }) {
  return intake.pending.map(({ id, name }) => (
    <FileChip
      key={id}
      name={name}
      removal={attachmentCancelPreparing({ name })}
      onRemove={() => intake.onCancel(id)}
    >
      <span className="file-chip-state">{attachmentPreparing()}</span>
    </FileChip>
  ));
}

/** Tells assistive technology of the files that have been added. */
export function FileStatus({ intake }: { readonly intake: Pick<FileIntake, 'status'> }) {
  // Stays in the page also while there is nothing to say, because a live region is announced when
  // its content changes.
  return (
    <span className="kit-unseen" role="status" aria-live="polite">
      {intake.status}
    </span>
  );
}

interface FileChipProps {
  readonly name: string;
  /** The name of the button that takes the file off. */
  readonly removal: string;
  readonly onRemove: () => void;
  readonly children?: ReactNode;
}

/**
 * `children` stand between the name and the button. `dir="auto"` lets a name run in the direction
 * of its own letters, whatever the window's language.
 */
function FileChip({ name, removal, onRemove, children }: FileChipProps) {
  return (
    <span className="file-chip">
      <FileGlyph />
      <span className="file-chip-name" dir="auto" title={name}>
        {name}
      </span>
      {children}
      <IconButton size="sm" label={removal} onClick={onRemove}>
        <CloseGlyph size={12} />
      </IconButton>
    </span>
  );
}

/**
 * Hidden from assistive technology, as the name beside it says what the chip is.
 */
function FileGlyph() {
  return (
    <svg
      className="file-chip-glyph"
      width="16"
      height="16"
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.5"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d="M9 2H4.5A1 1 0 0 0 3.500 3v10a1 1 0 0 0 1 1h7a1 1 0 0 0 1-1V5.500zM9 2v3.500h3.500M6 8.500h4M6 11h2.500" />
    </svg>
  );
}
