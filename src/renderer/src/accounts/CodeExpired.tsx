import { useEffect, useRef } from 'react';
import {
  accountsCodeExpired,
  accountsCodeNew,
  accountsConnectCancel,
} from '../../../shared/i18n/messages.ts';
import { Button } from '../design/index.ts';
import { AsideFrame } from './AsideFrame.tsx';

export interface CodeExpiredProps {
  readonly providerId: string;
  readonly onNewCode: () => void;
  /** Leads back to the providers. */
  readonly onClose: () => void;
  /** For one that stands by itself, and not in a step that has its frame. */
  readonly title?: string;
}

/** The step of a sign-in whose code ran out before it was typed. */
export function CodeExpired({ providerId, onNewCode, onClose, title }: CodeExpiredProps) {
  const newCode = useRef<HTMLButtonElement>(null);
  useEffect(() => newCode.current?.focus(), []);
  const step = (
    <div className="connect-aside-expired" data-code-expired={providerId}>
      <p role="status">{accountsCodeExpired()}</p>
      <div className="connect-aside-buttons">
        <Button ref={newCode} variant="primary" onClick={onNewCode}>
          {accountsCodeNew()}
        </Button>
        <Button variant="ghost" onClick={onClose}>
          {accountsConnectCancel()}
        </Button>
      </div>
    </div>
  );
  return title === undefined ? step : <AsideFrame title={title}>{step}</AsideFrame>;
}
