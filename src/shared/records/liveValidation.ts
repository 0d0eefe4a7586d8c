import { z } from 'zod';

export const validationScenarioSchema = z.looseObject({
  id: z.string(),
  /** What it drives in the product. */
  drives: z.string(),
  /** It goes the way in which things go wrong. */
  adverse: z.boolean().optional(),
});
export type ValidationScenario = z.infer<typeof validationScenarioSchema>;

/** Something that the check does for which the captain is asked, in the exact words of the plan. */
export const validationCheckSchema = z.looseObject({
  id: z.string(),
  words: z.string(),
  resources: z.string().optional(),
  cost: z.string().optional(),
  account: z.string().optional(),
});
export type ValidationCheck = z.infer<typeof validationCheckSchema>;

const observationSchema = z.looseObject({
  scenario: z.string(),
  result: z.string().optional(),
  missingCapability: z.string().optional(),
  reason: z.string().optional(),
});

const runSchema = z.looseObject({
  id: z.string(),
  head: z.string(),
  scenarioRevision: z.number(),
  completion: z.string(),
  verdict: z.string(),
  reason: z.string().optional(),
  observations: z.array(observationSchema).default([]),
  evidence: z
    .array(
      z.looseObject({
        path: z.string(),
        text: z.string().optional(),
        file: z.string().optional(),
        /** The scenario that it shows; without one it is of the whole run. */
        scenario: z.string().optional(),
      }),
    )
    .default([]),
  checkApprovals: z.array(z.string()).default([]),
  at: z.number().optional(),
});
export type ValidationRunRecord = z.infer<typeof runSchema>;

export const reviewFindingSchema = z.looseObject({
  what: z.string(),
  /** What the reviewer recommends: "as-planned" where the plan as written holds and the work departs from it. */
  way: z.enum(['as-planned', 'fix', 'ask']),
});
export type ReviewFinding = z.infer<typeof reviewFindingSchema>;

const reviewSchema = z.looseObject({
  head: z.string(),
  revision: z.number(),
  verdict: z.string(),
  coverage: z.string().optional(),
  omitted: z.array(z.string()).default([]),
  /** The plan that the reviewer read. */
  scenarioRevision: z.number().optional(),
  /** The task that reviewed it. */
  from: z.string().optional(),
  findings: z.array(reviewFindingSchema).optional(),
  at: z.number().optional(),
});

const gapSchema = z.looseObject({
  kind: z.literal('gap'),
  id: z.string(),
  head: z.string(),
  scenario: z.string(),
  missingCapability: z.string(),
  reason: z.string(),
  alternatives: z.array(z.looseObject({ attempted: z.string(), result: z.string() })),
  remedies: z.array(z.string()),
});
const effectSchema = z.looseObject({
  kind: z.literal('effect'),
  id: z.string(),
  check: validationCheckSchema,
  /** The card of the captain's standing yes that it rests on, in place of a card of its own. */
  allowance: z.string().optional(),
});
export const validationRequestSchema = z.discriminatedUnion('kind', [gapSchema, effectSchema]);
export type ValidationRequest = z.infer<typeof validationRequestSchema>;

const permissionSchema = z.looseObject({
  request: validationRequestSchema,
  state: z.enum(['requested', 'approved', 'expired']),
  /** The card that asks, the offer shown on it and the action that answers. */
  decision: z
    .looseObject({
      card: z.string(),
      offer: z.string().optional(),
      /** In place of it while that is still being written: the card's opening, and the offer that stands until then. */
      awaited: z.looseObject({ opening: z.string(), behind: z.string().optional() }).optional(),
      action: z.string(),
    })
    .optional(),
  allowanceSnapshot: z.looseObject({ at: z.number(), revision: z.number().optional() }).optional(),
  at: z.number().optional(),
  head: z.string().optional(),
});
export type ValidationPermission = z.infer<typeof permissionSchema>;

/** How a change was proven in the running product, version by version. */
export const liveValidationSchema = z.looseObject({
  /** 0 before any plan. */
  scenarioRevision: z.number(),
  scenarios: z.array(validationScenarioSchema),
  plans: z.array(
    z.looseObject({
      revision: z.number(),
      reason: z.string(),
      scenarios: z.array(validationScenarioSchema),
      checks: z.array(validationCheckSchema).optional(),
      at: z.number(),
    }),
  ),
  runs: z.array(runSchema),
  reviews: z.array(reviewSchema),
  permissions: z.array(permissionSchema),
  /** Rises with every write. */
  stateRevision: z.number(),
});
export type LiveValidation = z.infer<typeof liveValidationSchema>;

export const REVIEW_VERDICTS = ['pass', 'findings', 'inconclusive'] as const;
export type ReviewVerdict = (typeof REVIEW_VERDICTS)[number];
