import { conversationOf } from '../../shared/records/taskSession.ts';
import { ConversationReadings } from '../tasks/transcript/conversationReadings.ts';
import type { KeptSessions } from '../tasks/transcript/keptSessions.ts';
import { type Observed, type ObservedLine, observedLines } from './observedLines.ts';
import { parseClaudeTranscript } from './parseClaudeTranscript.ts';
import { parseSessionJsonl } from './parseSessionJsonl.ts';
import { newTranscript, type Transcript } from './transcript.ts';

/** What a session's conversations were read into, and up to now. */
export interface Seen {
  readonly transcript: Transcript;
  readonly conversations: Set<string>;
  chars: number;
  isShortened: boolean;
}

/** The newest of them are shown: each new line hands all of them over again. */
const SHOWN_CHARS = 2 * 1024 * 1024;

/** The conversations of agents, read on from where the last look ended, without anything secret. */
export class SessionReadings {
  readonly #readings: ConversationReadings<Seen, ObservedLine, Observed>;

  constructor(kept: Pick<KeptSessions, 'filesOf'>) {
    this.#readings = new ConversationReadings(
      observedLines(kept),
      (seen: Seen, { dialect, text }: ObservedLine, conversation) => {
        seen.conversations.add(conversation);
        const before = seen.transcript.turns.length;
        const parse = dialect === 'claude' ? parseClaudeTranscript : parseSessionJsonl;
        parse(text, seen.transcript);
        for (const turn of seen.transcript.turns.slice(before)) seen.chars += turn.text.length;
        forgetOldest(seen);
      },
    );
  }

  read(observed: Observed): Promise<Seen> {
    const begin = (): Seen => ({
      transcript: newTranscript(),
      conversations: new Set(),
      chars: 0,
      isShortened: false,
    });
    const isSame = (seen: Seen) => {
      // The steerwright's next conversation stands in another file.
      if ('task' in observed || observed.file === undefined) return true;
      return seen.conversations.size === 0 || seen.conversations.has(conversationOf(observed.file));
    };
    return this.#readings.read(observed, { begin, goesOn: isSame, answer: (seen) => seen });
  }
}

function forgetOldest(seen: Seen): void {
  const { transcript } = seen;
  if (seen.chars <= SHOWN_CHARS) return;
  let gone = 0;
  while (seen.chars > SHOWN_CHARS && gone < transcript.turns.length - 1) {
    seen.chars -= transcript.turns[gone]?.text.length ?? 0;
    gone += 1;
  }
  transcript.turns.splice(0, gone);
  seen.isShortened = true;
}
