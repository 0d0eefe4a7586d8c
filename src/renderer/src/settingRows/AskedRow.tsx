import { type ReactNode, useRef, useState } from 'react';
import { designCancel } from '../../../shared/i18n/messages.ts';
import { failureWords } from '../common/failureWords.ts';
import { Button } from '../design/index.ts';
import { closingOnEscape } from './closingOnEscape.ts';
import { SettingRow } from './SettingRow.tsx';
import './AskedRow.css';

export interface AskedRowProps {
  readonly name: string;
  readonly title: string;
  readonly line: string;
  /** What opens the question; the same words carry it out, unless `action` has others. */
  readonly button: string;
  readonly action?: string;
  readonly busy: string;
  /** What leaves everything as it is. */
  readonly keep?: string;
  /** Said where a failure has no words of its own. */
  readonly failed?: string;
  readonly danger?: boolean;
  /** Answers the question that comes first, or throws why there is none. */
  readonly ask: () => Promise<string>;
  /** The question closes where this answers so, and the row stays busy for good where the app is about to end. */
  readonly act: () => Promise<'closed' | 'busy' | undefined>;
  readonly children?: ReactNode;
}

/** A change that is asked about first. What keeps everything has the focus, so that Enter changes nothing. */
export function AskedRow(props: AskedRowProps) {
  const { name, title, line, button, action = button, busy, keep = designCancel() } = props;
  const { failed, danger = false, ask, act, children } = props;
  const [question, setQuestion] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const opener = useRef<HTMLDivElement>(null);
  const attempt = async (work: () => ReturnType<AskedRowProps['act']>) => {
    setBusy(true);
    setError(null);
    try {
      const end = await work();
      if (end === 'busy') return;
      if (end === 'closed') close();
    } catch (problem) {
      setQuestion(null);
      setError(failureWords(problem, failed));
    }
    setBusy(false);
  };
  const close = () => {
    setQuestion(null);
    // The button is drawn again first.
    requestAnimationFrame(() => opener.current?.querySelector<HTMLElement>('button:last-of-type')?.focus());
  };
  return (
    <SettingRow
      name={name}
      title={title}
      line={line}
      error={error}
      below={
        question !== null && (
          // biome-ignore lint/a11y/noStaticElementInteractions: Escape leaves the question from any of its buttons.
          <div className="setting-question" onKeyDown={closingOnEscape(close)}>
            <p>{question}</p>
            <Button danger={danger} disabled={isBusy} onClick={() => void attempt(act)}>
              {isBusy ? busy : action}
            </Button>
            <Button autoFocus variant="ghost" disabled={isBusy} onClick={close}>
              {keep}
            </Button>
          </div>
        )
      }
    >
      {question === null && (
        <div className="setting-question-opener" ref={opener}>
          {children}
          <Button
            danger={danger}
            disabled={isBusy}
            onClick={() =>
              void attempt(async () => {
                setQuestion(await ask());
                return undefined;
              })
            }
          >
            {button}
          </Button>
        </div>
      )}
    </SettingRow>
  );
}
