/*
 * Compares the level that was served with the one asked for and, when it is lower, picks one of
 * three messages. A signed-out provider is named first; otherwise the wording depends on whether
 * the work is placed.
 */
import {
  crewLowerLevel,
  crewLowerLevelEmpty,
  crewLowerLevelSignedOut,
  crewTaskHigh,
  crewTaskLow,
  crewTaskMedium,
  crewTaskPremium,
} from '../../../shared/i18n/messages.ts';
import { providerOf } from '../../../shared/providers.ts';
import { INTELLIGENCE_LEVELS, type IntelligenceLevel } from '../../../shared/records/workShape.ts';
import { levelName } from '../../../shared/words/levelWords.ts';
import type { RouteResult } from '../../routing/routing.ts';

const TASKS = {
  low: crewTaskLow,
  medium: crewTaskMedium,
  high: crewTaskHigh,
  premium: crewTaskPremium,
} as const satisfies Readonly<Record<IntelligenceLevel, () => string>>;

/** Tells the captain that work got a model for easier tasks, and why; nothing when it got what it asks for or more. */
export function lowerLevelLine(
  title: string,
  { bucket, servedBucket, withheld }: Pick<RouteResult, 'bucket' | 'servedBucket' | 'withheld'>,
  isPlaced: boolean,
): string | undefined {
  // Relies on the list running from weakest to strongest: high served as medium goes on, while
  // high served as premium ends here.
  if (INTELLIGENCE_LEVELS.indexOf(servedBucket) >= INTELLIGENCE_LEVELS.indexOf(bucket)) return undefined;
  const fills = { title, task: TASKS[bucket](), served: levelName(servedBucket), asked: levelName(bucket) };
  // The provider's id stands in where no name is found.
  if (withheld?.reason === 'signed_out') {
    const provider = providerOf(withheld.provider)?.name ?? withheld.provider;
    return crewLowerLevelSignedOut({ ...fills, provider });
  }
  return isPlaced ? crewLowerLevel(fills) : crewLowerLevelEmpty(fills);
}
