import type { ReactNode } from 'react';
import { SettingError } from './SettingError.tsx';
import './SettingRow.css';

export interface SettingRowProps {
  /** What finds the row from outside, such as "version". */
  readonly name: string;
  readonly title: ReactNode;
  readonly line?: ReactNode;
  readonly error?: string | null | undefined;
  /** The control, at the row's end; under the words where both don't fit. */
  readonly children?: ReactNode;
  /** Stands under the words at the row's whole width. */
  readonly below?: ReactNode;
}

/** One setting: what it is, and its control. */
export function SettingRow({ name, title, line, error, children, below }: SettingRowProps) {
  return (
    <div className="setting-row" data-setting={name}>
      <div className="setting-row-words">
        <div className="setting-row-title">{title}</div>
        {line && <div className="setting-row-line">{line}</div>}
      </div>
      {children && <div className="setting-row-control">{children}</div>}
      {(below || error) && (
        <div className="setting-row-below">
          {below}
          <SettingError error={error} surface={name} />
        </div>
      )}
    </div>
  );
}
