import type { ComponentPropsWithRef } from 'react';
import './TextField.css';

export interface TextFieldProps extends Omit<ComponentPropsWithRef<'input'>, 'className' | 'size'> {
  readonly size?: 'sm' | 'md';
}

/** One line of text. It needs a label, or an `aria-label` where the label lies elsewhere. */
export function TextField({ size = 'md', ...rest }: TextFieldProps) {
  return (
    <input
      type="text"
      autoComplete="off"
      spellCheck={false}
      {...rest}
      className="kit-field"
      data-size={size}
    />
  );
}
