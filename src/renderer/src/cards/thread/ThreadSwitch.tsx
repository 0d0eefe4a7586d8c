import { cardViewShowCard, cardViewThreadCount } from '../../../../shared/i18n/messages.ts';
import { Button } from '../../design/index.ts';

export interface ThreadSwitchProps {
  readonly to: 'card' | 'thread';
  /** How many messages the thread has. */
  readonly count: number;
  readonly onShow: () => void;
}

/** Leads from a card to its thread and back, on a stage where only one of them has room. */
export function ThreadSwitch({ to, count, onShow }: ThreadSwitchProps) {
  return (
    <Button
      size="sm"
      variant="ghost"
      data-thread-switch={to}
      data-key-command="cards.thread"
      // The way here is gone with the card.
      autoFocus={to === 'card'}
      onClick={() => {
        onShow();
        requestAnimationFrame(focusSwitch);
      }}
    >
      {to === 'card' ? cardViewShowCard() : cardViewThreadCount({ count })}
    </Button>
  );
}

/** Whoever comes back to the card goes on where they left it. */
function focusSwitch(): void {
  document.querySelector<HTMLElement>('[data-stage-entry="shown"] [data-thread-switch="thread"]')?.focus();
}
