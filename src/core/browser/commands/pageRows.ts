import { oneLine } from '../../../shared/common/oneLine.ts';
import type { RequestRow } from '../pageLog.ts';
import { clip } from '../pageNotices.ts';
import { passageOf } from '../reading/passage.ts';
import type { NamedElement } from '../refBook.ts';
import { READ_AGAIN } from './pageActions.ts';
import type { PageReading } from './pageReading.ts';
import { RefusedCommand } from './refusedCommand.ts';

const ROW_MAX = 500;

/** What the page asked of the network, and what came of it. */
export function networkRows({ entry, eyes }: PageReading): readonly string[] {
  return entry.log.requests.map(({ method, url, type, outcome }) =>
    clip(`- ${method} ${eyes.address(url)} (${type}; ${outcomeWords(outcome)})`, ROW_MAX),
  );
}

function outcomeWords(outcome: RequestRow['outcome']): string {
  if (outcome === undefined) return 'no answer yet';
  return typeof outcome === 'number' ? `status ${outcome}` : `failed: ${outcome}`;
}

export function consoleRows({ entry, eyes }: PageReading): readonly string[] {
  return entry.log.lines.map(({ level, text }) => clip(`- ${level}: ${eyes.words(text)}`, ROW_MAX));
}

/** One element's whole text. */
export function passageLines({ seen }: PageReading, { id, target, label }: NamedElement): readonly string[] {
  const node = seen.nodes.find((one) => (target === undefined ? one.id === id : one.target === target));
  if (!node) throw new RefusedCommand(`${label} is not on the page now. ${READ_AGAIN}`);
  const passage = passageOf(node);
  if (!passage) return [`Full text of ${label}`, '(value hidden)'];
  const { text, title, omitted } = passage;
  return [
    `Full text of ${label}`,
    text,
    ...(title === undefined ? [] : [`title: ${oneLine(title)}`]),
    ...(omitted === 0 ? [] : [`(${omitted} characters more are left out)`]),
  ];
}
