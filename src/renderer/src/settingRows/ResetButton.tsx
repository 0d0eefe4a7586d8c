import { useState } from 'react';
import { Button } from '../design/index.ts';

export interface ResetButtonProps {
  readonly label: string;
  /** What the button says once it was pressed, before it acts. */
  readonly confirm: string;
  readonly disabled?: boolean;
  readonly onReset: () => void;
}

/** Puts many settings back at once, and so asks once more. */
export function ResetButton({ label, confirm, disabled = false, onReset }: ResetButtonProps) {
  const [isArmed, setArmed] = useState(false);
  return (
    <Button
      size="sm"
      variant={isArmed ? 'secondary' : 'ghost'}
      danger={isArmed}
      disabled={disabled}
      onBlur={() => setArmed(false)}
      onClick={() => {
        setArmed(!isArmed);
        if (isArmed) onReset();
      }}
    >
      {isArmed ? confirm : label}
    </Button>
  );
}
