/*
 * Connects the crew tools to the services that start, steer and interrupt crewmates. The handlers
 * turn a task reference into its id, call the crew service, and then note through took what the
 * message caused, so a call that throws is never noted as having taken effect. Steering and
 * interrupting also tie the message to the task before they act, which holds even if the crew
 * service fails. Steering sends window events as well.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import { crewQueuedLine, crewStartedLine } from '../../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { openPullLabel } from '../../../shared/records/taskDelivery.ts';
import { AUTOMATIC_EMOTE_WORDS } from '../../../shared/words/emotes.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { CrewConversations, CrewHolds, CrewSteering } from '../../crew/crewCore.ts';
import type { CrewFacts } from '../../crew/facts.ts';
import type { ReportedFiles } from '../../crew/reports/reportedFiles.ts';
import type { CrewIntake } from '../../crew/starting/intake.ts';
import type { QuotaGates } from '../../quota/quota.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { createCrewTools } from '../../tools/crewTools.ts';
import { leftPullWords } from '../../wakes/turns.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface CrewToolOwners {
  readonly supervisor: {
    readonly members: {
      readonly intake: Pick<CrewIntake, 'commission' | 'canEscalate'>;
      readonly steer: Pick<CrewSteering, 'heldSteerText' | 'steerCrewmate'>;
      readonly holds: CrewHolds;
      readonly sessions: Pick<CrewConversations, 'interruptCrewmate'>;
      readonly reportedFiles: Pick<ReportedFiles, 'handFiles'>;
      readonly facts: Pick<CrewFacts, 'crewStatus'>;
    };
  };
  readonly tasks: Pick<TaskService, 'get' | 'graph'>;
  readonly quotaGates: Pick<QuotaGates, 'quotaGateCleared'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** Has work done by crewmates, and speaks with them. */
export function crewTools({
  supervisor,
  tasks,
  quotaGates,
  broadcastEvent,
}: CrewToolOwners): readonly SteerwrightTool[] {
  const { intake, steer, holds, sessions, facts, reportedFiles } = supervisor.members;
  // Names the tool and the turn's decision as the origin of a change, in the same form for
  // steering and interrupting.
  const source = ({ turn }: SteerwrightCall) => ({ via: 'tool', decision: turn.decision });
  return createCrewTools<SteerwrightCall>({
    async commission(input, { origin, took }) {
      const commissioned = await intake.commission(input, { origin: origin() });
      const { taskId, crewmate } = commissioned;
      const line = crewmate === 'queued' ? crewQueuedLine : crewStartedLine;
      // The new task becomes the message's work and is marked as started by it, which lets took
      // link the task to the card under which the message was typed. The captain's line depends on
      // whether the crewmate began or was queued.
      took({ kind: 'work', ref: taskId, work: [taskId], started: true, line: line({ title: input.title }) });
      return commissioned;
    },
    async steerCrewmate(reference, message, { mode, filesFrom }, call) {
      const task = tasks.graph.mustResolve(reference);
      const { id } = task;
      call.tie(id);
      // Without filesFrom this stays undefined and the message goes out as it is. Otherwise the
      // words about the handed files follow it after a blank line.
      const files = filesFrom && (await reportedFiles.handFiles(tasks.graph.mustResolve(filesFrom), task));
      // An answer can be expected only for a message that is current. Without one, the call goes
      // on as ordinary steering and the task counts as work.
      const asked = mode === 'expected' ? call.asks.current() : undefined;
      // The request's id isn't known yet, so the callback ties the message to the task a second
      // time, with that id, once the request is kept.
      const request = asked && { message: asked.id, kept: (requestId: string) => call.tie(id, requestId) };
      const options = { source: source(call), behind: true, request };
      const delivery = await steer.steerCrewmate(
        id,
        files ? `${message}\n\n${files}` : message,
        'steerwright',
        options,
      );
      // A message that waits for the crewmate's answer doesn't wait for its work.
      call.took({ kind: 'work', ref: id, work: asked ? [] : [id], delivered: true });
      broadcastEvent({ type: 'steerwright_emote', emote: 'nod', text: AUTOMATIC_EMOTE_WORDS.nod });
      // The nod goes out for any delivery, but the window shows the crewmate as reached only for
      // these two. Other results just go back to the caller.
      const reaches = delivery === 'mid-turn' || delivery === 'recorded-sending';
      if (reaches) broadcastEvent(reachedCrewmate(id, 'steered'));
      return delivery;
    },
    heldSteerText(reference) {
      const { id } = tasks.graph.mustResolve(reference);
      const hold = holds.laneHold(id);
      return hold && steer.heldSteerText(id, hold);
    },
    async interruptCrewmate(reference, { mode, closingSentence }, call) {
      const task = tasks.graph.mustResolve(reference);
      // Checked before the tie, so a closed task is neither interrupted nor linked to the message.
      refuseClosed(task);
      const { id } = task;
      call.tie(id);
      const by = { actor: 'steerwright', ...source(call) } as const;
      try {
        await sessions.interruptCrewmate(id, mode, by, closingSentence);
      } catch (error) {
        // A client says why it didn't stop in words that can hold what it was given.
        throw new Error(redactSecretWords(errorWords(error)));
      }
      call.took({ kind: 'work', ref: id, work: [id], delivered: true });
      // Only a cancel can leave a pull request behind with nobody at work on it, so just that mode
      // adds words about an open one.
      const pull = mode === 'cancel' ? openPullLabel(task.delivery) : undefined;
      return pull && leftPullWords(pull);
    },
    crewStatus: async (reference) => facts.crewStatus(reference),
    // Read anew at each question, because the turn may have heard more since the tools were built.
    isCaptainTurn: ({ turn }) => turn.heardByNow.length > 0,
    escalationEligible: (rejected) => intake.canEscalate(rejected),
    premiumCanServe: () => quotaGates.quotaGateCleared('bucket:premium'),
  });
}

/** The window shows that the steerwright's word or change reached a crewmate. */
export function reachedCrewmate(taskId: string, kind: string): ZwEvent {
  // Also exported for other tools, whose kind of change takes the place of "steered".
  return { type: 'task_event', taskId, kind, actor: 'steerwright', reached: true };
}

function refuseClosed(task: TaskRecord): void {
  if (isClosedTask(task)) throw new Error(`${taskHandle(task)} is closed already.`);
}
