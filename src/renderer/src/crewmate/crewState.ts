import type { Card } from '../../../shared/cards/card.ts';
import { titleOf } from '../../../shared/cards/words.ts';
import type { CrewBlock, CrewLine } from '../../../shared/records/crewTranscript.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { TaskView } from '../../../shared/records/taskBoard.ts';

/** How a crewmate stands, as the line under its conversation says it. One that has yet to begin, or has ended, has none. */
export type CrewState = 'working' | 'waiting' | 'idle';

export type CrewTask = Pick<TaskView, 'activity' | 'id' | 'status' | 'waitingCardId'> & {
  /** The crewmate declared that it waits for the captain. */
  readonly captainWait?: boolean | undefined;
};

export function crewStateOf(task: CrewTask, lines: readonly CrewLine[]): CrewState | undefined {
  const { status, activity, waitingCardId, captainWait } = task;
  if (isClosedTask(task)) return undefined;
  if (activity === 'running' || activity === 'starting') return 'working';
  if (waitingCardId !== null || captainWait) return 'waiting';
  return status === 'open' && lines.length === 0 ? undefined : 'idle';
}

/** The words of the line that is being written; empty once the conversation has them. */
export function liveWords(live: string, lines: readonly CrewLine[]): string {
  const words = live.trim();
  const said = lines.findLast(({ kind }) => kind === 'said');
  return said?.kind === 'said' && said.text.trim().endsWith(words) ? '' : words;
}

/** What a crewmate writes now, or else what it said of the newest call that runs; empty while neither is known. */
export function doingWords(lines: readonly CrewLine[], live: string): string {
  const running = lines.flatMap((line) => (line.kind === 'tool' && line.result === null ? [line] : []));
  const { name = '', target = '', reading = '' } = running.at(-1) ?? {};
  return liveWords(live, lines) || reading || `${name} ${target}`.trim();
}

/** The id of the task's card that a block stands for; an answer that named none leaves its title. */
export function cardOfBlock(
  { cardId, title }: CrewBlock,
  taskId: string,
  cards: readonly Card[],
): string | undefined {
  return cardId ?? cards.find((card) => card.taskId === taskId && titleOf(card) === title)?.id;
}
