import { z } from 'zod';

/** Google's services, each behind a server of its own. */
export const GOOGLE_SERVICES = ['gmail', 'calendar', 'drive', 'docs', 'sheets'] as const;
export type GoogleService = (typeof GOOGLE_SERVICES)[number];

/** Where Google is reached. */
export interface GoogleEndpoints {
  readonly issuer: string;
  readonly consent: string;
  readonly keys: string;
  readonly revocation: string;
  /** Each service's own MCP server. */
  readonly services: Readonly<Record<GoogleService, string>>;
}

/** How the application stands through which the captain's Google account is reached, and they make that application themselves. */
export const googleClientSchema = z.object({
  /** Whether the captain gave the app a client of theirs. */
  kept: z.boolean(),
  /** What Google called it when it refused the kept client, such as "deleted_client". */
  refused: z.string().optional(),
  /** When Google ends the sign-in by itself. */
  endsAt: z.number().optional(),
  /** This run was started with a client, which serves while none is kept. */
  runClient: z.literal(true).optional(),
  /** What the captain has to change in Google's console, on the page `link`. */
  mcp: z
    .discriminatedUnion('refused', [
      z.object({
        refused: z.literal('service'),
        /** The services that are turned off there. */
        off: z.array(z.enum(GOOGLE_SERVICES)),
        link: z.string(),
      }),
      /** The client isn't marked for use by agents. */
      z.object({ refused: z.literal('agent'), link: z.string() }),
    ])
    .optional(),
  /** The captain left Drive, Docs and Sheets out as they signed in. */
  withoutDrive: z.literal(true).optional(),
});
export type GoogleClient = z.infer<typeof googleClientSchema>;
