/*
 * Declares how the decision settings are read and changed, and the push that tells of a change.
 * Each request answers with the same view schema, so a caller gets the view back from its own
 * change without a second read. Other windows learn of it through the push.
 */
import { z } from 'zod';
import { decisionsSettingsSchema } from '../records/decisions.ts';
import { decisionsViewSchema, decisionUseChangeSchema } from '../records/decisionsView.ts';
import { noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/**
 * Counted untrimmed, so a single space passes.
 */
const nativeId = z.string().min(1).max(100);

/**
 * A key is trimmed before its length is checked: " abc " arrives as "abc", and one of spaces only
 * is refused. Strict settings refuse an unknown field instead of dropping it.
 */
export const decisionRequests = {
  'amx:decisions:get': { request: noArguments, response: decisionsViewSchema, ...viewsRead },
  'amx:decisions:set': {
    request: z.tuple([decisionsSettingsSchema.strict()]),
    response: decisionsViewSchema,
    ...viewsChange,
  },
  'amx:decisions:use': {
    request: z.tuple([decisionUseChangeSchema]),
    response: decisionsViewSchema,
    ...viewsChange,
  },
  'amx:decisions:key:set': {
    request: z.tuple([nativeId, z.string().trim().min(1).max(4096)]),
    response: decisionsViewSchema,
    ...viewsChange,
  },
  'amx:decisions:key:remove': {
    request: z.tuple([nativeId]),
    response: decisionsViewSchema,
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const decisionPushes = {
  /** Who answers, a key's state or a use changed: read them again. */
  'amx:decisions:changed': { payload: okSchema, surface: 'core' },
} as const satisfies PushDeclarations;
