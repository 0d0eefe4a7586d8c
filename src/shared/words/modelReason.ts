import { z } from 'zod';
import {
  modelReasonAsked,
  modelReasonBuilding,
  modelReasonChore,
  modelReasonFallback,
  modelReasonFixing,
  modelReasonKind,
  modelReasonLookingUp,
  modelReasonNamed,
  modelReasonNamedGone,
  modelReasonOperation,
  modelReasonResearch,
  modelReasonRetry,
  modelReasonUnclear,
} from '../i18n/messages.ts';
import { INTELLIGENCE_LEVELS } from '../records/workShape.ts';
import { levelName } from './levelWords.ts';

/** Why a task runs on its model, as far as the routing decision recorded it. */
export const modelReasonSchema = z.object({
  /** The rule that chose, such as "R6". */
  rule: z.string(),
  /** The level that the rule asked for, and the one that served. */
  asked: z.enum(INTELLIGENCE_LEVELS),
  served: z.enum(INTELLIGENCE_LEVELS),
  /** The kind of work that the rule read. */
  kind: z.string().optional(),
  /** The key of the task that a fix builds on. */
  basis: z.string().optional(),
  /** The model that was named for the work served it. */
  named: z.literal(true).optional(),
});
export type ModelReason = z.infer<typeof modelReasonSchema>;

/** The reason in one line. */
export function modelReasonLine({ rule, kind, basis, named }: ModelReason): string {
  switch (rule) {
    case 'R0':
      return named ? modelReasonNamed() : modelReasonNamedGone();
    case 'R1a':
      return modelReasonAsked();
    case 'R1b':
      return modelReasonRetry();
    case 'R2':
      return modelReasonResearch();
    case 'R3':
      return modelReasonBuilding();
    case 'R6':
      return basis === undefined ? modelReasonKind() : modelReasonFixing({ key: basis });
    case 'R8':
      return modelReasonUnclear();
    case 'R10':
      return modelReasonLookingUp();
    case 'R12':
      return modelReasonOperation();
    default:
      return kind === 'chore' ? modelReasonChore() : modelReasonKind();
  }
}

/** The reason as a note under the model, which also says when another level had to serve. */
export function modelFootnote(reason: ModelReason): string {
  const line = modelReasonLine(reason);
  if (reason.named || reason.asked === reason.served) return line;
  return modelReasonFallback({
    reason: line,
    asked: levelName(reason.asked),
    served: levelName(reason.served),
  });
}
