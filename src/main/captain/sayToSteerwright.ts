import type { CoreDispatch } from '../../core/dispatcher/dispatcher.ts';
import type { CoreEventBus } from '../../core/events.ts';
import type { AskReply } from '../../shared/records/ask.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CaptainAsk } from './captainRequest.ts';

export interface SaysToSteerwright {
  readonly request: CoreDispatch;
  readonly events: Pick<CoreEventBus, 'subscribe'>;
  /** What stands beside a message of the captain's by now. */
  readonly replyTo: (askId: string) => AskReply | null;
}

export interface SaidWords extends Omit<Extract<CaptainAsk, { command: 'say' }>, 'command' | 'task'> {
  readonly taskId?: string;
}

export interface LastTurnSaid {
  /** The words as they were sent. */
  readonly you: string;
  /** Nothing until the steerwright has answered. */
  readonly reply: Omit<ReplyLine, 'eligibility'> | null;
}

/** Sends the captain's words as the composer does, or as a reply under a card, and waits for the answer as long as is asked. */
export async function sayToSteerwright(
  { request, events, replyTo }: SaysToSteerwright,
  said: SaidWords,
  signal: AbortSignal,
): Promise<LastTurnSaid> {
  const { words, card, images = [], files = [], waitSeconds, taskId, project } = said;
  const more = { ...(images.length > 0 && { images }), ...(files.length > 0 && { files }) };
  let askId: string | undefined;
  let look = () => {};
  const end = events.subscribe((...push) => {
    if (push[0] !== 'amx:event') return;
    if (isTheirTurn(push[1], words)) askId ??= push[1].askId;
    // The steerwright's words of a turn come one by one; what ends it, and each reply, is told.
    if (push[1].type === 'steerwright_reply' || push[1].type === 'steerwright_state') look();
  });
  try {
    if (card !== undefined) await request('amx:cards:reply', [card, { text: words, ...more }]);
    else
      await request('amx:converse', [
        { text: words, ...more, ...(taskId && { taskId }), ...(project && { project }) },
      ]);
    const replied = () => (askId === undefined ? null : replyTo(askId));
    // What a crewmate answers stands on its card, and no message to the steerwright waits for it.
    if (waitSeconds === undefined || askId === undefined) return { you: words, reply: printed(replied()) };
    const { promise, resolve } = Promise.withResolvers<void>();
    look = () => {
      if (replied() !== null) resolve();
    };
    look();
    const timer = setTimeout(resolve, waitSeconds * 1_000);
    signal.addEventListener('abort', () => resolve(), { once: true });
    await promise;
    clearTimeout(timer);
    return { you: words, reply: printed(replied()) };
  } finally {
    end();
  }
}

function printed(reply: AskReply | null): LastTurnSaid['reply'] {
  if (!reply || 'withdrawn' in reply) return null;
  const { eligibility: _, ...line } = reply;
  return line;
}

function isTheirTurn(event: ZwEvent, words: string): event is Extract<ZwEvent, { type: 'user_turn' }> {
  return event.type === 'user_turn' && event.through !== undefined && event.text === words.trim();
}
