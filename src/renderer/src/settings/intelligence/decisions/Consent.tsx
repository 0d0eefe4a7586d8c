/*
 * Draws the question that a consent needs: the three parts of the disclosure, whatever the caller
 * adds, and the two answers. It holds no state about the answer: the yes goes out through the
 * form's submit, Cancel and Escape through the cancel callback, and the caller decides when to
 * take the form away.
 */
import { type ReactNode, useId } from 'react';
import {
  designCancel,
  settingsDecisionsChoice,
  settingsDecisionsCost,
  settingsDecisionsShared,
} from '../../../../../shared/i18n/messages.ts';
import type { Disclosure } from '../../../../../shared/records/decisionsView.ts';
import { Button } from '../../../design/index.ts';
import { closingOnEscape } from '../../../settingRows/closingOnEscape.ts';
import './Consent.css';

interface ConsentProps {
  readonly title: string;
  readonly disclosure: Disclosure;
  /** What the captain has to give with the yes. */
  readonly children?: ReactNode;
  readonly yes: string;
  readonly disabled?: boolean;
  readonly onYes: () => void;
  readonly onCancel: () => void;
}

/** Says who gets what and what it costs, before the captain's yes. */
export function Consent({ title, disclosure, children, yes, disabled, onYes, onCancel }: ConsentProps) {
  const titleId = useId();
  const { shared, cost, choice } = disclosure;
  const facts = [
    [settingsDecisionsShared(), shared],
    [settingsDecisionsCost(), cost],
    [settingsDecisionsChoice(), choice],
  ] as const;
  return (
    <form
      className="decision-consent"
      aria-labelledby={titleId}
      onSubmit={(event) => {
        // Stops the browser from submitting the form itself, which would load a new page. Enter in
        // a field that the caller adds also arrives here, though not while the yes is disabled.
        event.preventDefault();
        onYes();
      }}
      onKeyDown={closingOnEscape(onCancel)}
    >
      <h3 id={titleId}>{title}</h3>
      <dl>
        {facts.map(([name, words]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{words}</dd>
          </div>
        ))}
      </dl>
      {children}
      <div className="decision-consent-answers">
        <Button size="sm" autoFocus={!children} onClick={onCancel}>
          {designCancel()}
        </Button>
        <Button size="sm" variant="primary" type="submit" disabled={disabled}>
          {yes}
        </Button>
      </div>
    </form>
  );
}
