/*
 * Lays out the general tab: one group of rows about the app, then the sharing group. The tab holds
 * no settings itself. The cost limit row is handed its read and write functions here, and the
 * model row gets what the seat hook returns.
 */
import { formatDollars } from '../../../../shared/i18n/formats.ts';
import {
  panelSettingsGeneral,
  settingsCostLimit,
  settingsCostLimitLine,
} from '../../../../shared/i18n/messages.ts';
import { COST_LIMIT_DEFAULT_USD } from '../../../../shared/records/costLimit.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SavedSwitchRow } from '../../settingRows/SwitchRow.tsx';
import { useShellStore } from '../../state/shell.ts';
import { SteerwrightModelRow } from '../intelligence/SteerwrightModelRow.tsx';
import { useSteerwrightSeat } from '../intelligence/useSteerwrightSeat.ts';
import { DictationRows } from './DictationRows.tsx';
import { PurgeRow } from './PurgeRow.tsx';
import { ResetRow } from './ResetRow.tsx';
import { SharingGroup } from './SharingGroup.tsx';
import { StartAtLoginRow } from './StartAtLoginRow.tsx';
import { VersionRow } from './VersionRow.tsx';
import { YourPanelsRow } from './YourPanelsRow.tsx';

export function GeneralTab() {
  return (
    <>
      <GeneralGroup />
      <SharingGroup />
    </>
  );
}

function GeneralGroup() {
  // Start at login belongs to the home role; in a view the row isn't mounted, so it reads nothing
  // there.
  const isHome = useShellStore(({ thisMac }) => thisMac.role === 'home');
  // The seat hook is called inside the JSX, so that row can't go behind a condition: the order of
  // hooks would change between renders. The amount in the cost limit line is the default, not a
  // saved value.
  return (
    <SettingGroup title={panelSettingsGeneral()}>
      <SteerwrightModelRow held={useSteerwrightSeat()} />
      <SavedSwitchRow
        name="cost-limit"
        title={settingsCostLimit()}
        line={settingsCostLimitLine({ amount: formatDollars(COST_LIMIT_DEFAULT_USD, 'short') })}
        read={ambrovex.settings.getCostLimit}
        write={ambrovex.settings.setCostLimit}
      />
      <DictationRows />
      <YourPanelsRow />
      {isHome && <StartAtLoginRow />}
      <VersionRow />
      <PurgeRow />
      <ResetRow />
    </SettingGroup>
  );
}
