/*
 * Lays out the settings tab where a person manages accounts, custom connections and the models in
 * use. The seat and the decisions are each read by one hook here and handed down, so the sections
 * that show or change them share one held value. When the subscriptions have been refreshed, the
 * seat is read again, because what the accounts offer may have changed with it.
 */
import { settingsLocalSeatGroup, settingsSteerwrightGroup } from '../../../../shared/i18n/messages.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { CustomConnections } from './CustomConnections.tsx';
import { DecisionsGroup } from './decisions/DecisionsGroup.tsx';
import { useDecisions } from './decisions/useDecisions.ts';
import { IntelligenceBoard } from './IntelligenceBoard.tsx';
import { LocalSeatSection } from './LocalSeatSection.tsx';
import { ModelsBlock } from './models/ModelsBlock.tsx';
import { SteerwrightModelRow } from './SteerwrightModelRow.tsx';
import { Subscriptions } from './Subscriptions.tsx';
import { type SteerwrightSeatFacts, useSteerwrightSeat } from './useSteerwrightSeat.ts';

/** What the steerwright and the crew think with. */
export function IntelligenceTab() {
  // While the seat is unread its value is null, and isServed is then passed as true, so the words
  // about having no account don't flash up during loading.
  const seat = useSteerwrightSeat();
  const decisions = useDecisions();
  return (
    <>
      <Subscriptions
        steerwrightAccount={seat.value?.seat.accountId ?? null}
        isServed={seat.value === null || isServedLocally(seat.value)}
        onRefreshed={() => void seat.refresh()}
      />
      <CustomConnections />
      <IntelligenceBoard
        steerwrightModel={
          <SettingGroup title={settingsSteerwrightGroup()}>
            <SteerwrightModelRow held={seat} />
          </SettingGroup>
        }
        models={
          <>
            <ModelsBlock decisions={decisions.value} />
            <DecisionsGroup held={decisions} />
          </>
        }
        additionalSettings={
          seat.value?.local && (
            <SettingGroup title={settingsLocalSeatGroup()}>
              <LocalSeatSection />
            </SettingGroup>
          )
        }
      />
    </>
  );
}

/** Whether a model answers that needs no account: the steerwright's own, or one of the person's models file. */
function isServedLocally({ local, models }: SteerwrightSeatFacts): boolean {
  // Being switched on is not enough: an enabled seat with an endpoint but an empty model doesn't
  // count. One entry in the models list is enough without it.
  const isSeated = local?.enabled === true && local.endpoint !== '' && local.model !== '';
  return isSeated || models.models.length > 0;
}
