import { RESULT_WORDS } from '../../wakes/reports.ts';
import { joinBrief } from './briefSections.ts';

export interface BasisReport {
  /** The id of its line on the basis task's timeline. */
  readonly eventId: number;
  readonly text: string;
  /** Its typed result, if it has one. */
  readonly result?: unknown;
}

/** A task that was answered, as the work that builds on it is told of it. */
export interface BriefedBasis {
  readonly id: string;
  readonly key: string;
  readonly title: string;
  readonly userWords: string;
  /** All that it reported, the oldest first. */
  readonly reports: readonly BasisReport[];
  readonly card?:
    | {
        /** As it was shown, markup included. */
        readonly body: string;
        readonly pictures: readonly string[];
        readonly recordings: readonly string[];
        readonly thread: readonly { readonly who: string; readonly text: string }[];
      }
    | undefined;
}

/** A piece of a brief: words, or a report that is copied whole and stays known as the event of its task. */
export type BriefPart = string | { readonly taskId: string; readonly eventId: number; readonly text: string };

export function renderBasisSection(basis: BriefedBasis): string {
  return briefText(basisSectionParts(basis));
}

export function briefText(parts: readonly BriefPart[]): string {
  return parts.map((part) => (typeof part === 'string' ? part : part.text)).join('');
}

/** The section in its pieces, with the latest report before the earlier ones. */
export function basisSectionParts(basis: BriefedBasis): readonly BriefPart[] {
  const { id: taskId, key, title, userWords, reports, card } = basis;
  const copied = ({ eventId, text }: BasisReport) => ({ taskId, eventId, text });
  const latest = reports.at(-1);
  const earlier = reports.slice(0, -1);
  const asked = userWords && `The user's words that it was asked with:\n${userWords}`;
  return [
    joinBrief([`This task is grounded in ${key} "${title}".`, asked]),
    ...(latest
      ? ['\n\nIts report - the final answer it recorded:\n', copied(latest), resultWords(latest)]
      : []),
    ...(earlier.length > 0
      ? ['\n\nIts earlier reports in chronological order (history, not additional approval):']
      : []),
    ...earlier.flatMap((report) => [
      `\nReport event ${report.eventId}:\n`,
      copied(report),
      resultWords(report),
    ]),
    card ? `\n\n${cardWords(card)}` : '',
    '\n\nBuild on it rather than re-deriving it.',
  ].filter((part) => part !== '');
}

function resultWords({ result }: BasisReport): string {
  return result === undefined ? '' : `\n\n${RESULT_WORDS}\n${JSON.stringify(result)}`;
}

function cardWords({ body, pictures, recordings, thread }: NonNullable<BriefedBasis['card']>): string {
  const files = (paths: readonly string[], words: string) =>
    paths.length === 0 ? undefined : [words, ...paths.map((path) => `- ${path}`)].join('\n');
  return joinBrief([
    body && `Its card, as the user was shown it:\n${body}`,
    files(pictures, "The card's pictures; open them to see the design the captain saw:"),
    files(recordings, "The card's demo recordings; play them to see what the captain saw:"),
    thread.length === 0
      ? undefined
      : ["The card's thread, word for word:", ...thread.map(({ who, text }) => `- ${who}: ${text}`)].join(
          '\n',
        ),
  ]);
}
