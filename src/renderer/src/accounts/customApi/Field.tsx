/*
 * Draws a labelled form field around a control that the caller renders. The id is made here and
 * handed over with the ARIA attributes, so that label, control and error text stay tied together.
 */
import { type ReactNode, useId } from 'react';

interface ControlProps {
  readonly id: string;
  readonly 'aria-invalid': boolean;
  readonly 'aria-describedby': string | undefined;
}

interface FieldProps {
  readonly label: string;
  /**
   * Undefined alone means there is no error: an empty string would still mark the control invalid.
   */
  readonly error?: string | undefined;
  readonly children: (control: ControlProps) => ReactNode;
}

/** A field with its name, and with what is wrong in it. */
export function Field({ label, error, children }: FieldProps) {
  const id = useId();
  return (
    <div className="custom-api-field">
      <label htmlFor={id}>{label}</label>
      {children({
        id,
        'aria-invalid': error !== undefined,
        'aria-describedby': error === undefined ? undefined : `${id}-error`,
      })}
      {error !== undefined && (
        <p className="custom-api-error" id={`${id}-error`} role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
