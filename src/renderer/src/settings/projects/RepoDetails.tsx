/*
 * Edits a repository's name, address and scope as one form and saves them with one call. What is
 * shown is the saved values overlaid with what was typed, so a field nobody touched keeps
 * following `repo`. Trimmed copies decide whether the form can be saved and which fields are sent.
 * The typed values are dropped only once saving has worked.
 */
import { type FormEvent, useId, useState } from 'react';
import {
  settingsAddProjectName,
  settingsProjectsAddress,
  settingsProjectsAddressNone,
  settingsProjectsDetails,
  settingsProjectsFolder,
  settingsProjectsSaveDetails,
  settingsProjectsScope,
  settingsProjectsScopeHint,
} from '../../../../shared/i18n/messages.ts';
import type { RepoView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, TextField } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';

/** What a repository is called, where it lives and what belongs to it; saved together. */
export function RepoDetails({ repo }: { readonly repo: RepoView }) {
  // A missing address or scope becomes an empty string, since the text fields need one and the
  // comparisons below then work alike for all three.
  const saved = { name: repo.name, origin: repo.origin ?? '', scope: repo.scope ?? '' };
  // Holds only the fields that were edited, not a copy of the form.
  const [typed, setTyped] = useState<Partial<typeof saved>>({});
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const id = useId();
  const shown = { ...saved, ...typed };
  // The fields themselves show the untrimmed text, so a space can be typed between words. With
  // "App" saved, typing "App " trims back to "App" and doesn't count as a change.
  const [name, origin, scope] = [shown.name.trim(), shown.origin.trim(), shown.scope.trim()];
  const isChanged = name !== saved.name || origin !== saved.origin || scope !== saved.scope;
  // A project that has an address can get another one, but not lose it.
  const isWhole = name !== '' && (origin !== '' || saved.origin === '');
  const save = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setSaving(true);
    setError(null);
    try {
      // Only fields that differ are sent, so saving a new name doesn't write back an address that
      // may have changed meanwhile. An emptied scope is sent as null, to tell clearing it from
      // leaving it out.
      await ambrovex.repos.configure(repo.id, {
        ...(name !== saved.name && { name }),
        ...(origin !== saved.origin && { origin }),
        ...(scope !== saved.scope && { scope: scope === '' ? null : scope }),
      });
      // From here the fields show `repo` again. After a failure this step is skipped, and the
      // person's text stays for another try.
      setTyped({});
    } catch (problem) {
      setError(failureWords(problem));
    } finally {
      setSaving(false);
    }
  };
  // Gives the properties shared by the three fields. The update builds on the latest typed values,
  // so editing one part keeps the edits of the others. The id matches the `htmlFor` of the part's
  // label.
  const field = (part: keyof typeof saved) => ({
    id: `${id}-${part}`,
    value: shown[part],
    onChange: ({ target }: { readonly target: { readonly value: string } }) =>
      setTyped((others) => ({ ...others, [part]: target.value })),
  });
  return (
    <SettingGroup title={settingsProjectsDetails()}>
      <form className="projects-details" data-setting="details" onSubmit={(event) => void save(event)}>
        <label htmlFor={`${id}-name`}>{settingsAddProjectName()}</label>
        <TextField {...field('name')} />
        <label htmlFor={`${id}-origin`}>{settingsProjectsAddress()}</label>
        <TextField
          {...field('origin')}
          dir="ltr"
          inputMode="url"
          placeholder={settingsProjectsAddressNone()}
        />
        <span>{settingsProjectsFolder()}</span>
        <bdi dir="ltr" className="projects-path">
          {repo.path}
        </bdi>
        <label htmlFor={`${id}-scope`}>{settingsProjectsScope()}</label>
        <textarea
          {...field('scope')}
          className="kit-field"
          rows={3}
          placeholder={settingsProjectsScopeHint()}
        />
        <div className="projects-details-end">
          <SettingError error={error} surface="details" />
          <Button type="submit" variant="primary" pending={isSaving} disabled={!isChanged || !isWhole}>
            {settingsProjectsSaveDetails()}
          </Button>
        </div>
      </form>
    </SettingGroup>
  );
}
