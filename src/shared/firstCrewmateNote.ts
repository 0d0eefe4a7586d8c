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
.first { display: grid; grid-template-columns: repeat(auto-fit, minmax(250px, 1fr)); gap: var(--space-3); }
.first section { display: grid; overflow: clip; grid-template-columns: 132px 1fr; align-content: center; column-gap: var(--space-4); padding: var(--space-3); border: 1px solid var(--line-1); border-radius: var(--radius-m); background: var(--bg-0); }
.first h3 { grid-column: 2; margin: 0; color: var(--fg-3); font-size: var(--text-xs); font-weight: var(--weight-medium); }
.first p { grid-column: 2; margin: 0; }
.first p + p { color: var(--fg-2); font-size: var(--text-sm); }
.first .scene { position: relative; grid-row: 1 / span 3; align-self: center; width: 132px; height: 84px; }
.first .scene > * { position: absolute; inset: 0; margin: auto; }
.first .figure { width: 44px; height: 44px; }
.first .mate { inset: auto 8px 2px auto; width: 28px; height: 28px; }
.first svg { display: block; width: 100%; height: 100%; overflow: visible; fill: none; stroke: var(--wire-accent); stroke-width: 1.5; stroke-linejoin: round; }
`;

/** What the stage draws live where it can, and else shows as it stands. */
const STEERWRIGHT =
  '<path d="M22 1l16 9 5 23H1l5-23z"/><path d="M22 13l8 4 2 11H12l2-11zM22 1v12M38 10l-8 7M43 33l-11-5M1 33l11-5M6 10l8 7"/>';
const ORBIT =
  '<ellipse cx="66" cy="42" rx="54" ry="23" opacity=".4"/><path stroke="var(--wire-hot)" d="M112 31l9 5v11l-9 5-9-5V36zM103 36l9 5 9-5M112 41v11"/>';
const CARD = '<rect x="22" y="12" width="84" height="54" rx="6"/><path d="M32 25h30M32 36h62M32 46h44"/>';
const CREWMATE =
  '<path stroke="var(--wire-hot)" d="M14 3l10 5.5v11L14 25 4 19.5v-11zM4 8.5L14 14l10-5.5M14 14v11"/>';

export interface FirstCrewmateNote {
  readonly title: string;
  readonly body: string;
}

/** The note at the start of the first crewmate, as it is saved; windows draw `firstCrewmateNote` in its place. */
export const FIRST_CREWMATE_NOTE: FirstCrewmateNote = inLanguage(SOURCE_LANGUAGE, firstCrewmateNote);

/** What happens now and what comes later, in the current language. */
export function firstCrewmateNote(): FirstCrewmateNote {
  const still = (drawing: string, width: number, height: number) =>
    `<svg viewBox="0 0 ${width} ${height}" aria-hidden="true" ${hookAttribute('stage-still')}>${drawing}</svg>`;
  const mark = (name: string, look: string, drawing: string) =>
    `<div class="${look}" ${hookAttribute('stage')}="${name}">${drawing}</div>`;
  const part = (scene: string, [heading, ...says]: readonly string[]) =>
    `<section><div class="scene">${scene}</div><h3>${escapeHtmlText(heading ?? '')}</h3>${says.map((line) => `<p>${escapeHtmlText(line)}</p>`).join('')}</section>`;
  const body = [
    `<style>${STYLE}</style>`,
    '<div class="first">',
    part(
      // One still for both, which the viewer shows as a picture.
      mark('crew', 'orbit', still(`${ORBIT}<g transform="translate(44 25)">${STEERWRIGHT}</g>`, 132, 84)) +
        mark('steerwright', 'figure', ''),
      [firstCrewmateNow(), firstCrewmateNowWorks(), firstCrewmateNowWatch()],
    ),
    part(
      `<svg viewBox="0 0 132 84" aria-hidden="true">${CARD}</svg>${mark('crewmate', 'mate', still(CREWMATE, 28, 28))}`,
      [firstCrewmateLater(), firstCrewmateLaterCard(), firstCrewmateLaterWhat()],
    ),
    '</div>',
    `<script ${hookAttribute('part')}="stage"></script>`,
  ].join('');
  return { title: firstCrewmateTitle(), body };
}
