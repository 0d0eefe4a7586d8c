import { excerpt } from '../common/cutText.ts';

/** The sections that a crewmate's report is written under, in their order. */
export const EVIDENCE_HEADINGS = ['Intent', 'What changed', 'Verified', 'Risk', 'Not done'] as const;
export type EvidenceHeading = (typeof EVIDENCE_HEADINGS)[number];

/** The most characters of a report that an Activity line shows. */
export const FEED_REPORT_LIMIT = 200;

/** The heading that a line opens, with the words that follow it there. */
export function evidenceHeadingOf(line: string): { heading: EvidenceHeading; rest: string } | undefined {
  const text = line.trim().replace(/^[#>\-*_ ]+/, '');
  for (const heading of EVIDENCE_HEADINGS) {
    if (!text.toLowerCase().startsWith(heading.toLowerCase())) continue;
    const after = text
      .slice(heading.length)
      .replace(/^[*_`]+/, '')
      .trimStart();
    if (after === '' || after.startsWith(':')) {
      return { heading, rest: after.replace(/^:[*_`]*/, '').trim() };
    }
  }
  return undefined;
}

/** A report from past its Intent section, which says what was asked rather than what was done. */
export function withoutIntentLead(report: string): string {
  const lines = report.split(/\r?\n/);
  const first = lines.findIndex((line) => line.trim() !== '');
  const intent = evidenceHeadingOf(lines[first] ?? '');
  if (intent?.heading !== 'Intent') return report;
  for (const [index, line] of lines.entries()) {
    const next = index > first ? evidenceHeadingOf(line) : undefined;
    if (next) return [next.rest, ...lines.slice(index + 1)].join('\n');
  }
  return [intent.rest, ...lines.slice(first + 1)].join('\n');
}

/**
 * A report in one sentence: its own summary, else the first of what it says changed, else its first. A summary that repeats
 * what was asked says nothing of the work.
 */
export function reportHeadline(report: string, summary?: string | null): string {
  if (summary?.trim() && evidenceHeadingOf(summary.split('\n', 1)[0] ?? '')?.heading !== 'Intent') {
    return summary;
  }
  const text = firstBlockOf(sectionOf(report, 'What changed') || withoutIntentLead(report));
  return /^.*?\.(?= |$)/.exec(text)?.[0] ?? text;
}

const HEADING = /^\s*#+\s+/;
const LIST_ITEM = /^\s*(?:[-*+]|\d+[.)])\s+/;

/** The first paragraph or list item in one line, without its mark. */
function firstBlockOf(text: string): string {
  const lines = text.split(/\r?\n/).filter((line) => !HEADING.test(line));
  const from = lines.findIndex((line) => line.trim() !== '');
  if (from === -1) return text.replace(HEADING, '').trim();
  const next = lines.findIndex((line, index) => index > from && (line.trim() === '' || LIST_ITEM.test(line)));
  const block = lines.slice(from, next === -1 ? undefined : next).join(' ');
  return block.replace(LIST_ITEM, '').replace(/\s+/g, ' ').trim();
}

/** What stands under a heading, up to the next one; nothing where the report has no such section. */
function sectionOf(report: string, wanted: EvidenceHeading): string {
  const lines = report.split(/\r?\n/);
  const headings = lines.map(evidenceHeadingOf);
  const from = headings.findIndex((heading) => heading?.heading === wanted);
  if (from === -1) return '';
  const next = headings.findIndex((heading, index) => index > from && heading !== undefined);
  const under = lines.slice(from + 1, next === -1 ? undefined : next);
  return [headings[from]?.rest, ...under].join('\n').trim();
}

/** A report's first sentence, or as much of it as fits. */
export function reportSummary(report: string, limit: number = FEED_REPORT_LIMIT): string {
  const text = withoutIntentLead(report).replace(/\s+/g, ' ').trim();
  const sentence = /^.*?[.!?](?=\s|$)/.exec(text)?.[0] ?? text;
  return excerpt(sentence, limit);
}
