import {
  blocksOf,
  CLIENT_INTERRUPT_NOTICE,
  parseEntry,
  type SessionEntry,
} from '../../session/records/sessionFile.ts';

/**
 * Where a conversation goes on when nobody answered its last prompts, by the client's own record of it: behind the entry
 * with this id, or with null from nothing. Undefined when it goes on as it is. `givenUp` names prompts that were
 * interrupted only because they failed.
 */
export function answeredEnd(transcript: string, givenUp: ReadonlySet<string>): string | null | undefined {
  const lines = transcript.split('\n');
  let end: string | null | undefined;
  /** The entry that the chain goes on with; at first whichever comes last. */
  let next: unknown;
  let isInterrupted = false;
  for (const line of lines.reverse()) {
    if (next === null) break;
    const entry = parseEntry(line);
    if (typeof entry?.uuid !== 'string' || entry.isSidechain === true) continue;
    if (next !== undefined && entry.uuid !== next) continue;
    next = entry.parentUuid ?? null;
    if (isPrompt(entry)) {
      if (isInterrupted && !givenUp.has(entry.uuid)) return end;
      end = typeof entry.parentUuid === 'string' ? entry.parentUuid : null;
      isInterrupted = false;
    } else if (isInterruption(entry)) isInterrupted = true;
    else if (saysSomething(entry)) return end;
  }
  return end;
}

/** The app's own words, and none that the client writes in the person's name. */
function isPrompt(entry: SessionEntry): boolean {
  return (
    entry.type === 'user' &&
    entry.origin === undefined &&
    entry.isMeta !== true &&
    entry.isCompactSummary !== true &&
    !isInterruption(entry) &&
    !blocksOf(entry).some(({ type }) => type === 'tool_result')
  );
}

function isInterruption(entry: SessionEntry): boolean {
  const [first] = blocksOf(entry);
  return entry.type === 'user' && first?.text === CLIENT_INTERRUPT_NOTICE;
}

/** An answer, a call's result or a notice. The client also notes why an answer failed, in the model's name. */
function saysSomething({ type, isApiErrorMessage }: SessionEntry): boolean {
  return type === 'user' || (type === 'assistant' && isApiErrorMessage !== true);
}
