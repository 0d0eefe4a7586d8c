/*
 * Draws the choice of who answers the app's small questions, and a switch for each use that isn't
 * always on. The facts come in through `held`; a change sends a request to `ambrovex.decisions`
 * and puts the returned view, beside the unchanged models, back through `held.save`. What must be
 * agreed to first waits in a row's own state and opens a `Consent` below that row. A question
 * closes on its yes once the save reports success, so a failure leaves it open.
 */
import { useState } from 'react';
import {
  settingsDecisions,
  settingsDecisionsActions,
  settingsDecisionsAllow,
  settingsDecisionsAllowUse,
  settingsDecisionsAnswerWith,
  settingsDecisionsEfficient,
  settingsDecisionsHeld,
  settingsDecisionsKey,
  settingsDecisionsLine,
  settingsDecisionsOutsideChoice,
  settingsDecisionsOutsideCost,
  settingsDecisionsOutsideShared,
  settingsDecisionsRejected,
  settingsDecisionsRemove,
  settingsDecisionsReplaceKey,
  settingsDecisionsTurnOff,
  settingsDecisionsTurnOn,
  settingsDecisionsTurnOnUse,
  settingsDecisionsUses,
  settingsDecisionsYourKey,
} from '../../../../../shared/i18n/messages.ts';
import { egressOf } from '../../../../../shared/records/decisions.ts';
import type {
  DecisionsView,
  DecisionUseView,
  Disclosure,
  NativeDecisionView,
} from '../../../../../shared/records/decisionsView.ts';
import { Button, SecretField } from '../../../design/index.ts';
import { SettingGroup } from '../../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../../settingRows/SettingSelect.tsx';
import { SwitchRow } from '../../../settingRows/SwitchRow.tsx';
import type { HeldSetting } from '../../../settingRows/useSettingSave.ts';
import {
  type AnswererChoice,
  answererGroups,
  autoChoice,
  chosenAnswerer,
  wantsConsent,
} from './answererChoices.ts';
import { Consent } from './Consent.tsx';
import type { DecisionFacts } from './useDecisions.ts';
import './DecisionsGroup.css';

interface RowProps {
  readonly facts: DecisionFacts;
  readonly held: HeldSetting<DecisionFacts>;
}

/** Who answers the app's small questions, and which it may ask. */
export function DecisionsGroup({ held }: Pick<RowProps, 'held'>) {
  const { value, error } = held;
  return (
    <SettingGroup title={settingsDecisions()} line={settingsDecisionsLine()}>
      {value === null ? (
        <SettingRow name="decision-model" title={settingsDecisionsEfficient()} error={error} />
      ) : (
        <>
          <AnswererRow facts={value} held={held} />
          <h3 className="decision-uses">{settingsDecisionsUses()}</h3>
          {value.view.uses.map((use) => (
            <UseRow key={use.id} use={use} facts={value} held={held} />
          ))}
        </>
      )}
    </SettingGroup>
  );
}

/**
 * Keeps two answerers apart: the saved one, which the select shows, and the one in `asked`, which
 * waits for a yes. The select therefore stays on the saved one until the yes has gone through.
 */
function AnswererRow({ facts, held }: RowProps) {
  const [asked, setAsked] = useState<AnswererChoice | null>(null);
  const { view, models } = facts;
  const groups = answererGroups(view, models);
  const chosen = chosenAnswerer(view, groups);
  const listed = [autoChoice(), ...groups.flatMap(({ options }) => options)];
  const isListed = listed.some(({ value }) => value === chosen.value);
  // A saved answerer that no group lists any more is added here, as the select would otherwise
  // have no option for its value.
  const options = [autoChoice(), ...(isListed ? [] : [chosen])];
  const natives = view.natives.filter(({ keyStored }) => keyStored);
  const isOutside = isListed && egressOf(chosen.answerer) !== undefined;
  // Chosen but not yet agreed to: the row says so and offers the question again. Once it is agreed
  // to, the row offers the way back to auto instead.
  const isHeld = isOutside && wantsConsent(chosen, view);
  // Resolves to whether the save went through, which the key forms wait for before they close. The
  // models are carried over from `facts`, as the request returns a view alone.
  const change = (request: () => Promise<DecisionsView>) =>
    held.save(async () => ({ ...facts, view: await request() }));
  const choose = (to: AnswererChoice, isConsented = false) => {
    // `egress` is taken out so that one entry can be added and the others kept. With an earlier
    // entry for `a` and a yes for `b`, `given` has both; without a yes it goes back as it was.
    const { egress, ...settings } = view.settings;
    const outside = egressOf(to.answerer);
    const consent = { enabled: true, consentedVersion: view.approvalVersion };
    const given = isConsented && outside !== undefined ? { ...egress, [outside]: consent } : egress;
    return change(() => ambrovex.decisions.set({ ...settings, answerer: to.answerer, egress: given }));
  };
  return (
    <SettingRow
      name="decision-model"
      title={settingsDecisionsEfficient()}
      line={isHeld && settingsDecisionsHeld({ model: chosen.name })}
      error={held.error}
      below={
        (asked || isOutside || natives.length > 0) && (
          <>
            {asked && (
              <OutsideConsent
                choice={asked}
                onCancel={() => setAsked(null)}
                onYes={async (key) => {
                  const { answerer } = asked;
                  // A typed key for a native answerer is stored before that answerer is chosen,
                  // and a failure there stops the choice. With no key, or an answerer of another
                  // kind, there is nothing to store and the choice follows at once.
                  const isKept =
                    !key ||
                    answerer.kind !== 'native' ||
                    (await change(() => ambrovex.decisions.setKey(answerer.id, key)));
                  if (isKept && (await choose(asked, true))) setAsked(null);
                }}
              />
            )}
            <fieldset className="decision-actions" aria-label={settingsDecisionsActions()}>
              {isHeld && !asked && (
                <Button size="sm" onClick={() => setAsked(chosen)}>
                  {settingsDecisionsAnswerWith({ model: chosen.name })}
                </Button>
              )}
              {isOutside && !isHeld && (
                <Button size="sm" onClick={() => void choose(autoChoice())}>
                  {settingsDecisionsTurnOff({ model: chosen.name })}
                </Button>
              )}
              {natives.map((native) => (
                <NativeKey key={native.id} native={native} change={change} />
              ))}
            </fieldset>
          </>
        )
      }
    >
      <SettingSelect
        label={settingsDecisionsEfficient()}
        value={chosen.value}
        options={options}
        groups={groups}
        disabled={held.saving}
        onChange={(value) => {
          // The search goes through `listed`, so the option that was added for an unlisted
          // answerer does nothing when it is picked.
          const to = listed.find((one) => one.value === value);
          if (!to) return;
          const asks = wantsConsent(to, view);
          // Ends an earlier question too: picking a model that needs no consent while one is open
          // closes it and saves at once.
          setAsked(asks ? to : null);
          if (!asks) void choose(to);
        }}
      />
    </SettingRow>
  );
}

interface OutsideConsentProps {
  readonly choice: AnswererChoice;
  readonly onYes: (key: string) => Promise<void>;
  readonly onCancel: () => void;
}

function OutsideConsent({ choice, onYes, onCancel }: OutsideConsentProps) {
  const [key, setKey] = useState('');
  const { name, vendor = name, wantsKey } = choice;
  return (
    <Consent
      title={settingsDecisionsAnswerWith({ model: name })}
      disclosure={outsideDisclosure(vendor)}
      yes={settingsDecisionsAllow()}
      disabled={wantsKey === true && key.trim() === ''}
      onYes={() => void onYes(key)}
      onCancel={onCancel}
    >
      {wantsKey && <KeyField model={name} vendor={vendor} value={key} onValue={setKey} />}
    </Consent>
  );
}

/**
 * Also serves a use's question when the use brings no disclosure of its own.
 */
function outsideDisclosure(vendor: string): Disclosure {
  return {
    shared: settingsDecisionsOutsideShared({ vendor }),
    cost: settingsDecisionsOutsideCost({ vendor }),
    choice: settingsDecisionsOutsideChoice(),
  };
}

interface KeyFieldProps {
  readonly model: string;
  readonly vendor: string;
  readonly value: string;
  readonly onValue: (value: string) => void;
}

/**
 * Takes the focus when it appears, which is why `Consent` leaves Cancel without it when there are
 * children.
 */
function KeyField({ model, vendor, value, onValue }: KeyFieldProps) {
  return (
    <SecretField
      autoFocus
      aria-label={settingsDecisionsKey({ model })}
      placeholder={settingsDecisionsYourKey({ vendor })}
      value={value}
      onValue={onValue}
    />
  );
}

interface NativeKeyProps {
  readonly native: NativeDecisionView;
  readonly change: (request: () => Promise<DecisionsView>) => Promise<boolean>;
}

/** The key that is stored for a vendor's own model, to be replaced or removed. */
function NativeKey({ native: { id, name: model, vendor, state }, change }: NativeKeyProps) {
  // Null while the field is closed, an empty string once it is open. The Replace button opens the
  // field on the first press and submits the form after that.
  const [key, setKey] = useState<string | null>(null);
  return (
    <form
      className="decision-key"
      onSubmit={async (event) => {
        event.preventDefault();
        // An empty key is not sent. The field closes once the key is stored; after a failure it
        // stays, with what was typed.
        if (key && (await change(() => ambrovex.decisions.setKey(id, key)))) setKey(null);
      }}
    >
      {state === 'key-rejected' && <p>{settingsDecisionsRejected({ vendor })}</p>}
      {key !== null && <KeyField model={model} vendor={vendor} value={key} onValue={setKey} />}
      <Button size="sm" type={key === null ? 'button' : 'submit'} onClick={() => key === null && setKey('')}>
        {settingsDecisionsReplaceKey({ model })}
      </Button>
      <Button size="sm" onClick={() => void change(() => ambrovex.decisions.removeKey(id))}>
        {settingsDecisionsRemove({ model })}
      </Button>
    </form>
  );
}

function UseRow({ use, facts, held }: RowProps & { readonly use: DecisionUseView }) {
  const [isAsking, setAsking] = useState(false);
  // Comes after `useState`, as hooks have to run in the same order on each render. It also narrows
  // `use` to a kind that has the fields below.
  if (use.kind === 'always-on') return null;
  const { id, name, line, on, needsApproval, disclosure } = use;
  const chosen = chosenAnswerer(facts.view, answererGroups(facts.view, facts.models));
  const save = (change: { readonly on: boolean; readonly approve?: boolean; readonly agreed?: boolean }) =>
    held.save(async () => ({ ...facts, view: await ambrovex.decisions.use({ id, ...change }) }));
  return (
    <SwitchRow
      name={`decision-use-${id}`}
      title={name}
      line={line}
      checked={on}
      below={
        isAsking && (
          <Consent
            title={
              needsApproval
                ? settingsDecisionsAllowUse({ use: name, model: chosen.name })
                : settingsDecisionsTurnOnUse({ name })
            }
            disclosure={disclosure ?? outsideDisclosure(chosen.vendor ?? chosen.name)}
            yes={needsApproval ? settingsDecisionsAllow() : settingsDecisionsTurnOn()}
            onYes={async () => {
              // `approve` is true just when the use still needed approval; a question asked for
              // its disclosure alone sends false there. `agreed` goes along in both cases.
              if (await save({ on: true, approve: needsApproval, agreed: true })) setAsking(false);
            }}
            onCancel={() => setAsking(false)}
          />
        )
      }
      onChange={(turnOn) => {
        // Turning on asks when approval is needed or there is something to disclose; otherwise
        // `on` is sent alone, without `approve` or `agreed`. Turning off saves at once and closes
        // a question that is still open.
        const asks = turnOn && (needsApproval || disclosure !== undefined);
        setAsking(asks);
        if (!asks) void save({ on: turnOn });
      }}
    />
  );
}
