import { AsyncLocalStorage } from 'node:async_hooks';
import type { AskDeliveryEntry } from '../../../shared/records/ask.ts';
import { canWriteLater } from '../../storage/recordFaults.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { AskCapture } from '../asks.ts';
import type { SteerwrightTurn } from '../turn.ts';

type Action = Extract<AskDeliveryEntry, { outcome: 'action' }>;
type Refused = Extract<AskDeliveryEntry, { outcome: 'refused' }>;

/** What came of a call that took effect. */
export interface ToolEffect {
  readonly kind: Action['kind'];
  /** The task, card or record that it touched. */
  readonly ref?: string | undefined;
  /** The tasks that are the message's work from now on. */
  readonly work?: readonly string[];
  /** The message started that work. */
  readonly started?: boolean;
  /** What the app did, in one line for the captain. */
  readonly line?: string | undefined;
  /** Something reached a crewmate or a task. */
  readonly delivered?: boolean;
}

export interface CallSteps {
  /** The message is about the task, whatever the call comes to. */
  readonly tie: (taskId: string, requestId?: string) => void;
  /** Keeps, in one write with whatever `also` writes, that the call took effect. */
  readonly took: (effect: ToolEffect, also?: () => void) => void;
  /** Keeps that a card was refused, by its typed reason. */
  readonly cardRefused: (reason: Refused['reason'], owner?: string) => void;
}

export interface StepsHost {
  readonly asks: Pick<AskCapture, 'attach' | 'current'>;
  readonly tasks: Pick<TaskService, 'atomic' | 'capture'>;
  readonly now: () => number;
}

/** The steps of one call of a tool, for the message that it acts for. */
export function callSteps(tool: string, turn: SteerwrightTurn, { asks, tasks, now }: StepsHost): CallSteps {
  const note = (entry: AskDeliveryEntry) => tasks.capture.noteDelivery(turn.readByNow, entry);
  return {
    tie: (taskId, requestId) => void asks.attach(taskId, tool, { tie: true, requestId }),
    took({ kind, ref, work = [], started, line, delivered }, also) {
      const entry = { outcome: 'action', kind, tool, ...(ref !== undefined && { ref }), at: now() } as const;
      const own = asks.current()?.id;
      // What is done for others after a message was taken back is none of what it caused.
      const read = turn.readByNow.filter((askId) => askId === own || !turn.takenBack.has(askId));
      const keep = () =>
        tasks.atomic(() => {
          also?.();
          const under = started ? asks.current()?.typedUnder : undefined;
          for (const taskId of work) {
            asks.attach(taskId, tool, { ...(started && { created: true }) });
            if (!under) continue;
            const from = { cardId: under.cardId, replyId: String(under.line) };
            tasks.capture.recordStartedFromCard(taskId, from);
          }
          tasks.capture.noteDelivery(read, entry);
        });
      try {
        keep();
      } catch (error) {
        // What was done stays done: while another program writes, only the note of it has to wait.
        if (also || !canWriteLater(error)) throw error;
        turn.unkept.push(AsyncLocalStorage.bind(keep));
      }
      if (line !== undefined) turn.did(line);
      if (delivered) turn.delivered = true;
    },
    cardRefused: (reason, owner) =>
      note({ outcome: 'refused', tool, reason, ...(owner !== undefined && { ref: owner }) }),
  };
}
