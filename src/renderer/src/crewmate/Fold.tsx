import { crewmateFold } from '../../../shared/i18n/messages.ts';

export interface FoldProps {
  readonly open: boolean;
  /** What opening it brings. */
  readonly closedLabel: string;
  readonly onToggle: () => void;
}

/** The control that shows the whole of something, and folds it again. */
export function Fold({ open, closedLabel, onToggle }: FoldProps) {
  return (
    <button type="button" className="crewmate-fold" aria-expanded={open} data-crew-fold onClick={onToggle}>
      {open ? crewmateFold() : closedLabel}
    </button>
  );
}
