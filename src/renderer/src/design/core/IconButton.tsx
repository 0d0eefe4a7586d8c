import type { ComponentPropsWithoutRef, ReactNode } from 'react';
import { useRestWords } from './useRestWords.tsx';
import './controls.css';
import './IconButton.css';

export interface IconButtonProps
  extends Omit<ComponentPropsWithoutRef<'button'>, 'className' | 'aria-label'> {
  /** What the button does; shows when the pointer rests on it. */
  readonly label: string;
  readonly size?: 'sm' | 'md';
  /** Stands after the label, such as the key that presses the button. */
  readonly hint?: ReactNode;
}

export function IconButton({ label, size = 'md', hint, onPointerEnter, onFocus, ...rest }: IconButtonProps) {
  const { trigger, words } = useRestWords<HTMLButtonElement>(
    <>
      {label}
      {hint && <> {hint}</>}
    </>,
    { isName: true },
  );
  return (
    <>
      <button
        type="button"
        {...rest}
        {...trigger}
        onPointerEnter={(event) => {
          trigger.onPointerEnter();
          onPointerEnter?.(event);
        }}
        onFocus={(event) => {
          trigger.onFocus();
          onFocus?.(event);
        }}
        className="kit-icon-button"
        data-size={size}
        aria-label={label}
      />
      {words}
    </>
  );
}
