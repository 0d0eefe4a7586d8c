import { type ComponentPropsWithoutRef, type ReactNode, type Ref, useImperativeHandle } from 'react';
import { useRestWords } from './useRestWords.tsx';
import './controls.css';
import './IconButton.css';

type OwnProps = 'aria-label' | 'className' | 'onBlur' | 'onFocus' | 'onPointerEnter' | 'onPointerLeave';

export interface IconButtonProps extends Omit<ComponentPropsWithoutRef<'button'>, OwnProps> {
  /** What the button does; shows when the pointer rests on it. */
  readonly label: string;
  /** Shows in the label's place, where there is more to say. */
  readonly restWords?: string;
  readonly size?: 'sm' | 'md';
  /** Stands after the label, such as the key that presses the button. */
  readonly hint?: ReactNode;
  readonly ref?: Ref<HTMLButtonElement>;
}

export function IconButton({ label, restWords = label, size = 'md', hint, ref, ...rest }: IconButtonProps) {
  const shown = (
    <>
      {restWords}
      {hint}
    </>
  );
  const { trigger, words } = useRestWords<HTMLButtonElement>(shown, { isName: true });
  const button = trigger.ref;
  useImperativeHandle<HTMLButtonElement | null, HTMLButtonElement | null>(ref, () => button.current, [
    button,
  ]);
  return (
    <>
      <button
        type="button"
        {...rest}
        {...trigger}
        className="kit-icon-button"
        data-size={size}
        aria-label={label}
      />
      {words}
    </>
  );
}
