/*
 * Reads the person's repositories from a code host when first shown, narrows them by a search text
 * and adds one at a time. The caller supplies the reading, the adding and the test for what is
 * added already, so nothing here depends on a particular host. A failed read leaves an error with
 * a button that runs the same load again. The search works on the list already read and doesn't
 * ask the host.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { ForgeProject } from '../../../../shared/forge/forgeKinds.ts';
import {
  designRetry,
  settingsAddProjectAdd,
  settingsAddProjectAdding,
  settingsAddProjectHostAdded,
  settingsAddProjectHostCut,
  settingsAddProjectHostFind,
  settingsAddProjectHostNone,
  settingsAddProjectHostPrivate,
  settingsAddProjectHostReading,
  settingsAddProjectHostRepos,
} from '../../../../shared/i18n/messages.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, TextField } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';

/** What a code host lists of the person's repositories. */
export interface HostListing {
  readonly projects: readonly ForgeProject[];
  /** False when there are more than it gave. */
  readonly complete: boolean;
}

export interface HostReposProps {
  /** What a person calls the host. */
  readonly host: string;
  readonly read: () => Promise<HostListing>;
  /** Whether a repository is one of the captain's projects already. */
  readonly isAdded: (project: ForgeProject) => boolean;
  /**
   * Its result isn't used; its end frees the buttons for the next one.
   */
  readonly onAdd: (project: ForgeProject) => Promise<unknown>;
}

/** The person's repositories on a code host that they signed in to, each to be added with one press. */
export function HostRepos({ host, read, isAdded, onAdd }: HostReposProps) {
  // Null until a read has succeeded, which is different from a listing without projects: that one
  // shows the search field and a note.
  const [listing, setListing] = useState<HostListing | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [wanted, setWanted] = useState('');
  // Full name of the repository being added. It disables the buttons of all the others too, while
  // the changed label appears on this one alone.
  const [adding, setAdding] = useState<string | null>(null);
  // Clears the error before reading, so a retry shows the reading line again in place of the old
  // failure.
  const load = async () => {
    setError(null);
    try {
      setListing(await read());
    } catch (problem) {
      setError(failureWords(problem));
    }
  };
  // An effect event sees the latest props without being a dependency. The effect can therefore run
  // once on mount, and a parent that passes a new read function on each render doesn't cause
  // another read.
  const onShown = useEffectEvent(load);
  useEffect(() => void onShown(), []);
  // Both sides are reduced before they are compared, so "cool app" finds "me/My-Cool_App":
  // "coolapp" is part of "me/mycoolapp". An empty search is part of every name and keeps the whole
  // list.
  const found = listing?.projects.filter(({ fullName }) => reduced(fullName).includes(reduced(wanted))) ?? [];
  const add = async (project: ForgeProject) => {
    setAdding(project.fullName);
    await onAdd(project);
    setAdding(null);
  };
  // The note for nothing found covers an empty listing as well as a search without a match. The
  // one for a cut listing stands on its own, since the repository that is missed may be among
  // those the host didn't give.
  return (
    <SettingRow
      name={`repos-${host}`}
      title={settingsAddProjectHostRepos({ host })}
      line={listing === null && error === null ? settingsAddProjectHostReading() : undefined}
      error={error}
      below={
        listing && (
          <>
            <TextField
              type="search"
              aria-label={settingsAddProjectHostFind()}
              placeholder={settingsAddProjectHostFind()}
              value={wanted}
              onChange={({ target }) => setWanted(target.value)}
            />
            <ul className="projects-host-repos">
              {found.map((project) => (
                <li key={project.fullName}>
                  <span>
                    {project.fullName}
                    {project.private && <small> {settingsAddProjectHostPrivate()}</small>}
                  </span>
                  {isAdded(project) ? (
                    <small>{settingsAddProjectHostAdded()}</small>
                  ) : (
                    <Button size="sm" disabled={adding !== null} onClick={() => void add(project)}>
                      {adding === project.fullName ? settingsAddProjectAdding() : settingsAddProjectAdd()}
                    </Button>
                  )}
                </li>
              ))}
            </ul>
            {found.length === 0 && <p className="projects-host-note">{settingsAddProjectHostNone()}</p>}
            {!listing.complete && <p className="projects-host-note">{settingsAddProjectHostCut()}</p>}
          </>
        )
      }
    >
      {error !== null && <Button onClick={() => void load()}>{designRetry()}</Button>}
    </SettingRow>
  );
}

/** A name as people mean it, who rarely know its dashes. */
function reduced(name: string): string {
  // Drops spaces, underscores and dashes and ignores case. Slashes and dots stay, so an owner and
  // a name remain apart.
  return name.toLowerCase().replace(/[\s_-]/g, '');
}
