/*
 * Merges the themes' reads into one table, from which the name, argument and result types are
 * derived, so these follow the entries. A name that arrives as plain text goes through the guard
 * before it indexes the catalog. Where two themes share a name, the later spread silently wins.
 */
import type { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import type { InvokeResponse } from '../ipc.ts';
import { activityReads } from './activity.ts';
import { automationReads } from './automation.ts';
import { computerReads } from './computers.ts';
import { homeReads } from './home.ts';
import { knowledgeReads } from './knowledge.ts';
import type { NamedRead } from './namedRead.ts';
import { observeReads } from './observe.ts';
import { workReads } from './work.ts';

/** Every named read, by theme. A new theme adds one line here. */
const reads = {
  ...workReads,
  ...activityReads,
  ...automationReads,
  ...computerReads,
  ...knowledgeReads,
  ...homeReads,
  ...observeReads,
} as const satisfies Readonly<Record<string, NamedRead>>;

export type ReadName = keyof typeof reads;
/** A read's arguments as its reader gives them. */
export type ReadArgs<Name extends ReadName> = z.input<(typeof reads)[Name]['args']>;
/** What a reader is handed. */
export type ReadResult<Name extends ReadName> = (typeof reads)[Name] extends {
  readonly shown: { readonly schema: infer Shown extends z.ZodType };
}
  ? z.output<Shown>
  : InvokeResponse<(typeof reads)[Name]['channel']>;

/**
 * Widened to the common shape for lookup by a name known only at run time; the precise types stay
 * with `reads`.
 */
export const readCatalog: Readonly<Record<ReadName, NamedRead>> = reads;
export const READ_NAMES = fieldNames(reads);

export function isReadName(name: string): name is ReadName {
  // Own keys only, so "toString", which `in` would find on the prototype, is no read.
  return Object.hasOwn(reads, name);
}
