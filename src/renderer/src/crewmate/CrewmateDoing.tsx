import { conversationWorking } from '../../../shared/i18n/messages.ts';
import type { CrewLine } from '../../../shared/records/crewTranscript.ts';
import { liveWords } from './crewState.ts';
import { useCrewmate } from './useCrewmate.ts';

/** What a crewmate does now, in a line: what it writes, or the call that runs. */
export function CrewmateDoing({ taskId }: { readonly taskId: string }) {
  const { lines, live } = useCrewmate(taskId, true);
  return <span dir="auto">{doingWords(lines, live)}</span>;
}

function doingWords(lines: readonly CrewLine[], live: string): string {
  const running = lines.findLast((line) => line.kind === 'tool' && line.result === null);
  const call = running?.kind === 'tool' ? running.reading || `${running.name} ${running.target}`.trim() : '';
  return liveWords(live, lines) || call || conversationWorking();
}
