import type { CrewLive } from '../../../shared/records/crewTranscript.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { redactObserveText } from '../../common/redactObserveText.ts';

/** The most characters that are held of what a crewmate writes between two calls. */
export const LIVE_TEXT_MAX = 16_000;

interface Held {
  readonly text: string;
  /** Its first line lost its beginning, by which a secret in it would be known. */
  readonly startsInLine: boolean;
}

/** What each crewmate is writing now. Once a call or the turn's end follows, its conversation has the words. */
export class CrewLiveText {
  readonly #held = new Map<string, Held>();

  apply(event: ZwEvent): void {
    switch (event.type) {
      case 'assistant_delta':
        this.#held.set(event.taskId, newestOf(this.#held.get(event.taskId), event.text));
        return;
      case 'tool_start':
      case 'tool_end':
      case 'turn_end':
      case 'turn_failed':
      case 'task_finished':
        this.#held.delete(event.taskId);
    }
  }

  read(taskId: string, since: number | null): CrewLive {
    const { text, startsInLine } = this.#held.get(taskId) ?? { text: '', startsInLine: false };
    const lineBreak = text.indexOf('\n');
    const whole = startsInLine ? (lineBreak === -1 ? '' : text.slice(lineBreak + 1)) : text;
    return { taskId, text: redactObserveText(whole), since };
  }
}

function newestOf(held: Held | undefined, added: string): Held {
  const text = (held?.text ?? '') + added;
  const cut = text.length - LIVE_TEXT_MAX;
  if (cut <= 0) return { text, startsInLine: held?.startsInLine ?? false };
  return { text: text.slice(cut), startsInLine: text[cut - 1] !== '\n' };
}
