import { accountsConnected } from '../../../shared/i18n/messages.ts';
import { providerOf } from '../../../shared/providers.ts';
import { CheckGlyph, useRestWords } from '../design/index.ts';
import './ConnectChips.css';

export interface ConnectedAccountProps {
  readonly providerId: string;
  /** Shows when the pointer rests on it or the keyboard reaches it. */
  readonly why: string;
  /** It can't answer yet. */
  readonly unavailable: boolean;
}

/** A connected account, in the place of the chip that connected it. */
export function ConnectedAccount({ providerId, why, unavailable }: ConnectedAccountProps) {
  const { trigger, words } = useRestWords<HTMLDivElement>(why);
  return (
    <>
      <div
        {...trigger}
        className="connect-chip"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: The keyboard has to reach what the pointer can rest on.
        tabIndex={0}
        data-connect-account={providerId}
        data-unavailable={unavailable}
      >
        <CheckGlyph size={14} />
        <span className="connect-chip-words">
          {accountsConnected({ provider: providerOf(providerId)?.name ?? providerId })}
        </span>
      </div>
      {words}
    </>
  );
}
