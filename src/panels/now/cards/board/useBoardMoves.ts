import {
  nowPanelBoardChanged,
  nowPanelBoardMoved,
  nowPanelBoardNotDone,
  type PanelTasks,
} from '@ambrovex/contracts';
import { useEffect, useRef, useState } from 'react';
import { sameValue } from '../../keepUnchanged.ts';
import type { PanelTaskRow } from '../../taskBoard.ts';
import { type BoardLane, type BoardRead, boardLaneOf } from './boardLanes.ts';
import { type BoardMove, boardDoneText, type DropReview, type TaskMove } from './boardMoves.ts';
import { LANE_NAMES } from './boardViews.ts';

/** A move that waits on its tile for the captain's word. */
export interface PendingMove {
  readonly taskId: string;
  readonly op: TaskMove;
  readonly from: BoardLane;
  readonly sentence: string;
  readonly review?: DropReview | undefined;
  /** It is on its way. */
  readonly busy: boolean;
  /** It was taken, and shows until the task leaves its lane. */
  readonly held: boolean;
  /** The task as the captain was asked about it. */
  readonly task: PanelTaskRow;
}

/** The line at the board's foot. */
export interface Said {
  readonly tone: 'said' | 'refused';
  readonly text: string;
}

interface MoveOptions {
  readonly read: BoardRead;
  readonly tasks: PanelTasks;
  readonly onAnswer: () => void;
}

export interface BoardMoves {
  readonly pending: PendingMove | null;
  readonly said: Said;
  readonly say: (tone: Said['tone'], text: string) => void;
  readonly ask: (task: PanelTaskRow, from: BoardLane, move: Extract<BoardMove, { kind: 'ask' }>) => void;
  readonly go: () => Promise<void>;
  readonly cancel: () => void;
}

/** Asks each move on its tile, makes it once the captain says Go, and tells what others moved. */
export function useBoardMoves({ read, tasks, onAnswer }: MoveOptions): BoardMoves {
  const [pending, setPending] = useState<PendingMove | null>(null);
  const [said, setSaid] = useState<Said>({ tone: 'said', text: '' });
  const say = (tone: Said['tone'], text: string) =>
    setSaid((now) => (now.tone === tone && now.text === text ? now : { tone, text }));
  /** What the board itself moves is no news. */
  const own = useRef(new Set<string>());
  const lanes = useRef<ReadonlyMap<string, BoardLane | undefined>>(undefined);

  useEffect(() => {
    const before = lanes.current;
    const now = new Map(read.tasks.map((task) => [task.id, boardLaneOf(task, read.at)]));
    lanes.current = now;
    const moved = read.tasks.filter(({ id }) => before?.has(id) && before.get(id) !== now.get(id));
    const others = moved.filter(({ id }) => !own.current.delete(id));
    const [one] = others;
    const lane = one && now.get(one.id);
    if (one && lane)
      setSaid({ tone: 'said', text: nowPanelBoardMoved({ task: one.key, lane: LANE_NAMES[lane]() }) });
  }, [read]);

  useEffect(() => {
    if (!pending) return;
    const task = read.tasks.find(({ id }) => id === pending.taskId);
    const isThere = task !== undefined && boardLaneOf(task, read.at) === pending.from;
    if (pending.held) {
      // A start that came to nothing leaves the task where it was, at rest.
      const isBack = isThere && task !== pending.task && task.activity !== 'starting';
      if (!isThere || isBack) setPending(null);
      return;
    }
    if (pending.busy || (isThere && isAsAsked(pending.task, task))) return;
    setPending(null);
    setSaid({ tone: 'refused', text: nowPanelBoardChanged({ task: pending.task.key }) });
  }, [read, pending]);

  return {
    pending,
    said,
    say,
    ask(task, from, { op, sentence, review }) {
      setPending({ taskId: task.id, op, from, sentence, review, busy: false, held: false, task });
      say('said', '');
    },
    async go() {
      if (!pending || pending.busy) return;
      const { taskId, op, review, task } = pending;
      setPending({ ...pending, busy: true });
      own.current.add(taskId);
      const refusal = await refusalOf(() => tasks.run(taskId, op, review));
      onAnswer();
      if (refusal !== undefined) {
        own.current.delete(taskId);
        setPending(null);
        say('refused', nowPanelBoardNotDone({ task: task.key, reason: refusal }));
        return;
      }
      setPending((now) => (now?.taskId === taskId && op === 'start-task' ? { ...now, held: true } : null));
      say('said', boardDoneText(task.key, op));
    },
    cancel: () => setPending((now) => (now?.busy && !now.held ? now : null)),
  };
}

/** Why a move wasn't made, in words for the captain. */
async function refusalOf(run: () => Promise<unknown>): Promise<string | undefined> {
  try {
    const { ok, text = '' } = Object(await run());
    return ok === false ? String(text) : undefined;
  } catch (error) {
    return error instanceof Error ? error.message : String(error);
  }
}

/** Whether all that the captain goes by still holds. What a crewmate does meanwhile changes nothing about the question. */
function isAsAsked(asked: PanelTaskRow, now: PanelTaskRow): boolean {
  return sameValue(decidedBy(asked), decidedBy(now));
}

function decidedBy(task: PanelTaskRow) {
  const { title, status, startPolicy, priority, parentId, projectId, waitingCardId, backlogSince } = task;
  const { blockedBy, blocks, children } = task;
  return [
    title,
    status,
    startPolicy,
    priority,
    parentId,
    projectId,
    waitingCardId,
    backlogSince,
    blockedBy,
    blocks,
    children.total,
  ];
}
