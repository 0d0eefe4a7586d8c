/*
 * Draws one secret as a row that opens to its uses, its rules and what can be done with it. Nearly
 * everything is worked out from `view` at each drawing; the row itself remembers only whether it
 * is open and whether its value is being replaced. Buttons send commands through `act`, and a
 * question about this secret takes the place of the buttons until it is answered.
 */
import { useState } from 'react';
import {
  settingsSecretsCopy,
  settingsSecretsCopyNoPerson,
  settingsSecretsForget,
  settingsSecretsManageIntegrations,
  settingsSecretsManageUsage,
  settingsSecretsRemove,
  settingsSecretsReplace,
  settingsSecretsReview,
  settingsSecretsWait,
} from '../../../../shared/i18n/messages.ts';
import type { SecretEntry, SecretsView } from '../../../../shared/records/secretsView.ts';
import { Button } from '../../design/index.ts';
import { shellStore } from '../../state/shell.ts';
import { OpeningRow } from './OpeningRow.tsx';
import { SecretQuestion } from './SecretQuestion.tsx';
import { SecretValueForm } from './SecretValueForm.tsx';
import { decisionWords, lineOfUse, secretLine, secretName } from './secretWords.ts';
import type { HeldSecrets } from './useSecrets.ts';

/** The newest uses that a secret shows of itself; the history has all. */
const USES_SHOWN = 5;

export interface SecretRowProps {
  readonly entry: SecretEntry;
  readonly view: SecretsView;
  readonly secrets: HeldSecrets;
}

/** One secret: who got it, what was decided about it, and what can be done with it. */
export function SecretRow({ entry, view, secrets }: SecretRowProps) {
  const { ref, keptFor } = entry;
  const { act } = secrets;
  const [isOpen, setOpen] = useState(false);
  // Survives closing the row, so the form is there again on opening, but with an empty value,
  // since the closed body was unmounted.
  const [isReplaced, setReplaced] = useState(false);
  const waiting = view.uses.filter((use) => use.secrets.includes(ref));
  // A request can stand in both `uses` and `history`. Leaving the waiting ones out of `past` keeps
  // them from being counted twice and from giving two list items the same key.
  const live = new Set(waiting.map(({ request }) => request));
  const past = view.history.filter((use) => use.secrets.includes(ref) && !live.has(use.request));
  // Counts all past uses, not just the five shown. An entry without `times` counts as one: a
  // waiting use without it and a past one with 3 make 4.
  const requests = [...waiting, ...past].reduce((sum, { times = 1 }) => sum + times, 0);
  const rules = view.rules.filter((rule) => rule.secret === ref);
  const { question } = view;
  // A question holds the row open whatever `isOpen` says, so a toggle meanwhile shows its effect
  // only once the question is gone.
  const isAsked = question?.about.kind === 'entry' && question.about.ref === ref;
  // Waiting uses are all listed, and only past ones are cut to `USES_SHOWN`. Removing a rule sends
  // the whole remaining list, filtered from `view.rules` and not from `rules`: sending just this
  // secret's rules would leave out those of the other secrets. The buttons give way while the
  // value form or a question is there. A secret with `keptFor` gets a way to its settings section
  // in place of replacing and forgetting.
  return (
    <li className="secrets-row" data-secret-row={ref}>
      <OpeningRow
        title={secretName(entry)}
        line={secretLine(entry, requests)}
        isOpen={isOpen || isAsked}
        onToggle={() => setOpen(!isOpen)}
        marks={{ 'data-secret-asks': ref }}
      >
        {(waiting.length > 0 || past.length > 0) && (
          <ul className="secrets-uses">
            {[...waiting, ...past.slice(0, USES_SHOWN)].map((use) => (
              <li key={use.request}>
                <span className="secrets-words">
                  <span dir="auto">{use.program}</span>
                  <small>{lineOfUse(use)}</small>
                </span>
                {use.state === 'waiting' && (
                  <Button size="sm" onClick={() => void act({ kind: 'review-use', request: use.request })}>
                    {settingsSecretsReview()}
                  </Button>
                )}
              </li>
            ))}
          </ul>
        )}
        {rules.length > 0 && (
          <ul className="secrets-uses">
            {rules.map((rule) => (
              <li key={rule.id}>
                <span className="secrets-words" dir="auto">
                  {decisionWords(rule, secretName(entry))}
                </span>
                <Button
                  size="sm"
                  onClick={() =>
                    void act({ kind: 'save-rules', rules: view.rules.filter(({ id }) => id !== rule.id) })
                  }
                >
                  {settingsSecretsRemove()}
                </Button>
              </li>
            ))}
          </ul>
        )}
        {isReplaced && (
          <SecretValueForm
            entry={entry}
            secrets={secrets}
            onClose={() => setReplaced(false)}
            from={`[data-secret-asks="${ref}"]`}
          />
        )}
        {isAsked && <SecretQuestion question={question} secrets={secrets} />}
        {!isReplaced && !isAsked && (
          <div className="secrets-buttons">
            <CopyButton entry={entry} copy={view.copy} secrets={secrets} />
            {keptFor ? (
              <ManageButton keptFor={keptFor} />
            ) : (
              <>
                <Button size="sm" onClick={() => setReplaced(true)}>
                  {settingsSecretsReplace()}
                </Button>
                <Button size="sm" danger onClick={() => void act({ kind: 'forget', ref })}>
                  {settingsSecretsForget()}
                </Button>
              </>
            )}
          </div>
        )}
      </OpeningRow>
    </li>
  );
}

interface CopyButtonProps {
  readonly entry: SecretEntry;
  readonly copy: SecretsView['copy'];
  readonly secrets: HeldSecrets;
}

/** The program copies the value itself: it never comes here. */
function CopyButton({ entry: { ref, version, revision }, copy, secrets: { isBusy, act } }: CopyButtonProps) {
  // An undefined `copy` means that no button is offered at all, as opposed to one that is shown
  // but refuses.
  if (copy === undefined) return null;
  // The lasting reason comes before the passing one: with `no-confirmation` the words stay the
  // same while something else is busy, and they are also written beside the button. Being busy is
  // told only in the title.
  const why =
    copy === 'no-confirmation' ? settingsSecretsCopyNoPerson() : isBusy ? settingsSecretsWait() : undefined;
  return (
    <>
      <Button
        size="sm"
        aria-disabled={why !== undefined}
        title={why}
        onClick={() => {
          // `aria-disabled` doesn't stop clicks as `disabled` would, so the handler has to check
          // for itself. The command names the version and revision this row was drawn with.
          if (why === undefined) void act({ kind: 'copy', ref, version, revision });
        }}
      >
        {settingsSecretsCopy()}
      </Button>
      {copy === 'no-confirmation' && <small>{why}</small>}
    </>
  );
}

/** What the app keeps for a service of its own is changed where it was given. */
function ManageButton({ keptFor }: { readonly keptFor: NonNullable<SecretEntry['keptFor']> }) {
  // Read once per drawing without subscribing, so a later change of the sections doesn't redraw
  // this button by itself.
  const { settingsSections, openSettings } = shellStore.getState();
  // Whatever isn't `usage-report` leads to the integrations.
  const section = keptFor === 'usage-report' ? 'usage' : 'integrations';
  // Without that section there is nowhere to lead, so no button is drawn.
  if (!settingsSections.includes(section)) return null;
  return (
    <Button size="sm" onClick={() => openSettings(section)}>
      {keptFor === 'usage-report' ? settingsSecretsManageUsage() : settingsSecretsManageIntegrations()}
    </Button>
  );
}
