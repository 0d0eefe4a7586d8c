import { excerptFenced } from '../../../shared/outsideWords.ts';
import type { CrewStatus } from '../../crew/facts.ts';
import type { FactRow } from './facts.ts';

/** The most of a report that a row tells; the tasks query has the whole. */
const REPORT_LIMIT = 200;

/** The started tasks as a turn tells them. What changes with every step of a crewmate is left out. */
export function crewFacts(crew: readonly CrewStatus[]): ReadonlyMap<string, FactRow> {
  return new Map(
    crew
      .filter(({ crewmate }) => crewmate !== undefined)
      .map(({ taskId, key, title, status, crewmate = '', model, branch, repoName, lastReport }) => {
        const row = {
          task_id: taskId,
          key,
          title,
          status,
          crewmate,
          ...(model && { model }),
          ...(branch && { branch }),
          ...(repoName && { project: repoName }),
          ...(lastReport && { last_report: excerptFenced(lastReport, REPORT_LIMIT) }),
        };
        return [taskId, row];
      }),
  );
}
