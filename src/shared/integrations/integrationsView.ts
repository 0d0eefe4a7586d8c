import { z } from 'zod';
import { deletedWordsSchema } from './deletedWords.ts';
import { googleClientSchema } from './googleClient.ts';

/** Every kind of integration, with the name that the app shows. */
export const INTEGRATION_KIND_NAMES = {
  google: 'Google',
  mcp: 'MCP server',
  github: 'GitHub',
  'github-enterprise': 'GitHub Enterprise',
  gitlab: 'GitLab',
  bitbucket: 'Bitbucket',
  inbox: 'Inbox',
} as const;
export type IntegrationKind = keyof typeof INTEGRATION_KIND_NAMES;
export const integrationKindSchema = z.enum([
  'google',
  'mcp',
  'github',
  'github-enterprise',
  'gitlab',
  'bitbucket',
  'inbox',
]);

/** `needs_reauth` waits for the captain to sign in again. */
export const INTEGRATION_HEALTHS = ['ok', 'starting', 'needs_reauth', 'unavailable'] as const;
export type IntegrationHealth = (typeof INTEGRATION_HEALTHS)[number];

/** A change waits for the captain's click, unless they always allow it. */
export const INTEGRATION_EFFECTS = ['reads', 'changes'] as const;

const filterView = z.object({
  name: z.string(),
  label: z.string(),
  defaultValue: z.string().optional(),
});

export const integrationRowSchema = z.object({
  id: z.string(),
  kind: integrationKindSchema,
  /** The name by which callers know it: no two rows show the same. */
  name: z.string(),
  account: z.string().optional(),
  /** The code host whose sign-in the row is. */
  host: z.string().optional(),
  health: z.enum(INTEGRATION_HEALTHS),
  /** What is the matter, as a whole sentence for the captain. */
  problem: z.string().optional(),
  paused: z.boolean(),
  actions: z.array(
    z.object({
      name: z.string(),
      effect: z.enum(INTEGRATION_EFFECTS),
      enabled: z.boolean(),
      rule: z.enum(['ask', 'always']),
      /** Why it can't run now. */
      unavailable: z.string().optional(),
    }),
  ),
  events: z.array(
    z.object({
      name: z.string(),
      label: z.string(),
      /** Minutes between two looks. */
      every: z.number(),
      filters: z.array(filterView).optional(),
    }),
  ),
  /** Google's alone. */
  client: googleClientSchema.optional(),
});
export type IntegrationRow = z.infer<typeof integrationRowSchema>;

/** All that Settings, windows and the steerwright see of what the captain connected. */
export const integrationsViewSchema = z.object({
  integrations: z.array(integrationRowSchema),
  /** The kinds that can be added now. */
  addable: z.array(
    z.object({
      kind: integrationKindSchema,
      name: z.string(),
      client: googleClientSchema.optional(),
      /** Why nothing of the kind is there, as a whole sentence for the captain. */
      problem: z.string().optional(),
    }),
  ),
  /** How far the captain's delete of words from outside is, while it is under way. */
  deleting: deletedWordsSchema.optional(),
  /** The one sign-in that waits in the person's browser. */
  signingIn: z.object({ name: z.string(), page: z.string().optional() }).optional(),
});
export type IntegrationsView = z.infer<typeof integrationsViewSchema>;
