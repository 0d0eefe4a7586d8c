import type { ReactNode } from 'react';
import { Button, ChevronGlyph } from '../design/index.ts';
import './SettingPageHead.css';

export interface SettingPageHeadProps {
  /** What the way back says. */
  readonly label: string;
  readonly title: ReactNode;
  readonly onBack: () => void;
  /** Stands at the title's end. */
  readonly children?: ReactNode;
}

/** Opens the page of one thing in a section's list. The keyboard is at the way back. */
export function SettingPageHead({ label, title, onBack, children }: SettingPageHeadProps) {
  return (
    <header className="setting-page-head">
      <Button autoFocus variant="ghost" size="sm" onClick={onBack}>
        <span className="setting-page-back">
          <ChevronGlyph size={12} />
        </span>
        {label}
      </Button>
      <h2>{title}</h2>
      {children}
    </header>
  );
}
