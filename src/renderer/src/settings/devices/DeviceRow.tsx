import { type ReactNode, useEffect, useRef, useState } from 'react';
import { failureWords } from '../../common/failureWords.ts';
import { Button } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import type { DeviceStatus } from './deviceFacts.ts';

/** A change of one device that is asked about first. */
export interface DeviceAct {
  readonly button: string;
  /** The question, and what follows from a yes. */
  readonly lines: readonly string[];
  readonly yes: string;
  readonly busy: string;
  readonly no: string;
  readonly failed: string;
  readonly act: () => Promise<unknown>;
  /** What can be done all the same once that was refused. */
  readonly anyway?: Pick<DeviceAct, 'act' | 'yes'>;
}

export interface DeviceRowProps {
  readonly id: string;
  readonly title: string;
  /** The first part is the summary of what it does now. */
  readonly parts: readonly string[];
  readonly status?: DeviceStatus;
  readonly isControlling?: boolean;
  readonly act?: DeviceAct | undefined;
  readonly actionsLabel: string;
  /** Somebody was led to this device. */
  readonly isChosen?: boolean;
  readonly isAsking?: boolean;
  readonly note?: ReactNode;
}

/** One computer or phone of the home. */
export function DeviceRow(props: DeviceRowProps) {
  const { id, title, parts, status, isControlling, act, actionsLabel, isChosen, isAsking, note } = props;
  const [isOpen, setOpen] = useState(isAsking ?? false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [isRefused, setRefused] = useState(false);
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isChosen || isAsking) row.current?.scrollIntoView({ block: 'nearest' });
    if (isAsking) setOpen(true);
  }, [isChosen, isAsking]);
  const close = () => {
    setOpen(false);
    setRefused(false);
  };
  const carryOut = async ({ act: run, failed, anyway }: DeviceAct) => {
    setBusy(true);
    setError(null);
    try {
      await run();
      close();
    } catch (problem) {
      setError(failureWords(problem, failed));
      if (anyway) setRefused(true);
      else close();
    } finally {
      setBusy(false);
    }
  };
  const asked = act && isRefused ? { ...act, ...act.anyway } : act;
  return (
    <div
      ref={row}
      className="devices-row"
      data-device-row={id}
      data-controlling={isControlling || undefined}
      data-chosen={isChosen || undefined}
    >
      <SettingRow
        name={`device-${id}`}
        title={title}
        line={<DetailLine parts={parts} />}
        error={error}
        below={
          (note || (act && isOpen)) && (
            <>
              {note}
              {asked && isOpen && (
                // biome-ignore lint/a11y/noStaticElementInteractions: Escape leaves the question from any of its buttons.
                <div className="devices-question" onKeyDown={closingOnEscape(close)}>
                  {asked.lines.map((line) => (
                    <p key={line}>{line}</p>
                  ))}
                  <div className="devices-buttons">
                    <Button autoFocus variant="ghost" onClick={close}>
                      {asked.no}
                    </Button>
                    <Button danger disabled={isBusy} onClick={() => void carryOut(asked)}>
                      {isBusy ? asked.busy : asked.yes}
                    </Button>
                  </div>
                </div>
              )}
            </>
          )
        }
      >
        {status && (
          <span className="devices-status" data-tone={status.tone}>
            {status.text}
          </span>
        )}
        {act && !isOpen && (
          // biome-ignore lint/a11y/useSemanticElements: A fieldset would draw a frame around one button.
          <div role="group" aria-label={actionsLabel}>
            <Button variant="ghost" size="sm" onClick={() => setOpen(true)}>
              {act.button}
            </Button>
          </div>
        )}
      </SettingRow>
    </div>
  );
}

/** A narrow row breaks between the parts, never inside one. */
function DetailLine({ parts }: { readonly parts: readonly string[] }) {
  return parts.map((part, place) => {
    const isLast = place === parts.length - 1;
    return (
      <span key={part}>
        <span className="devices-part">{isLast ? part : `${part} ·`}</span>
        {!isLast && ' '}
      </span>
    );
  });
}
