import type { IntelligenceLevel, WorkShape } from '../../shared/records/workShape.ts';

/** The kinds of work that a classifier may name. A review is known only to whoever files it. */
export const CLASSIFIABLE_KINDS = [
  'plan',
  'research',
  'retrieval',
  'reproduce',
  'implement',
  'fix',
  'chore',
] as const;
export type ClassifiableKind = (typeof CLASSIFIABLE_KINDS)[number];

/** The level that work asks for, and the rule that says so. */
export type Tier =
  /** The captain named the model, so no level is asked for. */
  | { readonly rule: 'R0'; readonly pin: string; readonly bucket?: undefined }
  | { readonly rule: string; readonly bucket: IntelligenceLevel; readonly pin?: undefined };

/**
 * How strong a model the work gets: the first rule that applies decides. Only the captain's own ask and a retry of work
 * that failed reach the premium level, never a kind of work or a script.
 */
export function tierFor(shape: WorkShape): Tier {
  const { override_model_id: pin, premium_ask, escalation, program_part: part, deliverable } = shape;
  if (pin) return { rule: 'R0', pin };
  if (premium_ask) return { rule: 'R1a', bucket: 'premium' };
  if (escalation) return { rule: 'R1b', bucket: escalation.floor };
  if (part?.intelligence && part.intelligence !== 'premium') {
    return { rule: 'R11', bucket: part.intelligence };
  }
  if (deliverable === 'operation') return { rule: 'R12', bucket: 'medium' };
  return tierOfKind(shape);
}

/** Work that rests on a verified basis needs less; what has to find its own way needs more. */
function tierOfKind({ kind, basis, basis_verified: isVerified }: WorkShape): Tier {
  switch (kind) {
    case 'research':
      return { rule: 'R2', bucket: 'high' };
    case 'implement':
      return basis && !isVerified ? { rule: 'R3', bucket: 'high' } : { rule: 'R4', bucket: 'medium' };
    case 'plan':
    case 'reproduce':
      return { rule: 'R5', bucket: 'high' };
    case 'fix':
      return basis && isVerified ? { rule: 'R6', bucket: 'medium' } : { rule: 'R7', bucket: 'high' };
    case 'chore':
      return { rule: 'R9', bucket: 'low' };
    case 'retrieval':
      return { rule: 'R10', bucket: 'low' };
    case 'review':
      return { rule: 'R13', bucket: 'high' };
    default:
      return { rule: 'R8', bucket: 'high' };
  }
}

/** How often a line of retries may go up a level. */
const MOST_ESCALATIONS = 2;

const ONE_UP = { low: 'medium', medium: 'high', high: 'premium' } as const;

export type Escalation =
  | { readonly floor: IntelligenceLevel; readonly attempt: number }
  /** Why there is none, in a sentence. */
  | { readonly refused: string };

/** The level that a retry may not go below, from the one that the failed attempt ran at. */
export function escalationFloor(ranAt: IntelligenceLevel, attempt: number): Escalation {
  if (ranAt === 'premium') return { refused: 'nothing routes above premium' };
  if (attempt > MOST_ESCALATIONS) {
    return { refused: `this lineage already used its ${MOST_ESCALATIONS} escalations` };
  }
  return { floor: ONE_UP[ranAt], attempt };
}
