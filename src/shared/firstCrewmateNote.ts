import { hookAttribute } from './codeNames.ts';
import { escapeHtmlText } from './common/htmlEscape.ts';
import { inLanguage, SOURCE_LANGUAGE } from './i18n/language.ts';
import {
  firstCrewmateLater,
  firstCrewmateLaterCard,
  firstCrewmateLaterWhat,
  firstCrewmateNow,
  firstCrewmateNowWatch,
  firstCrewmateNowWorks,
  firstCrewmateTitle,
} from './i18n/messages.ts';

const STYLE = `
.first { display: grid; grid-template-columns: repeat(auto-fit, minmax(200px, 1fr)); gap: var(--space-3); }
.first section { display: grid; grid-template-columns: 72px 1fr; align-items: center; column-gap: var(--space-3); padding: var(--space-3); border: 1px solid var(--line-1); border-radius: var(--radius-m); background: var(--bg-0); }
.first h3 { grid-column: 2; margin: 0; color: var(--fg-3); font-size: var(--text-xs); font-weight: var(--weight-medium); }
.first p { grid-column: 2; margin: 0; }
.first p + p { color: var(--fg-2); font-size: var(--text-sm); }
.first .mark { position: relative; grid-row: 1 / span 3; width: 72px; height: 72px; pointer-events: none; }
.first svg { display: block; width: 100%; height: 100%; fill: none; stroke: var(--wire-accent); stroke-width: 1.5; stroke-linejoin: round; }
`;

/** What the stage draws live where it can, and else shows as it stands. */
const CREWMATE = '<path d="M36 16l17 10v20l-17 10-17-10v-20z"/><path d="M19 26l17 10 17-10M36 36v20"/>';
const CARD = '<rect x="14" y="20" width="44" height="32" rx="5"/><path d="M21 29h22M21 36h30M21 44h10"/>';

export interface FirstCrewmateNote {
  readonly title: string;
  readonly body: string;
}

/** The note at the start of the first crewmate, as it is saved; windows draw `firstCrewmateNote` in its place. */
export const FIRST_CREWMATE_NOTE: FirstCrewmateNote = inLanguage(SOURCE_LANGUAGE, firstCrewmateNote);

/** What happens now and what comes later, in the current language. */
export function firstCrewmateNote(): FirstCrewmateNote {
  const still = (drawing: string) =>
    `<svg viewBox="0 0 72 72" aria-hidden="true" ${hookAttribute('stage-still')}>${drawing}</svg>`;
  const part = (mark: string, [heading, ...says]: readonly string[]) =>
    `<section>${mark}<h3>${escapeHtmlText(heading ?? '')}</h3>${says.map((line) => `<p>${escapeHtmlText(line)}</p>`).join('')}</section>`;
  const body = [
    `<style>${STYLE}</style>`,
    '<div class="first">',
    part(`<div class="mark" ${hookAttribute('stage')}="crewmate">${still(CREWMATE)}</div>`, [
      firstCrewmateNow(),
      firstCrewmateNowWorks(),
      firstCrewmateNowWatch(),
    ]),
    part(`<div class="mark">${still(CARD)}</div>`, [
      firstCrewmateLater(),
      firstCrewmateLaterCard(),
      firstCrewmateLaterWhat(),
    ]),
    '</div>',
    `<script ${hookAttribute('part')}="stage"></script>`,
  ].join('');
  return { title: firstCrewmateTitle(), body };
}
