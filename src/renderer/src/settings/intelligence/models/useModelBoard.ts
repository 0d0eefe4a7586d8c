import { useRef, useState } from 'react';
import { offeringKey } from '../../../../../shared/modelNames.ts';
import type { Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import type { DropPlan } from './modelWords.ts';
import { useCrewModels } from './useCrewModels.ts';

/** Where models stand: a level, or out of use. */
export type Place = Slot | null;

export interface Opened {
  readonly place: Place;
  /** The model whose choices are open there; without one, it is the search for another. */
  readonly key?: string;
}

/** The models with what is open of them and what the person drags. */
export function useModelBoard() {
  const crew = useCrewModels();
  const [opened, setOpened] = useState<Opened | null>(null);
  const [dragged, drag] = useState<{ readonly model: SlotModelView; readonly from: Place } | null>(null);
  const opener = useRef<Element>(null);
  return {
    crew,
    opened,
    dragged,
    drag,
    open(next: Opened): void {
      opener.current = document.activeElement;
      setOpened(next);
    },
    close(): void {
      setOpened(null);
      if (opener.current instanceof HTMLElement) opener.current.focus();
    },
    async apply(model: SlotModelView, plan: DropPlan): Promise<void> {
      const isDone = await crew.apply(model, plan);
      if (!isDone || plan.kind !== 'move') return;
      // What is open of the model goes where it went.
      setOpened((now) => (now?.key === offeringKey(model) ? { ...now, place: plan.to } : now));
    },
  };
}

export type ModelBoard = ReturnType<typeof useModelBoard>;
