import type { RequiredAction } from '../../shared/cards/card.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { hookAttribute, hookClass } from '../../shared/codeNames.ts';
import { parseUrl } from '../../shared/common/parseUrl.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { TaskService } from '../tasks/taskService.ts';

export interface SavedResets {
  /** The account's name as the captain knows it. */
  readonly account: string;
  readonly count: number;
  /** Where the provider's usage page is, for one that has it. */
  readonly usagePage?: string | undefined;
}

/** Names the task that something was filed from: by its key, or by its id when it has none. */
// Waits for its first caller.
export function requiredActionProvenance(tasks: Pick<TaskService, 'get'>): {
  readonly filedFrom: (sourceId: string) => string;
} {
  return {
    filedFrom(sourceId) {
      const task = tasks.get(sourceId);
      return task ? taskHandle(task) : sourceId;
    },
  };
}

/** Where a requirement came from and who corrected its words, as a paragraph of a card; nothing without either. */
// Waits for its first caller.
export function provenanceLines(
  filedFrom: string | undefined,
  corrections: NonNullable<RequiredAction['corrections']> = [],
): string {
  const lines = [
    ...(filedFrom === undefined ? [] : [saidMark(said('cardFiledFrom', { task: filedFrom }))]),
    ...corrections.map(({ label, reason }) => saidMark(said('cardCorrectedBy', { who: label, reason }))),
  ];
  if (lines.length === 0) return '';
  return `<p class="${hookClass('muted')}" ${hookAttribute('provenance')}>${lines.join('<br>')}</p>`;
}

/** What a paused seat's card says of the account's saved resets, with the way to use one. */
export function savedResetsWords(
  { account, count, usagePage }: SavedResets,
  labels: readonly string[] = [],
): string {
  const site = usagePage === undefined ? undefined : parseUrl(usagePage)?.hostname;
  if (usagePage === undefined || site === undefined || count < 1) return '';
  const link = saidMark(
    said('cardSavedResetsOpenPage', { site }),
    'a',
    `href="${escapeCardText(usagePage)}"`,
  );
  const marked = [
    saidMark(said('cardUseSavedReset'), 'strong'),
    ...labels.map((label) => `<strong>${escapeCardText(label)}</strong>`),
  ];
  return [saidMark(said('cardSavedResets', { account, count })), link, ...marked].join(' ');
}
