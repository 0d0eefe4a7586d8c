import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';

export const DELIVERABLES = ['change', 'answer', 'operation'] as const;
export type Deliverable = (typeof DELIVERABLES)[number];

/** The levels at which models are placed, and the levels that a task's work asks for. */
export const INTELLIGENCE_LEVELS = ['low', 'medium', 'high', 'premium'] as const;
export type IntelligenceLevel = (typeof INTELLIGENCE_LEVELS)[number];

export const DELIVERIES = ['direct-pr', 'queue-pr', 'local-only'] as const;
export type Delivery = (typeof DELIVERIES)[number];

export const RIGORS = ['quick', 'standard', 'reviewed'] as const;
export type Rigor = (typeof RIGORS)[number];

const text = z.string().optional();
const flag = z.boolean().optional();
const keys = z.array(z.string()).optional();

/** A planned move of a task's work between computers; it outlives a quit. */
export const computerMoveSchema = z.looseObject({
  from: z.string().nullable(),
  to: z.string().nullable(),
  by: text,
  at: z.number(),
  phase: z.enum(['waiting', 'moving', 'retiring', 'undoing']),
});
export type ComputerMove = z.infer<typeof computerMoveSchema>;

/** What a program's script asked the steerwright. */
const programQuestionSchema = z.looseObject({
  /** Its number among the questions of the script. */
  call: z.number(),
  /** By which another run of the script knows the question again. */
  hash: z.string(),
  text: z.string(),
  answer: text,
  /** When it was answered. */
  at: z.number().optional(),
});
export type ProgramQuestion = z.infer<typeof programQuestionSchema>;

/**
 * The fields of a work shape, each with the one area that owns it. An owner keeps its fields in a table of
 * its own, and a record is read back whole; names, once written, stay.
 */
const owned = {
  /** What is asked of the work itself. */
  contract: {
    deliverable: z.enum(DELIVERABLES).optional(),
    /** Standing work: it goes on after each result. */
    ongoing: flag,
    /** Its effect is outside the code, such as telling people about what shipped. */
    side_effect: flag,
    /** The steerwright's own step, not an ask of the captain. */
    internal_step: flag,
    unsafe_data_reader: flag,
    skipped_plan_because: text,
    /** The form of a structured result that the task reports, as JSON Schema. */
    result_schema: z.unknown().optional(),
    /** The outside issue that it answers. */
    issue: z.looseObject({ number: z.number(), url: text }).optional(),
  },
  /** Which computer runs it. */
  placement: {
    runs_on_ask: text,
    computer_move: computerMoveSchema.optional(),
    /** The commit that the home holds of work on another computer. */
    home_copy: z.looseObject({ sha: z.string(), at: z.number() }).optional(),
  },
  program: {
    /** A script does the work, through the tasks that it files. */
    program: z
      .looseObject({
        script: text,
        args: z.unknown().optional(),
        /** The most tasks that it may file. */
        bound: z.number().optional(),
        /** How many lines it has written. */
        lines: z.number().optional(),
        asked: z.array(programQuestionSchema).optional(),
        /** The calls for which no part could be filed; `text` says why. */
        refused: z.array(programQuestionSchema.omit({ answer: true })).optional(),
        /** The calls whose answers it was told, in that order. */
        heard: z.array(z.string()).optional(),
      })
      .optional(),
    /** The call of a program's script that filed the task. */
    program_part: z
      .looseObject({
        call: z.number(),
        hash: z.string(),
        label: text,
        intelligence: z.enum(INTELLIGENCE_LEVELS).optional(),
      })
      .optional(),
  },
  /** Which model works on it, at which level. */
  routing: {
    /** Open: a saved kind that this build does not know stays as saved. */
    kind: text,
    /** Who said so: "classifier:" and the model, "host:review", "none". */
    kind_source: text,
    /** How sure a classifier was of the kind. */
    kind_confidence: text,
    intelligence: z.enum(INTELLIGENCE_LEVELS).optional(),
    premium_ask: flag,
    override_model_id: text,
    override_reasoning: text,
    override_speed: text,
    rigor: text,
    escalation: z
      .looseObject({ from: z.string(), attempt: z.number(), floor: z.enum(INTELLIGENCE_LEVELS) })
      .optional(),
  },
  /** Where its working copy is and what it starts from. */
  workspace: {
    /** The work happens in the project's own folder. */
    in_folder: flag,
    /** Facts of the folder that a repair in place works in. */
    in_place: z.looseObject({}).optional(),
    branch: text,
  },
  policy: {
    delivery_ask: z.enum(DELIVERIES).optional(),
    /** False is the captain asking to be asked first, which is not the same as nothing said. */
    autonomy_ask: flag,
    rigor_ask: z.enum(RIGORS).optional(),
  },
  /** Typed references to other tasks; the reference store keeps them one row each. */
  reference: {
    basis: text,
    review_of: text,
    branch_from: text,
    escalate_from: text,
    start_at_approval: text,
    needs_merge: keys,
  },
} as const;

export type ShapeOwner = keyof typeof owned;

/** Field names by owner: together exactly the saved fields of the shape. */
export const SHAPE_FIELDS_BY_OWNER = {
  contract: fieldNames(owned.contract),
  placement: fieldNames(owned.placement),
  program: fieldNames(owned.program),
  routing: fieldNames(owned.routing),
  workspace: fieldNames(owned.workspace),
  policy: fieldNames(owned.policy),
  reference: fieldNames(owned.reference),
} as const satisfies Record<ShapeOwner, readonly string[]>;

/** The kind of task reference that each reference field is saved as. */
export const REFERENCE_KIND_OF = {
  basis: 'basis',
  review_of: 'review-of',
  branch_from: 'branch-from',
  escalate_from: 'retry-of',
  start_at_approval: 'start-at-approval',
  needs_merge: 'needs-merge',
} as const satisfies Record<keyof (typeof owned)['reference'], string>;

/** What a task delivers and everything asked of its work. Every field is optional, and the list is closed. */
export const workShapeSchema = z.object({
  ...owned.contract,
  ...owned.placement,
  ...owned.program,
  ...owned.routing,
  ...owned.workspace,
  ...owned.policy,
  ...owned.reference,
  /** Derived from the basis it names, never saved. */
  basis_verified: flag,
});
export type WorkShape = z.infer<typeof workShapeSchema>;

type FieldClass = 'captain' | 'derived' | 'kept' | 'stamp';

/** Who may change each field: the captain's own asks, what a classifier derives, and what the app keeps or stamps. */
const FIELD_CLASSES = {
  delivery_ask: 'captain',
  autonomy_ask: 'captain',
  rigor_ask: 'captain',
  runs_on_ask: 'captain',
  premium_ask: 'captain',
  override_model_id: 'captain',
  override_reasoning: 'captain',
  override_speed: 'captain',
  deliverable: 'derived',
  kind: 'derived',
  kind_source: 'derived',
  kind_confidence: 'derived',
  intelligence: 'derived',
  rigor: 'derived',
  computer_move: 'kept',
  home_copy: 'kept',
  in_place: 'kept',
  escalation: 'kept',
  program_part: 'kept',
  basis_verified: 'kept',
  ongoing: 'stamp',
  side_effect: 'stamp',
  internal_step: 'stamp',
  unsafe_data_reader: 'stamp',
  skipped_plan_because: 'stamp',
  result_schema: 'stamp',
  issue: 'stamp',
  program: 'stamp',
  in_folder: 'stamp',
  branch: 'stamp',
  basis: 'stamp',
  review_of: 'stamp',
  branch_from: 'stamp',
  escalate_from: 'stamp',
  start_at_approval: 'stamp',
  needs_merge: 'stamp',
} as const satisfies Record<keyof WorkShape, FieldClass>;

const fieldsOfClass = (wanted: FieldClass) =>
  fieldNames(FIELD_CLASSES).filter((field) => FIELD_CLASSES[field] === wanted);

/** The only fields that a classifier's result may change. */
export const DERIVED_SHAPE_FIELDS = fieldsOfClass('derived');
