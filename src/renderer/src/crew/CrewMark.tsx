import { useEffect, useMemo, useState } from 'react';
import { crewMarkPart } from '../../../shared/i18n/messages.ts';
import { modelOfKey } from '../../../shared/modelNames.ts';
import { DEFAULT_APPEARANCE } from '../../../shared/records/appearance.ts';
import { liveStage } from '../character/liveStage.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { CrewSummary } from './CrewSummary.tsx';

/** Who only passes over the crew isn't shown a summary of each. */
const DWELL_MS = 130;

export interface CrewMarkProps {
  readonly id: string;
  readonly isInteractive: boolean;
}

/** The place of a crewmate on the page: its model's name, a button that opens its record, and its summary while it is pointed at. */
export function CrewMark({ id, isInteractive }: CrewMarkProps) {
  const board = useShellStore((state) => state.board);
  const showsNames = useShellStore(
    ({ appearance }) => appearance.showCrewModelNames ?? DEFAULT_APPEARANCE.showCrewModelNames,
  );
  const task = useMemo(() => board?.tasks.find((one) => one.id === id), [board, id]);
  const name = showsNames && task?.model ? (modelOfKey(task.model)?.id ?? task.model) : undefined;
  const { isOpen, rest, leave } = useRest(isInteractive);
  const slow = useSlowStage(isInteractive);
  return (
    <div className="crew-mark" data-crew-place={id} data-model-name={name} data-open={isOpen || undefined}>
      {name && (
        <span key={name} className="crew-model" aria-hidden>
          {name}
        </span>
      )}
      <button
        type="button"
        data-crew-mark={id}
        aria-label={task?.title || task?.key || crewMarkPart()}
        aria-expanded={isOpen}
        tabIndex={isInteractive ? 0 : -1}
        onPointerEnter={() => {
          slow(true);
          rest();
        }}
        onPointerLeave={() => {
          slow(false);
          leave();
        }}
        onFocus={rest}
        onBlur={leave}
        onClick={() => shellStore.getState().openRecord(id)}
        onKeyDown={(event) => {
          if (event.key === 'Escape') event.currentTarget.blur();
        }}
      />
      {isOpen && <CrewSummary taskId={id} />}
    </div>
  );
}

/** While the pointer is on a mark the stage goes slowly, so that it stays there. */
function useSlowStage(isInteractive: boolean): (isSlow: boolean) => void {
  const [isSlow, setIsSlow] = useState(false);
  const holds = isSlow && isInteractive;
  useEffect(() => {
    if (!holds) return;
    liveStage.clock.isRested = true;
    return () => {
      liveStage.clock.isRested = false;
    };
  }, [holds]);
  return setIsSlow;
}

/** Whether the mark's summary shows, because the pointer or the focus rests on it. */
function useRest(isInteractive: boolean) {
  const [isRested, setIsRested] = useState(false);
  const [isOpen, setIsOpen] = useState(false);
  const holds = isRested && isInteractive;
  useEffect(() => {
    if (!holds) return;
    const dwell = setTimeout(() => setIsOpen(true), DWELL_MS);
    // It closes before anything else hears the key, and stays closed until the pointer comes again.
    const close = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      event.preventDefault();
      setIsRested(false);
    };
    addEventListener('keydown', close, { capture: true });
    return () => {
      clearTimeout(dwell);
      removeEventListener('keydown', close, { capture: true });
      setIsOpen(false);
    };
  }, [holds]);
  return { isOpen, rest: () => setIsRested(true), leave: () => setIsRested(false) };
}
