import { useMemo, useRef } from 'react';
import { crewAPart, crewStateIdle, crewStateWorking } from '../../../shared/i18n/messages.ts';
import { modelOfKey } from '../../../shared/modelNames.ts';
import { DEFAULT_APPEARANCE } from '../../../shared/records/appearance.ts';
import type { StateWordView } from '../../../shared/stage/stateWord.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { CrewSummary } from './CrewSummary.tsx';
import type { ShownSummary } from './useCrewSummary.ts';

export interface CrewMarkProps {
  readonly id: string;
  readonly isInteractive: boolean;
  /** Whether the pointer is on it, which may be a little beside its button. */
  readonly isPicked: boolean;
  readonly summary: ShownSummary | undefined;
  readonly word: StateWordView | undefined;
  readonly onFocus: (id: string | undefined) => void;
}

/** The place of a crewmate on the page: its model's name, a button that opens its record, and its summary while it is pointed at. */
export function CrewMark({ id, isInteractive, isPicked, summary, word, onFocus }: CrewMarkProps) {
  const board = useShellStore((state) => state.board);
  const showsNames = useShellStore(
    ({ appearance }) => appearance.showCrewModelNames ?? DEFAULT_APPEARANCE.showCrewModelNames,
  );
  const task = useMemo(() => board?.tasks.find((one) => one.id === id), [board, id]);
  const name = showsNames && task?.model ? (modelOfKey(task.model)?.id ?? task.model) : undefined;
  const place = useRef<HTMLDivElement>(null);
  const isOpen = summary !== undefined && !summary.isLeaving;
  const taught = word && (word.word === 'working' ? crewStateWorking() : crewStateIdle());
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears where the focus goes, and takes nothing itself.
    <div
      ref={place}
      className="crew-mark"
      data-crew-place={id}
      data-model-name={name}
      data-state-word={word?.on ? taught : undefined}
      data-open={isOpen || undefined}
      data-picked={isPicked || undefined}
      // The keys in its summary belong to it.
      onFocus={() => onFocus(id)}
      onBlur={({ currentTarget, relatedTarget }) => {
        const isInSummary = relatedTarget instanceof Element && relatedTarget.closest('.crew-summary');
        if (!currentTarget.contains(relatedTarget) && !isInSummary) onFocus(undefined);
      }}
    >
      {name && (
        <span key={name} className="crew-model" aria-hidden>
          {name}
        </span>
      )}
      {word && (
        <span className="crew-state" data-on={word.on} aria-hidden>
          {taught}
        </span>
      )}
      <button
        type="button"
        data-crew-mark={id}
        aria-label={task?.title || task?.key || crewAPart()}
        aria-expanded={isOpen}
        tabIndex={isInteractive ? 0 : -1}
        onClick={() => shellStore.getState().openRecord(id)}
        onKeyDown={(event) => {
          if (event.key === 'Escape') event.currentTarget.blur();
        }}
      />
      {summary && <CrewSummary taskId={id} isLeaving={summary.isLeaving} mark={place} />}
    </div>
  );
}
