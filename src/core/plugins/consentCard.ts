import { DECLINE_ACTION_ID } from '../../shared/cards/actions.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { hookClass } from '../../shared/codeNames.ts';
import { fieldNames } from '../../shared/common/fieldNames.ts';
import { MESSAGES, type MessageName } from '../../shared/i18n/messages.ts';
import { type PlainMessageName, type Said, said, saidList, saidMark } from '../../shared/i18n/said.ts';
import type { ReadManifest } from '../../shared/panels/manifest.ts';
import { isPanelChange, PANEL_CHANGES } from '../../shared/panels/panelChanges.ts';
import { PERSONAL_ENTRY_FILES } from '../../shared/panels/panelFiles.ts';
import { PANEL_READ_WORDS } from '../../shared/panels/panelReadWords.ts';
import type { ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { PluginPlace } from './pluginSource.ts';
import type { FetchedPanel } from './readPanel.ts';

/** How the ids of these cards begin; the rest is the id of what would be added. */
export const CONSENT_CARD = 'card-plugin-';

export function consentCardId(pluginId: string): string {
  return CONSENT_CARD + pluginId;
}

export function consentActions(add: ClickOwner): HostCard['actions'] {
  return [
    { id: 'add', label: said('cardConsentAdd'), default: true, press: add },
    { id: DECLINE_ACTION_ID, label: said('cardConsentNotNow'), declines: true, press: () => ({}) },
  ];
}

/** Asks the captain for a panel that somebody else made, with all that it could do. */
export function consentCard(
  panel: FetchedPanel,
  place: PluginPlace,
  isUpdate: boolean,
  add: ClickOwner,
): HostCard {
  return {
    id: consentCardId(panel.id),
    title: said('cardConsentTitle', { name: panel.title }),
    // Whoever made it can call themselves anything.
    meta: '',
    body: bodyOf(panel, place, isUpdate),
    actions: consentActions(add),
  };
}

function bodyOf(panel: FetchedPanel, { spec }: PluginPlace, isUpdate: boolean): string {
  const { manifest, files } = panel;
  const asked = [...manifest.reads, ...manifest.sql];
  const summary = [
    ...(isUpdate ? [said('cardConsentNewVersion')] : []),
    readsOf(manifest),
    ...(files.some(({ path }) => path === PERSONAL_ENTRY_FILES.server) ? [said('cardConsentRunsCode')] : []),
  ];
  const rows = [row('cardConsentFrom', mono(spec)), ...rightsOf(manifest)];
  const details = [
    row('cardConsentMaker', escapeCardText(panel.name)),
    ...(manifest.version ? [row('cardConsentVersion', escapeCardText(manifest.version))] : []),
    ...(asked.length > 0 ? [row('cardConsentReads', mono(asked.join(', ')))] : []),
    row('cardConsentFiles', mono(files.map(({ path }) => path).join(', '))),
  ];
  return [
    ...summary.map((fact) => saidMark(fact, 'p')),
    `<dl>${rows.join('')}</dl>`,
    `<details><summary>${saidMark(said('cardConsentFullDetails'))}</summary><dl>${details.join('')}</dl></details>`,
  ].join('');
}

/** What a panel reads of the captain's, in a sentence. */
export function readsOf({ reads, sql }: ReadManifest): Said {
  const words = [...reads, ...sql].flatMap((name) => (isKnownRead(name) ? PANEL_READ_WORDS[name] : []));
  return words.length > 0
    ? said('cardConsentReadsList', { list: saidList([...new Set(words)]) })
    : said('cardConsentReadsNothing');
}

/** What a panel can do beside reading. */
export function rightsOf(manifest: ReadManifest): readonly string[] {
  const changes = manifest.changes
    .filter(isPanelChange)
    .flatMap((name) => NAMES.get(PANEL_CHANGES[name]) ?? []);
  return [
    row('cardConsentReaches', saidMark(said('cardConsentNothingOfYours'))),
    ...(manifest.moves ? [row('cardConsentMoves', saidMark(said('cardConsentMovesTasks')))] : []),
    row('cardConsentKeeps', saidMark(keeps(manifest.storage?.kv.maxBytes))),
    ...usesOf(manifest),
    ...(changes.length > 0 ? [row('cardConsentChanges', saidMark(saidList(changes)))] : []),
  ];
}

function usesOf(manifest: ReadManifest): readonly string[] {
  return Object.entries(manifest.integrations).map(([integration, { actions, events, why }]) => {
    const names = [...actions, ...events].join(', ') || integration;
    const line = saidMark(said('cardConsentUsesLine', { integration, names }));
    return row('cardConsentUses', why ? `${line}<br>${saidMark(said('cardConsentUsesWhy', { why }))}` : line);
  });
}

function keeps(maxBytes: number | undefined): Said {
  if (maxBytes === undefined) return said('cardConsentKeepsLittle');
  const size =
    maxBytes < 1024
      ? said('cardConsentBytes', { count: maxBytes })
      : said('cardConsentKilobytes', { size: String(Math.ceil(maxBytes / 1024)) });
  return said('cardConsentKeepsUpTo', { size });
}

export function row(label: PlainMessageName, value: string): string {
  return `<dt class="${hookClass('muted')}">${saidMark(said(label))}</dt><dd>${value}</dd>`;
}

export function mono(text: string): string {
  return `<span class="${hookClass('mono')}">${escapeCardText(text)}</span>`;
}

function isKnownRead(name: string): name is keyof typeof PANEL_READ_WORDS {
  return Object.hasOwn(PANEL_READ_WORDS, name);
}

const NAMES: ReadonlyMap<unknown, MessageName> = new Map(
  fieldNames(MESSAGES).map((name) => [MESSAGES[name], name]),
);
