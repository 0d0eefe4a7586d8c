import { z } from 'zod';
import {
  googleClientFileEmpty,
  googleClientFileUnknown,
  googleClientFileWeb,
} from '../../../shared/i18n/messages.ts';
import type { GoogleClientKeys } from './googleSetup.ts';

/** The number of the client's project stands first. */
const CLIENT_ID = /^(\d+)-[\w-]+\.apps\.googleusercontent\.com$/;

const fileSchema = z.object({
  web: z.unknown().optional(),
  installed: z
    .object({ client_id: z.string().default(''), client_secret: z.string().default('') })
    .optional(),
});

/** The client that a file from Google's console describes. Throws, in words for the captain, when it is another file. */
export function readGoogleClientFile(text: string): GoogleClientKeys {
  const file = fileSchema.safeParse(parsed(text)).data;
  if (file?.web !== undefined) throw new Error(googleClientFileWeb());
  if (file?.installed === undefined) throw new Error(googleClientFileUnknown());
  const { client_id: id, client_secret: secret } = file.installed;
  if (id === '' || secret === '') throw new Error(googleClientFileEmpty());
  if (!CLIENT_ID.test(id)) throw new Error(googleClientFileUnknown());
  return { id, secret };
}

/** The project in which a client was made. */
export function projectOf(clientId: string): string | undefined {
  return CLIENT_ID.exec(clientId)?.[1];
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
