import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Cleaned, DueWords } from '../../../shared/link/outsideWords.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { cleanSavedWords, StillWrittenError } from './cleanSavedWords.ts';

/** What is kept of one agent's conversations. */
export interface ConversationPlaces {
  /** Where the conversations themselves lie, each under its id. */
  readonly conversations: string;
  /** All that is looked through; none lies in another. */
  readonly folders: readonly string[];
  /** Conversations of the same agent that may lie there no longer. */
  readonly known?: readonly string[];
  /** The files that came from elsewhere, where they go with this. */
  readonly handedOver?: string;
}

/** Another program that keeps conversations too, by their ids. */
export interface KeepsConversations {
  readonly keptOf: (sessionIds: readonly string[]) => Promise<readonly string[]>;
}

const SESSION_FILE = /^(.+?)(?:\.served)?\.jsonl$/;

/** Takes what is due out of everything that is kept of an agent's conversations, none of which may be open. */
export async function cleanConversation(
  { conversations, folders, known = [], handedOver }: ConversationPlaces,
  due: DueWords,
  client: KeepsConversations,
): Promise<Cleaned> {
  const found = await conversationsIn(conversations);
  const ids = [...new Set([...known, ...(found ?? [])])];
  try {
    // What another program keeps comes first: one that still writes there leaves the copies of it as they are, which go on only
    // as long as they begin like it.
    const isChanged = await cleanSavedWords([...(await client.keptOf(ids)), ...folders], due);
    if (handedOver !== undefined) {
      for (const name of due.files) await rm(join(handedOver, name), { force: true });
    }
    if (isChanged) return 'changed';
    return found === undefined ? 'gone' : 'unchanged';
  } catch (error) {
    if (error instanceof StillWrittenError) return 'waiting';
    throw error;
  }
}

/** The ids of the conversations that lie in a folder; nothing where that is gone. */
export async function conversationsIn(folder: string): Promise<readonly string[] | undefined> {
  const names = await unlessMissing(readdir(folder));
  return names && [...new Set(names.flatMap((name) => SESSION_FILE.exec(name)?.[1] ?? []))];
}
