import { z } from 'zod';
import { forgeKindSchema } from '../forge/forgeKinds.ts';

/**
 * How the sign-in to a code host stands: there is none, nothing is known of it yet, the host answered for it, the host
 * can't be asked, or the host refused it for good.
 */
export const forgeSignInStateSchema = z.enum(['none', 'unknown', 'ok', 'unavailable', 'needs_reauth']);
export type ForgeSignInState = z.infer<typeof forgeSignInStateSchema>;

/** By a code that is typed on the host's page, through the host's own command-line program, or with a pasted key. */
export const forgeSignInWaySchema = z.enum(['code', 'program', 'key']);
export type ForgeSignInWay = z.infer<typeof forgeSignInWaySchema>;

const host = { host: z.string(), name: z.string(), ways: z.array(forgeSignInWaySchema) };

/** A sign-in that is on file, without anything that it signs in with. */
export const forgeSignInViewSchema = z.object({
  ...host,
  kind: forgeKindSchema.optional(),
  login: z.string().optional(),
  state: forgeSignInStateSchema,
});
export type ForgeSignInView = z.infer<typeof forgeSignInViewSchema>;

/** A public host that the app can sign in to. */
export const forgeHostViewSchema = z.object(host);
export type ForgeHostView = z.infer<typeof forgeHostViewSchema>;

/** A kind of host that people run themselves and the app can sign in to. */
export const forgeServerViewSchema = z.object({
  kind: forgeKindSchema,
  ways: z.array(forgeSignInWaySchema),
});
export type ForgeServerView = z.infer<typeof forgeServerViewSchema>;

/** The sign-ins of one computer to code hosts. */
export const forgesViewSchema = z.object({
  signIns: z.array(forgeSignInViewSchema),
  hosts: z.array(forgeHostViewSchema),
  servers: z.array(forgeServerViewSchema),
});
export type ForgesView = z.infer<typeof forgesViewSchema>;

export const forgeKeySignInSchema = z.strictObject({
  kind: forgeKindSchema,
  address: z.string().min(1),
  key: z.string(),
});
export type ForgeKeySignIn = z.infer<typeof forgeKeySignInSchema>;

const signedIn = z.object({ ok: z.literal(true), host: z.string() });

/** "key": the host can't take it. "not-server": nothing there answers as a host of that kind. */
export const forgeKeySignInResultSchema = z.union([
  signedIn,
  z.object({ ok: z.literal(false), host: z.string(), problem: z.enum(['key', 'not-server']) }),
]);
export type ForgeKeySignInResult = z.infer<typeof forgeKeySignInResultSchema>;

/**
 * "missing": the program isn't there. "failed": it has no sign-in to this host. "refused": the host doesn't take the
 * program's. "not-server": nothing there answers as a host of that kind.
 */
export const forgeCliSignInResultSchema = z.union([
  signedIn,
  z.object({
    ok: z.literal(false),
    host: z.string(),
    problem: z.enum(['missing', 'failed', 'refused', 'not-server']),
  }),
]);
export type ForgeCliSignInResult = z.infer<typeof forgeCliSignInResultSchema>;
