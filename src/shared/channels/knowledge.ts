/*
 * Declares the channels that read the knowledge collections and the one that changes a standing
 * direction. The arguments of the reads come from a shared set of schemas, wrapped here as
 * one-member tuples, and the answers from the view records. A push without details follows
 * changes, so readers ask again.
 */
import { z } from 'zod';
import { knowledgeArguments } from '../records/knowledgeArguments.ts';
import { knowledgeUsesSchema } from '../records/knowledgeUses.ts';
import {
  knowledgeCollectionsSchema,
  knowledgeConceptsSchema,
  knowledgeDirectionChangedSchema,
  knowledgeDirectionChangeSchema,
  knowledgeDirectionSchema,
  knowledgeDirectionsSchema,
  knowledgeEntrySchema,
  knowledgeFindingsSchema,
  knowledgeGraphSchema,
  knowledgeRefsSchema,
} from '../records/knowledgeView.ts';
import { noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/**
 * Each of these describes a single argument, not an argument list, so it needs its own `z.tuple`
 * below to serve as a request.
 */
const { graph, concepts, findings, directions, direction, entry, refs, uses } = knowledgeArguments;

/**
 * For `directions` the argument may be left out: both an empty list and a list of one parse.
 * Paired views may change directions too, as the last entry spreads `viewsChange`.
 */
export const knowledgeRequests = {
  'amx:knowledge:collections': {
    request: noArguments,
    response: knowledgeCollectionsSchema,
    ...viewsRead,
  },
  'amx:knowledge:graph': { request: z.tuple([graph]), response: knowledgeGraphSchema, ...viewsRead },
  'amx:knowledge:concepts': { request: z.tuple([concepts]), response: knowledgeConceptsSchema, ...viewsRead },
  'amx:knowledge:findings': { request: z.tuple([findings]), response: knowledgeFindingsSchema, ...viewsRead },
  'amx:knowledge:directions': {
    request: z.tuple([directions.optional()]),
    response: knowledgeDirectionsSchema,
    ...viewsRead,
  },
  'amx:knowledge:direction': {
    request: z.tuple([direction]),
    response: knowledgeDirectionSchema,
    ...viewsRead,
  },
  'amx:knowledge:entry': { request: z.tuple([entry]), response: knowledgeEntrySchema, ...viewsRead },
  'amx:knowledge:refs': { request: z.tuple([refs]), response: knowledgeRefsSchema, ...viewsRead },
  'amx:knowledge:uses': { request: z.tuple([uses]), response: knowledgeUsesSchema, ...viewsRead },
  /** Adds, rewords or retires a standing direction. */
  'amx:knowledge:direction:change': {
    request: z.tuple([knowledgeDirectionChangeSchema]),
    response: knowledgeDirectionChangedSchema,
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

/**
 * The payload doesn't say what changed or where, so a listener can't update just one entry from it
 * and has to repeat the reads whose answers it shows.
 */
export const knowledgePushes = {
  /** An entry, a direction or what a task went by changed: read again. */
  'amx:knowledge:changed': { payload: okSchema, surface: 'core' },
} as const satisfies PushDeclarations;
