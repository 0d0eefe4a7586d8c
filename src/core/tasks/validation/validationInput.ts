import { z } from 'zod';
import {
  REVIEW_VERDICTS,
  reviewFindingSchema,
  validationCheckSchema,
  validationRequestSchema,
  validationScenarioSchema,
} from '../../../shared/records/liveValidation.ts';

const words = z.string().trim().min(1);

const planSchema = z.object({
  kind: z.literal('plan'),
  /** The plan that it replaces; 0 for the first one. */
  previousRevision: z.int().nonnegative(),
  reason: words,
  scenarios: z.array(validationScenarioSchema),
  /** What it does that needs the captain's yes. */
  checks: z.array(validationCheckSchema).optional(),
});

const runSchema = z.object({
  kind: z.literal('run'),
  id: words,
  head: words,
  scenarioRevision: z.int(),
  completion: words,
  verdict: words,
  reason: z.string().optional(),
  observations: z
    .array(
      z.object({
        scenario: words,
        result: z.string().optional(),
        missingCapability: z.string().optional(),
        reason: z.string().optional(),
      }),
    )
    .default([]),
  evidence: z
    .array(
      z.object({
        path: words,
        text: z.string().optional(),
        file: z.string().optional(),
        scenario: z.string().optional(),
      }),
    )
    .default([]),
});

const decisionSchema = z.object({
  kind: z.literal('decision'),
  /** The id of the request that the card asks. */
  request: words,
  card: words,
  /** The action that says yes to it. */
  action: words,
});

const reviewSchema = z.object({
  kind: z.literal('review'),
  /** The assigned pair, unless it says otherwise. */
  head: z.string().optional(),
  revision: z.int().optional(),
  verdict: z.enum(REVIEW_VERDICTS),
  /** Such as "covered" or "missing". */
  coverage: z.string().optional(),
  omitted: z.array(z.string()).default([]),
  findings: z.array(reviewFindingSchema).optional(),
  risk: z.enum(['low', 'medium', 'high']).optional(),
});

/** What a crewmate or a reviewer adds to the record of a change's live validation. */
export const validationInputSchema = z.discriminatedUnion('kind', [
  planSchema,
  runSchema,
  z.object({ kind: z.literal('request'), request: validationRequestSchema }),
  decisionSchema,
  reviewSchema,
]);
export type ValidationInput = z.infer<typeof validationInputSchema>;
export type ValidationInputOf<Kind extends ValidationInput['kind']> = Extract<
  ValidationInput,
  { readonly kind: Kind }
>;
