/*
 * Turns one runtime event into the session events it stands for, in the order they are to be told,
 * or into none. It keeps no state between calls: the task's id and the provider come from the
 * caller. A switch on the event's type answers the simple cases itself and hands streamed text,
 * the end of a shortening and the end of an answer to helpers. A shortening is told as a tool
 * call, so it has a start and an end like any other.
 */
import type { AgentSessionEvent } from '@earendil-works/pi-coding-agent';
import { compactionCall } from '../session/compaction.ts';
import type { SessionEvent } from '../session/contract.ts';
import { usageFromMessage } from './usage.ts';

/**
 * What the runtime tells of a session, in the words that both runtimes share. A failed answer gives
 * "turn_failed" before its "turn_end"; whether the turn failed with it is the session's to say.
 */
export function zwEventsFromPiEvent(
  event: AgentSessionEvent,
  taskId: string,
  /** Whose counts the summary of a shortened conversation has. */
  provider = '',
): readonly SessionEvent[] {
  switch (event.type) {
    case 'message_start':
      // Messages of other roles start too, but only the assistant's stands for a request to the
      // model.
      return event.message.role === 'assistant' ? [{ type: 'request_started' }] : [];
    case 'message_update':
      return streamedWords(event.assistantMessageEvent, taskId);
    case 'tool_execution_start': {
      const { toolCallId: callId, toolName } = event;
      return [{ type: 'tool_start', taskId, callId, toolName }];
    }
    case 'tool_execution_end': {
      const { toolCallId: callId, toolName, isError } = event;
      return [{ type: 'tool_end', taskId, callId, toolName, isError }];
    }
    case 'compaction_start':
      // Start and end both take their ids from `compactionCall`, which is what lets the two be
      // paired.
      return [{ type: 'tool_start', ...compactionCall(taskId) }];
    case 'compaction_end':
      return compactionEnd(event, taskId, provider);
    case 'turn_end':
      return event.message.role === 'assistant' ? answerEnd(event.message, taskId) : [];
    default:
      return [];
  }
}

type EventOf<Type extends AgentSessionEvent['type']> = Extract<AgentSessionEvent, { type: Type }>;
type FinishedAnswer = Extract<EventOf<'turn_end'>['message'], { role: 'assistant' }>;

function streamedWords(
  event: EventOf<'message_update'>['assistantMessageEvent'],
  taskId: string,
): readonly SessionEvent[] {
  if (event.type === 'text_delta') return [{ type: 'assistant_delta', taskId, text: event.delta }];
  if (event.type === 'thinking_delta') return [{ type: 'thinking_delta', taskId, text: event.delta }];
  // Other pieces of the stream carry no words to show and are dropped.
  return [];
}

function compactionEnd(
  event: EventOf<'compaction_end'>,
  taskId: string,
  provider: string,
): readonly SessionEvent[] {
  const { result, aborted, errorMessage, willRetry } = event;
  const isError = aborted || errorMessage !== undefined;
  // A summary comes without a message of its own, so the few fields that counting needs are put
  // together here, with the caller's provider.
  const usage = result?.usage && usageFromMessage({ provider, stopReason: 'stop', usage: result.usage });
  const end: SessionEvent = {
    type: 'tool_end',
    ...compactionCall(taskId),
    isError,
    ...(usage === undefined ? {} : { usage }),
  };
  // After an abort or an error the conversation was not shortened, so only the call's end is told.
  if (isError) return [end];
  return [end, { type: 'context_compacted', ...(willRetry ? { turn: 'goes-on' } : {}) }];
}

function answerEnd(message: FinishedAnswer, taskId: string): readonly SessionEvent[] {
  const usage = usageFromMessage(message);
  const end: SessionEvent = { type: 'turn_end', taskId, ...(usage === undefined ? {} : { usage }) };
  if (message.stopReason !== 'error') return [end];
  // `||` rather than `??`, so an empty error message also gets the fallback words.
  return [{ type: 'turn_failed', taskId, error: message.errorMessage || 'The model gave no answer.' }, end];
}
