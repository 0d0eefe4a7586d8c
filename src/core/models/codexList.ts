import { z } from 'zod';
import { settingFrom } from '../../shared/common/environment.ts';
import { CODEX_PROVIDER_ID } from '../../shared/providers.ts';
import type { ResolvedProviderAuth } from '../accounts/accountVault.ts';
import { BODY_LIMIT_BYTES, createQuotaHttp } from '../quota/quotaHttp.ts';
import { codexHeaders } from '../quota/vendors/codex.ts';
import type { CatalogReader } from './servedModels.ts';

const MODELS_URL = 'https://chatgpt.com/backend-api/codex/models';
/** The service keeps models back from programs that it takes to be too old for them. */
const NEWEST_PROGRAM = '99.0.0';
/** Its instructions for each model make the list long. */
const LIST_LIMIT_BYTES = 8 * BODY_LIMIT_BYTES;

const listSchema = z.object({
  models: z.array(z.object({ slug: z.string(), display_name: z.string().optional() })).min(1),
});

/** The list that Codex itself gives of the models which a subscription may use. */
export function codexList(
  resolve: (accountId: string) => Promise<ResolvedProviderAuth | undefined>,
  env: Readonly<Record<string, string | undefined>> = process.env,
): CatalogReader {
  const http = createQuotaHttp();
  return async (accountId) => {
    const token = (await resolve(accountId))?.apiKey;
    if (token === undefined) throw new Error('The account is signed out.');
    const url = new URL(settingFrom(env, 'CODEX_MODELS_URL') ?? MODELS_URL);
    url.searchParams.set('client_version', NEWEST_PROGRAM);
    const { status, json } = await http(url, { headers: codexHeaders(token), limitBytes: LIST_LIMIT_BYTES });
    if (status !== 200) throw new Error(`The list was refused with ${status}.`);
    const { models } = listSchema.parse(json);
    return models.map(({ slug, display_name: name = slug }) => ({
      provider: CODEX_PROVIDER_ID,
      id: slug,
      name,
      readsPictures: true,
    }));
  };
}
