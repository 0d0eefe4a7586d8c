/*
 * Draws one task's conversation and, while the task isn't closed, a foot with its state and the
 * message box. A single `useCrewmate` result feeds both the lines and the state, so the two agree.
 * Messages sent from here come out of the shell store and are drawn beside what was read until a
 * look has followed their being kept.
 */
import { useEffect, useRef } from 'react';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { SentToCrewmate } from '../state/crewmateSlice.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { CrewLines } from './CrewLines.tsx';
import { CrewmateBox, CrewStatus } from './CrewmateBox.tsx';
import { type CrewTask, crewStateOf } from './crewState.ts';
import { useCrewmate } from './useCrewmate.ts';
import './CrewmateTab.css';

/**
 * Shared, because a fresh `[]` in the selector would be a new value each time and set off the
 * effect that depends on `sent`.
 */
const NONE: readonly SentToCrewmate[] = [];

export interface CrewmateTabProps {
  readonly task: CrewTask;
  readonly isShown: boolean;
  /** Called once there is something to see. */
  readonly onReady: () => void;
}

/** A crewmate's conversation, with how it stands and the field to speak to it. A closed task's is a replay. */
export function CrewmateTab({ task, isShown, onReady }: CrewmateTabProps) {
  const { id } = task;
  const crewmate = useCrewmate(id, isShown);
  const { lines, isRead, look } = crewmate;
  const scroller = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isRead) onReady();
  }, [isRead, onReady]);
  const sent = useShellStore(({ crewmateSent }) => crewmateSent[id] ?? NONE);
  // The look comes before the forgetting, so the conversation is asked for again first. `kept` is
  // fixed before the read: a message that becomes kept meanwhile waits for the next run.
  useEffect(() => {
    const kept = sent.filter(({ isKept }) => isKept);
    if (kept.length > 0) void look().then(() => shellStore.getState().forgetSentToCrewmate(id, kept));
  }, [id, sent, look]);

  const state = crewStateOf(task, lines);
  const isClosed = isClosedTask(task);
  return (
    <div className="crewmate-tab">
      <CrewLines scroller={scroller} taskId={id} crewmate={crewmate} sent={sent} isClosed={isClosed} />
      {!isClosed && (
        <footer className="crewmate-foot">
          {state && <CrewStatus taskId={id} state={state} />}
          <CrewmateBox taskId={id} onSend={() => scroller.current?.scrollTo({ top: 0 })} />
        </footer>
      )}
    </div>
  );
}
