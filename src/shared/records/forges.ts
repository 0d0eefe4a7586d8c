import { z } from 'zod';
import { forgeKindSchema } from '../forge/forgeKinds.ts';

/**
 * How the sign-in to a code host stands: there is none, nothing is known of it yet, the host answered for it, the host
 * can't be asked, or the host refused it for good.
 */
export const forgeSignInStateSchema = z.enum(['none', 'unknown', 'ok', 'unavailable', 'needs_reauth']);
export type ForgeSignInState = z.infer<typeof forgeSignInStateSchema>;

/** A sign-in that is on file, without anything that it signs in with. */
export const forgeSignInViewSchema = z.object({
  host: z.string(),
  /** What a person calls the host. */
  name: z.string(),
  kind: forgeKindSchema.optional(),
  login: z.string().optional(),
  state: forgeSignInStateSchema,
});
export type ForgeSignInView = z.infer<typeof forgeSignInViewSchema>;

/** A public host that the app can sign in to. */
export const forgeHostViewSchema = z.object({ host: z.string(), name: z.string() });
export type ForgeHostView = z.infer<typeof forgeHostViewSchema>;

/** A kind of host that people run themselves and the app can sign in to. */
export const forgeServerViewSchema = z.object({ kind: forgeKindSchema });
export type ForgeServerView = z.infer<typeof forgeServerViewSchema>;

/** The sign-ins of one computer to code hosts. */
export const forgesViewSchema = z.object({
  signIns: z.array(forgeSignInViewSchema),
  hosts: z.array(forgeHostViewSchema),
  servers: z.array(forgeServerViewSchema),
});
export type ForgesView = z.infer<typeof forgesViewSchema>;
