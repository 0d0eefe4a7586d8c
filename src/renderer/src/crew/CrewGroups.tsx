/*
 * Writes the name of each crew group that is shown and, when there is more than one page of
 * groups, the two buttons that step between pages. The state lives in liveCrew, outside React, and
 * is read through one subscription function and three snapshots. The buttons hand the neighbouring
 * page number back to liveCrew and keep no state here.
 */
import { useSyncExternalStore } from 'react';
import {
  crewNextComputers,
  crewNextProjects,
  crewPreviousComputers,
  crewPreviousProjects,
  crewProjectGroups,
  crewUnavailableComputer,
  crewWorkComputers,
} from '../../../shared/i18n/messages.ts';
import { Button } from '../design/index.ts';
import { CommandKey } from '../keys/CommandKey.tsx';
import { useShellStore } from '../state/shell.ts';
import { liveCrew } from './liveCrew.ts';

/**
 * Made once, outside the component: a new function at each render would have React subscribe anew
 * each time.
 */
const subscribe = (listener: () => void) => liveCrew.subscribe(listener);
/**
 * Pages count from 0, so of three pages the last is 2.
 */
const readPage = () => liveCrew.page;
const readPages = () => liveCrew.pages;
/** React compares what it reads: a new list each time would be a change each time. */
const readGroups = () => JSON.stringify(liveCrew.shownGroups.map(({ id, name }) => [id, name]));

/** The names of the groups beside the home's crew, and the way to those that don't fit on the stage. */
export function CrewGroups({ isInteractive }: { readonly isInteractive: boolean }) {
  const page = useSyncExternalStore(subscribe, readPage);
  const pages = useSyncExternalStore(subscribe, readPages);
  // The snapshot is a string, which React compares by its content, so it is parsed back into pairs
  // only here. The parsed list is new at each render and must not serve as a snapshot itself.
  const groups: readonly (readonly [id: string, name: string])[] = JSON.parse(
    useSyncExternalStore(subscribe, readGroups),
  );
  const byProject = useShellStore(({ appearance }) => appearance.crewGrouping === 'project');
  // A group with an empty name gets the words for an unavailable computer. The disabled buttons
  // are what keeps setPage in range: with three pages, page 0 has no previous and page 2 has no
  // next.
  return (
    <>
      {groups.map(([id, name]) => (
        <span key={id} className="crew-group" data-crew-group={id} dir="auto">
          {name || crewUnavailableComputer()}
        </span>
      ))}
      {pages > 1 && (
        <nav
          className="crew-pages"
          aria-label={byProject ? crewProjectGroups() : crewWorkComputers()}
          data-crew-pages={`${page} ${pages}`}
          data-by-project={byProject}
        >
          <Button
            variant="ghost"
            data-crew-page="previous"
            data-key-command="computers.previous"
            disabled={!isInteractive || page === 0}
            onClick={() => liveCrew.setPage(page - 1)}
          >
            {byProject ? crewPreviousProjects() : crewPreviousComputers()}
            <CommandKey command="computers.previous" />
          </Button>
          <Button
            variant="ghost"
            data-crew-page="next"
            data-key-command="computers.next"
            disabled={!isInteractive || page === pages - 1}
            onClick={() => liveCrew.setPage(page + 1)}
          >
            {byProject ? crewNextProjects() : crewNextComputers()}
            <CommandKey command="computers.next" />
          </Button>
        </nav>
      )}
    </>
  );
}
