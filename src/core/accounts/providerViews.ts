import { PROVIDER_CATALOG } from '../../shared/providers.ts';
import type { ProviderView } from '../../shared/records/account.ts';
import type { AccountBackend } from './accountBackend.ts';

/** The providers as the connect controls offer them; one that can't be connected now says why. */
export function buildProviderViews(
  backendOf: (providerId: string) => Pick<AccountBackend, 'authTypes' | 'unavailable'>,
): readonly ProviderView[] {
  return PROVIDER_CATALOG.map(({ id, name }) => {
    const backend = backendOf(id);
    const unavailable = backend.unavailable?.(id);
    return { id, name, signIn: [...backend.authTypes(id)], ...(unavailable && { unavailable }) };
  });
}
