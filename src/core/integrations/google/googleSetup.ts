import type { GoogleEndpoints } from '../../../shared/integrations/googleClient.ts';

/** An application that Google knows, by which it lets people sign in. */
export interface GoogleClientKeys {
  readonly id: string;
  readonly secret: string;
}

export interface GoogleSetup {
  readonly endpoints: GoogleEndpoints;
  /** Serves while the captain keeps no client of their own. */
  readonly runClient?: GoogleClientKeys;
}

export const GOOGLE_ENDPOINTS: GoogleEndpoints = {
  issuer: 'https://accounts.google.com',
  consent: 'https://accounts.google.com/o/oauth2/v2/auth',
  keys: 'https://oauth2.googleapis.com/token',
  revocation: 'https://oauth2.googleapis.com/revoke',
  services: {
    gmail: 'https://gmailmcp.googleapis.com/mcp/v1',
    calendar: 'https://calendarmcp.googleapis.com/mcp/v1',
    drive: 'https://drivemcp.googleapis.com/mcp/v1',
    docs: 'https://docsmcp.googleapis.com/mcp/v1',
    sheets: 'https://sheetsmcp.googleapis.com/mcp/v1',
  },
};

/** A run from source may name a client for whoever works on the app. An installed build never takes one from its environment. */
export function googleSetup(
  packaged: boolean,
  environment: NodeJS.ProcessEnv,
  endpoints: GoogleEndpoints = GOOGLE_ENDPOINTS,
): GoogleSetup {
  const { AMBROVEX_GOOGLE_CLIENT_ID: id, AMBROVEX_GOOGLE_CLIENT_SECRET: secret } = environment;
  return { endpoints, ...(!packaged && id && secret && { runClient: { id, secret } }) };
}
