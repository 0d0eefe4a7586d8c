import { conversationWorking } from '../../../shared/i18n/messages.ts';
import { doingWords } from './crewState.ts';
import { useCrewmate } from './useCrewmate.ts';

/** What a crewmate does now, in a line. */
export function CrewmateDoing({ taskId }: { readonly taskId: string }) {
  const { lines, live } = useCrewmate(taskId, true);
  return <span dir="auto">{doingWords(lines, live) || conversationWorking()}</span>;
}
