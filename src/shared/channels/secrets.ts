import { z } from 'zod';
import { secretKeepAnswerSchema, secretKeepSchema } from '../records/secretAsk.ts';
import { secretPicksSchema } from '../records/secretBring.ts';
import {
  secretApprovalsSchema,
  secretDecisionSchema,
  secretEnrollmentAnswerSchema,
  secretEnrollmentSchema,
  secretInputSchema,
  secretsActionSchema,
  secretsViewSchema,
} from '../records/secretsView.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import {
  homeChange,
  homeRead,
  hostRead,
  type RequestDeclarations,
  viewsChange,
  viewsRead,
} from './declaration.ts';

/** Secrets stay on the home. A view or a phone can answer their cards, and nothing else. */
export const secretRequests = {
  'amx:secrets:view': { request: noArguments, response: secretsViewSchema, ...homeRead },
  'amx:secrets:action': {
    request: z.tuple([secretsActionSchema]),
    response: secretsViewSchema,
    ...homeChange,
  },
  'amx:secrets:put': { request: z.tuple([secretInputSchema]), response: secretsViewSchema, ...homeChange },
  /** What happened with the secrets, as text to export; null when there is nothing. */
  'amx:secrets:history': { request: noArguments, response: z.string().nullable(), ...homeRead },
  /** Saves that text where the person says. */
  'amx:secrets:export': {
    request: noArguments,
    response: z.object({ saved: z.boolean() }),
    ...hostRead,
  },
  /** The uses that a device may approve. */
  'amx:secrets:approvals': {
    request: z.tuple([idSchema]),
    response: secretApprovalsSchema,
    ...viewsRead,
  },
  'amx:secrets:decide': { request: z.tuple([secretDecisionSchema]), response: okSchema, ...viewsChange },
  'amx:secrets:enroll': {
    request: z.tuple([secretEnrollmentSchema]),
    response: secretEnrollmentAnswerSchema,
    ...viewsChange,
  },
  /** Save of an ask's card, with what its fields hold. */
  'amx:secrets:keep': {
    request: z.tuple([secretKeepSchema]),
    response: secretKeepAnswerSchema,
    ...viewsChange,
  },
  /** Bring, or "Read it", of a bring's card. */
  'amx:secrets:bring': { request: z.tuple([secretPicksSchema]), response: okSchema, ...viewsChange },
} as const satisfies RequestDeclarations;
