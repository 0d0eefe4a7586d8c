import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { CrewLine, CrewPage } from '../../../shared/records/crewTranscript.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { onResync } from '../state/home/resyncReads.ts';
import { newerThan, withNewest, withOlder } from './crewPages.ts';
import { paced } from './paced.ts';

/** How long a read rests before the next. */
const REST_MS = 150;
/** A client may write down what was said only after it has told that its turn is over. */
const WRITTEN_LATE_MS = 1_500;

export interface CrewmateApi extends Pick<SteerwrightApi, 'on'> {
  readonly tasks: Pick<SteerwrightApi['tasks'], 'liveText' | 'transcript'>;
}

export interface CrewConversation {
  readonly lines: readonly CrewLine[];
  /** Earlier lines remain to be read. */
  readonly more: boolean;
  /** What the crewmate is writing now. */
  readonly live: string;
  /** The first read has ended, one way or the other. */
  readonly isRead: boolean;
  readonly failed: boolean;
}

export const UNREAD: CrewConversation = { lines: [], more: false, live: '', isRead: false, failed: false };

export interface CrewmateReader {
  /** Settles once everything is read that was there when it was called. */
  readonly look: () => Promise<void>;
  readonly readOlder: () => Promise<void>;
  /** Looks again whenever the crewmate does something, until the returned function is called. */
  readonly follow: () => () => void;
}

/** Reads a crewmate's conversation from its newest end, and tells of each change. */
export function readCrewmate(
  taskId: string,
  api: CrewmateApi,
  tell: (conversation: CrewConversation) => void,
): CrewmateReader {
  let page: CrewPage | undefined;
  let live = '';
  let failed = false;
  let asked = 0;
  let taken = 0;
  let isReadingOlder = false;
  const told = () =>
    tell({
      lines: page?.lines ?? [],
      more: typeof page?.after === 'string',
      live,
      isRead: page !== undefined || failed,
      failed: failed && page === undefined,
    });

  const readLive = async () => {
    asked += 1;
    const answer = await api.tasks.liveText(taskId, asked).catch(() => undefined);
    const since = answer?.since ?? 0;
    if (!answer || since < taken) return undefined;
    taken = since;
    return answer.text;
  };
  const look = paced(async () => {
    // What was written to its end in between stands in both, and is drawn once.
    const text = await readLive();
    const newest = await api.tasks.transcript(taskId, newerThan(page)).catch(() => undefined);
    failed = newest === undefined;
    if (newest) page = withNewest(page, newest);
    if (text !== undefined) live = text;
    told();
  }, REST_MS);
  const lookAtWords = paced(async () => {
    const text = await readLive();
    // Until the conversation has what was said, the words stay.
    if (!text || text === live) return;
    live = text;
    told();
  }, REST_MS);

  return {
    look,
    async readOlder() {
      const before = page?.lines[0]?.id;
      if (before === undefined || page?.after === null || isReadingOlder) return;
      isReadingOlder = true;
      const older = await api.tasks.transcript(taskId, { before }).catch(() => undefined);
      isReadingOlder = false;
      if (!older || !page) return;
      page = withOlder(page, older, before);
      told();
    },
    follow() {
      let late: ReturnType<typeof setTimeout> | undefined;
      const hear = (event: ZwEvent) => {
        if (!('taskId' in event) || event.taskId !== taskId || event.type === 'thinking_delta') return;
        if (event.type === 'assistant_delta') {
          void lookAtWords();
          return;
        }
        void look();
        clearTimeout(late);
        late = setTimeout(look, WRITTEN_LATE_MS);
      };
      const ends = [api.on(hear), onResync(look)];
      void look();
      return () => {
        clearTimeout(late);
        for (const end of ends) end();
      };
    },
  };
}
