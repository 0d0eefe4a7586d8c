import { type ReactNode, useEffect, useState } from 'react';
import {
  panelLinkHolds,
  panelLinkOpen,
  panelLinkStay,
  panelLinkTitle,
} from '../../../../shared/i18n/messages.ts';
import { Button, Dialog } from '../../design/index.ts';
import './LinkQuestion.css';

/** Whoever presses sooner has pressed for what lay there before, as with the second half of a double click. */
const READ_MS = 500;

export interface LinkQuestionProps {
  readonly address: string;
  /** Who made the panel. */
  readonly by: string;
  readonly onOpen: () => void;
  readonly onClose: () => void;
}

/** Shows where a link of somebody else's panel leads: its address can hold whatever the panel has read. */
export function LinkQuestion({ address, by, onOpen, onClose }: LinkQuestionProps): ReactNode {
  const [isRead, setRead] = useState(false);
  useEffect(() => {
    const read = setTimeout(() => setRead(true), READ_MS);
    return () => clearTimeout(read);
  }, []);
  return (
    <Dialog title={panelLinkTitle()} onClose={onClose}>
      <div className="link-question">
        <p>{panelLinkHolds({ by })}</p>
        <pre>{address}</pre>
        <div>
          <Button variant="ghost" autoFocus onClick={onClose}>
            {panelLinkStay()}
          </Button>
          <Button variant="primary" disabled={!isRead} onClick={onOpen}>
            {panelLinkOpen()}
          </Button>
        </div>
      </div>
    </Dialog>
  );
}
