import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { forgeKindSchema } from '../../../shared/forge/forgeKinds.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';

const FILE = 'sign-in.json';
/** Nothing but such a name becomes a folder: it has no separator and no step to another folder. */
const HOST_NAME = /^[a-z\d_-]+(?:\.[a-z\d_-]+)*$/;

const savedSignInSchema = z.object({
  /** Empty where the host's command-line program is asked for it. */
  token: z.string(),
  scopes: z.array(z.string()),
  login: z.string(),
  createdAt: z.number(),
  /** What follows is there for a sign-in that ends by itself and is renewed. */
  refreshToken: z.string().optional(),
  expiresAt: z.number().optional(),
  refreshExpiresAt: z.number().optional(),
  /** Where the host's name doesn't tell it. */
  kind: forgeKindSchema.optional(),
  /** Where the address named one. */
  port: z.string().optional(),
  way: z.literal('cli').optional(),
  /** The command-line program that answers the token. */
  program: z.string().optional(),
  /** The person's own application on the host, through which a sign-in is renewed. */
  applicationId: z.string().optional(),
  /** The name that git gives with the token; by default the login. */
  gitUser: z.string().optional(),
  /** The address of the account, where the API takes the token only with it. */
  email: z.string().optional(),
});
export type SavedSignIn = z.infer<typeof savedSignInSchema>;

/**
 * One sign-in for each code host, in a folder of the host's name that only this account can enter. Git's askpass program
 * reads the same files.
 */
export class ForgeSignInStore {
  readonly root: string;

  constructor(root: string) {
    this.root = root;
  }

  /** The host's folder; a port doesn't count. Throws for what is no host name. */
  dirFor(host: string): string {
    const name = hostNameOf(host);
    if (!HOST_NAME.test(name)) throw new Error(`"${host}" is not the name of a host.`);
    return join(this.root, name);
  }

  /** Nothing when there is none, or none that can be read. */
  read(host: string): SavedSignIn | undefined {
    const path = this.#fileOf(host);
    try {
      return savedSignInSchema.parse(JSON.parse(readFileSync(path, 'utf8')));
    } catch {
      return undefined;
    }
  }

  /** Whether there is a file, readable or not. */
  has(host: string): boolean {
    return existsSync(this.#fileOf(host));
  }

  hosts(): readonly string[] {
    if (!existsSync(this.root)) return [];
    return readdirSync(this.root).filter((name) => HOST_NAME.test(name) && this.has(name));
  }

  write(host: string, signIn: SavedSignIn): void {
    const port = /:(\d+)$/.exec(host)?.[1];
    const saved = { ...signIn, ...(port !== undefined && { port }) };
    writeOwnerOnlyFile(this.#fileOf(host), `${JSON.stringify(saved, null, 2)}\n`);
  }

  remove(host: string): void {
    rmSync(this.dirFor(host), { recursive: true, force: true });
  }

  #fileOf(host: string): string {
    return join(this.dirFor(host), FILE);
  }
}

/** A token as it goes to the host's API. */
export function sentToken(token: string, { email }: Pick<SavedSignIn, 'email'> = {}): string {
  return email === undefined ? token : `${email}:${token}`;
}

/** The name under which the sign-in to a host lies; a port is no part of it. */
export function hostNameOf(host: string): string {
  return host.toLowerCase().replace(/:\d+$/, '');
}
