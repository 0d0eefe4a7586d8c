import type { AgentSession } from '@earendil-works/pi-coding-agent';

type SessionRecord = Pick<AgentSession['sessionManager'], 'getBranch'>;
type Messages = AgentSession['messages'];

const PICTURES_GONE =
  'Pictures of the summarized messages are no longer here. Do not describe them from memory: ask for one again if it matters.';

/**
 * The step that a conversation with a server of the captain's own passes through before each request: once a summary took
 * the place of pictures, it says so. Otherwise the very same messages pass.
 */
export function customPictureContext(record: SessionRecord): (messages: Messages) => Messages {
  return (messages) =>
    hasLostPictures(record)
      ? messages.map((message) =>
          message.role === 'compactionSummary'
            ? { ...message, summary: `${message.summary}\n\n${PICTURES_GONE}` }
            : message,
        )
      : messages;
}

function hasLostPictures(record: SessionRecord): boolean {
  const branch = record.getBranch();
  const compaction = branch.findLast((entry) => entry.type === 'compaction');
  if (!compaction) return false;
  const kept = branch.findIndex(({ id }) => id === compaction.firstKeptEntryId);
  const summarized = branch.slice(0, kept === -1 ? branch.indexOf(compaction) : kept);
  return summarized.some(
    (entry) =>
      entry.type === 'message' &&
      'content' in entry.message &&
      Array.isArray(entry.message.content) &&
      entry.message.content.some((part) => part.type === 'image'),
  );
}
