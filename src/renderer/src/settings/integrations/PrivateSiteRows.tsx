/*
 * Lists the allowed private sites with a button to remove each, and ends with a field that allows
 * another. Allowing and removing both run through the same save, so they share its busy state and
 * its error, which shows at the field. A site offered elsewhere arrives through the shell store
 * and just fills in the field.
 */
import { useEffect, useState } from 'react';
import {
  designRemove,
  settingsIntegrationsPrivateSites,
  settingsIntegrationsSiteName,
  taskBrowserSiteAllow,
  taskBrowserSiteLine,
} from '../../../../shared/i18n/messages.ts';
import { Button, TextField } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';

/** The sites that task browsers may open over plain http and in the private network. */
export function PrivateSiteRows() {
  // Undefined sites draw no rows, but the field below is there from the start.
  const { value, error, saving, save } = useSettingSave(ambrovex.browser.privateSites);
  const [name, setName] = useState('');
  // A card that offers a site leads here with its name, and only the press on Allow adds it.
  const asked = useShellStore(({ pendingPrivateSite }) => pendingPrivateSite);
  // Copies the offered name into the field and clears it in the store, so that it is taken once;
  // the null that follows ends the second run at the first line. Text already typed is replaced.
  useEffect(() => {
    if (asked === null) return;
    setName(asked);
    shellStore.setState({ pendingPrivateSite: null });
  }, [asked]);
  const allow = () =>
    void save(async () => {
      // Must come before the field is emptied: when the request fails, the typed name stays for
      // another try.
      const sites = await ambrovex.browser.allowPrivateSite(name.trim());
      setName('');
      // The sites after the change go back to save as the new value.
      return sites;
    });
  return (
    <SettingGroup title={settingsIntegrationsPrivateSites()} line={taskBrowserSiteLine()}>
      {value?.sites.map((site) => (
        <SettingRow key={site} name={`private-site ${site}`} title={site}>
          <Button size="sm" onClick={() => void save(() => ambrovex.browser.removePrivateSite(site))}>
            {designRemove()}
          </Button>
        </SettingRow>
      ))}
      <SettingRow name="private-site-allow" title={settingsIntegrationsSiteName()} error={error}>
        <TextField
          size="sm"
          aria-label={settingsIntegrationsSiteName()}
          placeholder="wiki.example"
          value={name}
          onChange={({ currentTarget }) => setName(currentTarget.value)}
          onKeyDown={({ key }) => {
            // The field isn't in a form, so Enter needs its own handling, with the same test for
            // an empty name as the button.
            if (key === 'Enter' && name.trim() !== '') allow();
          }}
        />
        <Button
          size="sm"
          variant="primary"
          pending={saving}
          disabled={name.trim() === ''}
          data-private-site-allow
          onClick={allow}
        >
          {taskBrowserSiteAllow()}
        </Button>
      </SettingRow>
    </SettingGroup>
  );
}
