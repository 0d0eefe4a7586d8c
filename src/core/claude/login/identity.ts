import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { homeOf } from '../configDir.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** Whose login it is, as far as the client wrote it down. */
export interface ClaudeStoreIdentity {
  /** The e-mail address. */
  readonly label?: string;
  readonly accountUuid?: string;
  readonly organizationUuid?: string;
}

const text = z.string().min(1).optional().catch(undefined);
const identitySchema = z.object({
  oauthAccount: z.object({ emailAddress: text, accountUuid: text, organizationUuid: text }),
});

/** Missing or unreadable, the file names nobody. */
export function readClaudeIdentity(configDir: string, env: Environment): ClaudeStoreIdentity {
  try {
    const file = readFileSync(identityFile(configDir, env), 'utf8');
    const { emailAddress, accountUuid, organizationUuid } = identitySchema.parse(
      JSON.parse(file),
    ).oauthAccount;
    return {
      ...(emailAddress === undefined ? {} : { label: emailAddress }),
      ...(accountUuid === undefined ? {} : { accountUuid }),
      ...(organizationUuid === undefined ? {} : { organizationUuid }),
    };
  } catch {
    return {};
  }
}

/** The client's older layout wins where it is present. */
function identityFile(configDir: string, env: Environment): string {
  const older = join(configDir, '.config.json');
  return existsSync(older) ? older : join(env.CLAUDE_CONFIG_DIR || homeOf(env), '.claude.json');
}
