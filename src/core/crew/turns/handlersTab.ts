/*
 * Answers the requests that a crewmate's tab sends. Reads go straight to CrewmateTab, while
 * steering and interrupting first resolve the reference and refuse a task that is unknown or
 * closed. Text that is a feedback request takes another way, to the steerwright instead of the
 * crewmate. Refusals, and an interrupt that fails, come back as ok: false with words to show.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  cardCrewmateGone,
  cardWriterCrewmate,
  crewmateSteerwrightHasIt,
} from '../../../shared/i18n/messages.ts';
import type { TurnImage } from '../../../shared/records/attachment.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import { CREWMATE_TAB_VIA } from '../../../shared/records/taskEvent.ts';
import { isFeedbackRequest } from '../../../shared/words/feedbackRequest.ts';
import { type PreparedTurn, prepareComposerTurn } from '../../attachments/composerTurn.ts';
import type { OverflowFiles } from '../../attachments/overflow.ts';
import { toldInCrewmateTabLine } from '../../cards/feedLines.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { handlers } from '../../dispatcher/handlers.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewConversations, CrewSteering } from '../crewCore.ts';
import type { CrewmateTab } from './crewmateTab.ts';

export interface CrewmateTabServices {
  readonly crewmateTab: CrewmateTab;
  readonly tasks: Pick<TaskService, 'resolve'>;
  readonly supervisor: {
    readonly members: {
      readonly steer: Pick<CrewSteering, 'steerFromCrewmateTab'>;
      readonly sessions: Pick<CrewConversations, 'interruptCrewmate'>;
    };
  };
  /**
   * The promise is awaited before the tab is told that the steerwright has the message, so a
   * rejection here fails the request.
   */
  readonly steerwright: { converse(message: PreparedTurn): Promise<void> };
  readonly overflow: Pick<OverflowFiles, 'overflowFilePath'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

export function crewmateTabHandlers(services: CrewmateTabServices) {
  const { crewmateTab, tasks, supervisor } = services;
  return handlers({
    'amx:tasks:transcript': (task, asked) => crewmateTab.page(task, asked ?? undefined),
    'amx:tasks:live-text': (task, since) => crewmateTab.live(task, since),
    'amx:tasks:call': (task, ref) => crewmateTab.call(task, ref),
    'amx:task:steer': (task, text, more) => steer(services, task, text, more?.images ?? []),
    async 'amx:task:interrupt'(reference) {
      const task = tasks.resolve(reference);
      if (task === undefined || isClosedTask(task)) return { ok: false, text: cardCrewmateGone() };
      const source = { actor: 'captain', via: CREWMATE_TAB_VIA, decision: null } as const;
      try {
        // In this mode interruptCrewmate passes a failed stop on as an error, and the catch below
        // turns it into an answer for the tab.
        await supervisor.members.sessions.interruptCrewmate(task.id, 'interrupt', source);
        return { ok: true };
      } catch (error) {
        // The error's words may come from a client, so secrets are taken out before they are
        // shown.
        return { ok: false, text: redactSecretWords(errorWords(error)) };
      }
    },
  });
}

async function steer(
  { tasks, supervisor, steerwright, overflow, broadcastEvent }: CrewmateTabServices,
  reference: string,
  text: string,
  images: readonly TurnImage[],
): Promise<{ ok: boolean; text?: string }> {
  const task = tasks.resolve(reference);
  // Asked before the check for a closed task, so feedback gets through from the tab of a finished
  // or unknown task too.
  if (isFeedbackRequest(text)) {
    // The task's id goes along only if the reference resolved; otherwise the turn has no taskId at
    // all.
    const turn = { text, images: [...images], ...(task && { taskId: task.id }) };
    await steerwright.converse(prepareComposerTurn(turn, overflow));
    return { ok: true, text: crewmateSteerwrightHasIt() };
  }
  // Nothing is sent and no note goes out for a task that can't hear any more.
  if (task === undefined || isClosedTask(task)) return { ok: false, text: cardCrewmateGone() };
  const answer = await supervisor.members.steer.steerFromCrewmateTab(task.id, text, images);
  // The note is broadcast only once the message was accepted; a refusal goes back to the tab
  // alone, in the answer.
  if (answer.ok) {
    // A task without an assignee gets the general word for a crewmate in place of a name.
    const told = toldInCrewmateTabLine(task.assignee ?? cardWriterCrewmate(), task.title);
    broadcastEvent({ type: 'steerwright_note', text: told, taskId: task.id });
  }
  return answer;
}
