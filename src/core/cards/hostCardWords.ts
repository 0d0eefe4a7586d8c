import { escapeCardText } from '../../shared/cards/text.ts';
import { parseUrl } from '../../shared/common/parseUrl.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';

export interface SavedResets {
  /** The account's name as the captain knows it. */
  readonly account: string;
  readonly count: number;
  /** Where the provider's usage page is, for one that has it. */
  readonly usagePage?: string | undefined;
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
