import {
  designCancel,
  settingsIntegrationsAccept,
  settingsIntegrationsGoogleNotice,
  settingsIntegrationsNotice,
} from '../../../../shared/i18n/messages.ts';
import { INTEGRATION_KIND_NAMES } from '../../../../shared/integrations/integrationsView.ts';
import { NOTICE_ACCEPTED } from '../../../../shared/integrations/notice.ts';
import { AsideFrame } from '../../accounts/AsideFrame.tsx';
import { Button } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';

/** What the captain accepts right before each sign-in to Google: nothing opens without it. */
export function GoogleNotice({ onClose }: { readonly onClose: () => void }) {
  const { isBusy, error, run } = useRequest();
  const accept = async () => {
    if (await run(() => ambrovex.integrations.signIn('google', NOTICE_ACCEPTED))) onClose();
  };
  // What waits in the browser ends first, and says so.
  const leave = () => (isBusy ? void ambrovex.integrations.cancelSignIn() : onClose());
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape leaves the notice from any of its buttons.
    <div onKeyDown={closingOnEscape(leave)} data-integration-notice="google">
      <AsideFrame title={settingsIntegrationsNotice({ name: INTEGRATION_KIND_NAMES.google })}>
        <p>{settingsIntegrationsGoogleNotice()}</p>
        <SettingError error={error} surface="google-notice" />
        <div className="connect-aside-buttons">
          <Button autoFocus variant="primary" pending={isBusy} onClick={() => void accept()}>
            {settingsIntegrationsAccept()}
          </Button>
          <Button variant="ghost" onClick={leave}>
            {designCancel()}
          </Button>
        </div>
      </AsideFrame>
    </div>
  );
}
