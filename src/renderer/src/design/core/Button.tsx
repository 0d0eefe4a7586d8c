import type { ComponentPropsWithRef, ReactNode } from 'react';
import { designWorking } from '../../../../shared/i18n/messages.ts';
import './controls.css';
import './Button.css';

export interface ButtonProps extends Omit<ComponentPropsWithRef<'button'>, 'className'> {
  /** The one thing to do is primary, other choices are secondary, ways out are ghosts. */
  readonly variant?: 'primary' | 'secondary' | 'ghost';
  readonly size?: 'sm' | 'md';
  /** Takes something away for good. */
  readonly danger?: boolean;
  /** Its request is on the way: the button says so and takes no other press. */
  readonly pending?: boolean;
  /** Stands after the label, such as the key that presses the button. */
  readonly hint?: ReactNode;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  danger = false,
  pending = false,
  hint,
  children,
  onClick,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className="kit-button"
      data-variant={variant}
      data-size={size}
      data-danger={danger || undefined}
      data-pending={pending || undefined}
      aria-disabled={pending || rest['aria-disabled']}
      onClick={pending ? undefined : onClick}
    >
      {children}
      {pending ? <span className="kit-button-pending">{designWorking()}</span> : hint}
    </button>
  );
}
