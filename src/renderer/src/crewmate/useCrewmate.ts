import { useEffect, useMemo, useState } from 'react';
import { useShellStore } from '../state/shell.ts';
import { type CrewConversation, readCrewmate, UNREAD } from './followCrewmate.ts';

export interface FollowedCrewmate extends CrewConversation {
  readonly look: () => Promise<void>;
  readonly readOlder: () => void;
}

/** A crewmate's conversation, and while it is shown, as it goes on. */
export function useCrewmate(taskId: string, isShown: boolean): FollowedCrewmate {
  const [conversation, setConversation] = useState(UNREAD);
  const reader = useMemo(() => readCrewmate(taskId, ambrovex, setConversation), [taskId]);
  useEffect(() => (isShown ? reader.follow() : void reader.look()), [reader, isShown]);
  // What was sent, stopped or closed elsewhere changes the task's row.
  const row = useShellStore(({ board }) => board?.tasks.find(({ id }) => id === taskId));
  useEffect(() => {
    if (isShown && row) void reader.look();
  }, [reader, isShown, row]);
  return { ...conversation, look: reader.look, readOlder: () => void reader.readOlder() };
}
