import { type BriefedWork, joinBrief, workLines } from './briefSections.ts';

/** Work that a crewmate found while it worked on another task. */
export interface BriefedFollowup extends BriefedWork {
  readonly goal: string;
  readonly why: string;
  /** Such as "crewmate 1". */
  readonly filedBy: string;
  readonly origin: { readonly key: string; readonly title: string };
}

export function renderFollowupBrief({ goal, why, filedBy, origin, ...work }: BriefedFollowup): string {
  return joinBrief([
    `Goal: ${goal}`,
    `Filed by ${filedBy} while working on ${origin.key} "${origin.title}". Why, in its words:\n${why}`,
    originReadLine(origin.key),
    workLines(work),
  ]);
}

/**
 * The follow-up's brief without the line of the filing that points to its origin. What stands last before the delivery is
 * the filing's own, so a line like it that the crewmate quotes in its reasons stays.
 */
export function withoutOriginReadLine(brief: string, originKey: string): string {
  const line = `\n\n${originReadLine(originKey)}\n\n`;
  const at = brief.lastIndexOf(line);
  if (at < 0 || at + line.length !== deliveryAt(brief)) return brief;
  return `${brief.slice(0, at)}\n\n${brief.slice(at + line.length)}`;
}

/** The follow-up's brief with how it is handed over as that was decided since. */
export function withWorkLines(brief: string, work: BriefedWork): string {
  const at = deliveryAt(brief);
  return at < 0 ? brief : brief.slice(0, at) + workLines(work);
}

/** Opens what a follow-up is told of the task that it was found on. */
export const FOLLOWUP_PROVENANCE_OPENING =
  'Where this task was found, for you to know. It was not written for this task, so the goal decides.';

/** What the origin found out: where the work comes from, which the captain never agreed to as what to build. */
export function renderProvenanceSection(origin: {
  readonly key: string;
  readonly title: string;
  readonly report: string;
}): string {
  const { key, title, report } = origin;
  return `${FOLLOWUP_PROVENANCE_OPENING}\nRecorded origin ${key} "${title}". Its report:\n${report}`;
}

function originReadLine(key: string): string {
  return `Read the origin's report and card with the tasks query (${key}) before continuing.`;
}

/** Where the closing part of a brief begins that names its delivery; below 0 for a brief without one. */
function deliveryAt(brief: string): number {
  const at = brief.lastIndexOf('\n\nDelivery: ');
  return at < 0 ? at : at + 2;
}
