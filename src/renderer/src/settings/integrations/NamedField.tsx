import { useId } from 'react';
import { TextField, type TextFieldProps } from '../../design/index.ts';

export interface NamedFieldProps extends TextFieldProps {
  readonly label: string;
  /** What the field takes, in a sentence. */
  readonly note?: string;
}

/** A line of text with its name, and what it takes. */
export function NamedField({ label, note, ...field }: NamedFieldProps) {
  const [id, noteId] = [useId(), useId()];
  return (
    <div className="integrations-field">
      <label htmlFor={id}>{label}</label>
      <TextField id={id} aria-describedby={note && noteId} {...field} />
      {note && <small id={noteId}>{note}</small>}
    </div>
  );
}
