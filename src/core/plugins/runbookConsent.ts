/*
 * Builds the card that asks for a runbook, without changing any record. The body is one HTML
 * string: the notes and description first, then where it comes from, a section for each panel it
 * brings, and the folded details last. A press on its buttons goes to the `add` that the caller
 * hands in.
 */
import { escapeCardText } from '../../shared/cards/text.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';
import type { ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import { consentActions, consentCardId, mono, readsOf, rightsOf, row } from './consentCard.ts';
import type { PluginPlace } from './pluginSource.ts';
import type { FetchedRunbook } from './readAddedRunbook.ts';

/**
 * What the installer knows and the runbook's own files don't say.
 */
export interface RunbookConsent {
  readonly place: PluginPlace;
  /**
   * True only if a version is already added under the id; one that merely waits doesn't count.
   */
  readonly isUpdate: boolean;
  /** The name of the runbook whose place it takes. */
  readonly turnsOff: string | undefined;
}

/** Asks the captain for a runbook that somebody else made: agents will go by what it says. */
export function runbookConsentCard(
  { manifest, files, panels }: FetchedRunbook,
  { place, isUpdate, turnsOff }: RunbookConsent,
  add: ClickOwner,
): HostCard {
  const { id, name, description, author, version } = manifest;
  const rows = [
    row('cardConsentFrom', mono(place.spec)),
    ...(turnsOff !== undefined
      ? [
          row(
            'cardConsentTurnsOff',
            `${escapeCardText(turnsOff)}<br>${saidMark(said('cardConsentTurnBackOn'))}`,
          ),
        ]
      : []),
  ];
  // The file list covers all that was fetched, even the files of panels left out of `panels`.
  const details = [
    row('cardConsentMaker', escapeCardText(author)),
    row('cardConsentVersion', escapeCardText(version)),
    row('cardConsentFiles', mono(files.map(({ path }) => path).join(', '))),
  ];
  // The card's id follows from the runbook's, which is how a press finds the waiting record again.
  // Parts that don't apply spread as empty arrays and leave no trace in the joined body.
  return {
    id: consentCardId(id),
    title: said('cardConsentTitle', { name }),
    meta: '',
    body: [
      ...(isUpdate ? [saidMark(said('cardConsentNewRunbook'), 'p')] : []),
      `<p>${escapeCardText(description)}</p>`,
      saidMark(said('cardConsentGuides'), 'p'),
      `<dl>${rows.join('')}</dl>`,
      ...(panels.length > 0 ? [saidMark(said('cardConsentBringsPanels'), 'p')] : []),
      ...panels.flatMap(({ title, manifest: panel }) => [
        `<h3>${escapeCardText(title)}</h3>`,
        saidMark(readsOf(panel), 'p'),
        `<dl>${rightsOf(panel).join('')}</dl>`,
      ]),
      `<details><summary>${saidMark(said('cardConsentFullDetails'))}</summary><dl>${details.join('')}</dl></details>`,
    ].join(''),
    actions: consentActions(add),
  };
}
