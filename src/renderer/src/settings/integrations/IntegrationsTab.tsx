import { PrivateSiteRows } from './PrivateSiteRows.tsx';
import { SignInRows } from './SignInRows.tsx';

/** What outside this computer tasks may use in the captain's name. */
export function IntegrationsTab() {
  return (
    <>
      <SignInRows />
      <PrivateSiteRows />
    </>
  );
}
