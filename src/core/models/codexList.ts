import { z } from 'zod';
import { settingFrom } from '../../shared/common/environment.ts';
import { CODEX_PROVIDER_ID } from '../../shared/providers.ts';
import type { ResolvedProviderAuth } from '../accounts/accountVault.ts';
import type { CatalogReader } from './servedModels.ts';

const MODELS_URL = 'https://chatgpt.com/backend-api/codex/models';
/** The service keeps models back from programs that it takes to be too old for them. */
const NEWEST_PROGRAM = '99.0.0';
const READ_LIMIT_MS = 15_000;

const listSchema = z.object({
  models: z.array(z.object({ slug: z.string(), display_name: z.string().optional() })).min(1),
});
const accountSchema = z.object({
  'https://api.openai.com/auth': z.object({ chatgpt_account_id: z.string() }),
});

/** The list that Codex itself gives of the models which a subscription may use. */
export function codexList(
  resolve: (accountId: string) => Promise<ResolvedProviderAuth | undefined>,
  env: Readonly<Record<string, string | undefined>> = process.env,
): CatalogReader {
  return async (accountId) => {
    const token = (await resolve(accountId))?.apiKey;
    if (token === undefined) throw new Error('The account is signed out.');
    const url = new URL(settingFrom(env, 'CODEX_MODELS_URL') ?? MODELS_URL);
    url.searchParams.set('client_version', NEWEST_PROGRAM);
    const owner = ownerOf(token);
    const answer = await fetch(url, {
      headers: { authorization: `Bearer ${token}`, ...(owner && { 'chatgpt-account-id': owner }) },
      redirect: 'error',
      signal: AbortSignal.timeout(READ_LIMIT_MS),
    });
    if (!answer.ok) throw new Error(`The list was refused with ${answer.status}.`);
    const { models } = listSchema.parse(await answer.json());
    return models.map(({ slug, display_name: name = slug }) => ({
      provider: CODEX_PROVIDER_ID,
      id: slug,
      name,
      readsPictures: true,
    }));
  };
}

/** The subscription that a sign-in token speaks for. */
function ownerOf(token: string): string | undefined {
  const [, claims = ''] = token.split('.');
  try {
    const { data } = accountSchema.safeParse(JSON.parse(Buffer.from(claims, 'base64url').toString('utf8')));
    return data?.['https://api.openai.com/auth'].chatgpt_account_id;
  } catch {
    return undefined;
  }
}
