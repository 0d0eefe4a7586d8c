import type { ComponentPropsWithRef } from 'react';
import './TextField.css';

/** One line of text. It needs a label, or an `aria-label` where the label lies elsewhere. */
export function TextField(props: Omit<ComponentPropsWithRef<'input'>, 'className'>) {
  return <input type="text" autoComplete="off" spellCheck={false} {...props} className="kit-field" />;
}
