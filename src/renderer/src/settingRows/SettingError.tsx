import { useEffect, useRef } from 'react';
import './SettingError.css';

export interface SettingErrorProps {
  readonly error: string | null | undefined;
  /** Which setting it is about. */
  readonly surface?: string;
}

/** Why a setting was not saved or read. Draws nothing while all is well. */
export function SettingError({ error, surface = '' }: SettingErrorProps) {
  const line = useRef<HTMLParagraphElement>(null);
  useEffect(() => {
    if (error) line.current?.scrollIntoView({ block: 'nearest' });
  }, [error]);
  if (!error) return null;
  return (
    <p ref={line} className="setting-error" role="alert" data-settings-error={surface}>
      {error}
    </p>
  );
}
