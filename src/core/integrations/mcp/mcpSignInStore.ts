import { readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { errorCode } from '../../common/errorCode.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { UnreadableRecordFileError } from '../../common/recordFile.ts';

const SIGN_INS_FILE = 'mcp-sign-ins.json';

const savedSignInSchema = z.object({
  /** The server's. */
  id: z.string(),
  /** What the captain calls it. */
  name: z.string().optional(),
  /** The nearest network that it may lead to, for when the server itself is on no record any more. */
  network: z.enum(['local', 'private', 'public']).optional(),
  /** Where its people sign in. */
  url: z.string(),
  endpoints: z.object({
    issuer: z.string(),
    authorization_endpoint: z.string(),
    token_endpoint: z.string(),
    revocation_endpoint: z.string().optional(),
    response_types_supported: z.array(z.string()),
    token_endpoint_auth_methods_supported: z.array(z.string()).optional(),
  }),
  /** The app as it registered itself there. */
  client: z.object({ client_id: z.string(), token_endpoint_auth_method: z.string().optional() }),
  /** Where Secrets holds the registration's own secret. */
  clientSecret: z.string().optional(),
  resource: z.string().optional(),
  /** Where Secrets holds the lasting key; absent where the server gave none. */
  key: z.string().optional(),
});
export type McpSavedSignIn = z.infer<typeof savedSignInSchema>;

const fileSchema = z.object({ signIns: z.array(savedSignInSchema) });

/** The sign-ins to MCP servers, without their keys. */
export class McpSignInStore {
  readonly #path: string;
  #hasWarned = false;

  constructor(folder: string) {
    this.#path = join(folder, SIGN_INS_FILE);
  }

  /** Nothing at all, not an empty list, when the file can't be read. */
  read(): readonly McpSavedSignIn[] | undefined {
    try {
      return fileSchema.parse(JSON.parse(readFileSync(this.#path, 'utf8'))).signIns;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      if (!this.#hasWarned) {
        console.warn('[integrations] the MCP sign-ins file could not be read; using none');
      }
      this.#hasWarned = true;
      return undefined;
    }
  }

  /** Throws, and changes nothing, when what the file holds can't be read. */
  change(change: (signIns: readonly McpSavedSignIn[]) => readonly McpSavedSignIn[]): void {
    const signIns = this.read();
    if (signIns === undefined) throw new UnreadableRecordFileError(this.#path, undefined);
    const beside = `${SIGN_INS_FILE}.${process.pid}.tmp`;
    // A run that was ended as it wrote may have had the same number.
    rmSync(join(dirname(this.#path), beside), { force: true });
    writeOwnerOnlyFile(this.#path, `${JSON.stringify({ signIns: change(signIns) })}\n`, beside);
  }
}
