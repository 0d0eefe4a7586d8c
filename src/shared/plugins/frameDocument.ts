import { hookAttribute } from '../codeNames.ts';
import { escapeHtmlAttribute, escapeHtmlText } from '../common/htmlEscape.ts';
import { languageAttributes } from '../i18n/language.ts';
import type { Base } from '../looks/colorTokens.ts';
import type { PanelFrameConfig } from '../panels/frameConfig.ts';
import {
  FRAME_FONT_SOURCE,
  FRAME_IMAGE_SOURCE,
  FRAME_LIB_BOOT,
  FRAME_LIB_HOST,
  frameLibUrl,
  panelScriptSources,
} from './frameAddresses.ts';
import { FRAME_BRIDGE_SCRIPT, FRAME_BRIDGE_SHA256 } from './frameBridge.ts';

/** The base that a frame is drawn on; a colour theme reaches it later, as a style rule. */
export type FrameTheme = Base;

/** The element that holds a panel's configuration as JSON, and the one that the panel draws into. */
export const PANEL_CONFIG_ID = 'amx-panel-config';
export const PANEL_ROOT_ID = 'amx-panel-root';

interface DocumentParts {
  readonly theme: FrameTheme;
  readonly language: string;
  /** The document's content security policy, which decides what of the rest may run. */
  readonly csp: string;
  readonly title?: string;
  readonly style: string;
}

export interface FrameDocumentParts extends DocumentParts {
  /** The document waits to be shown, and starts nothing by itself. */
  readonly held: boolean;
  readonly html: string;
  readonly script?: string;
}

export interface PanelDocumentParts extends DocumentParts {
  readonly title: string;
  /** As JSON text: its digest is in the policy. */
  readonly importMap: string;
  readonly config: PanelFrameConfig;
  readonly libHost: string;
  readonly bootIntegrity: string;
}

/** The document of a card's HTML body. */
export function buildFrameDocument({ html, script, held, ...parts }: FrameDocumentParts): string {
  const body = script === undefined ? [html] : [html, `<script>${script}</script>`];
  return documentOf(parts, held ? ` ${hookAttribute('held')}` : '', [], body);
}

/** The document of a panel, whose code comes as modules. */
export function buildPanelDocument(panel: PanelDocumentParts): string {
  const { importMap, config, libHost, bootIntegrity } = panel;
  const boot = escapeHtmlAttribute(frameLibUrl(libHost, FRAME_LIB_BOOT));
  return documentOf(
    panel,
    '',
    [
      `<script type="importmap">${importMap}</script>`,
      `<script type="application/json" id="${PANEL_CONFIG_ID}">${scriptSafeJson(config)}</script>`,
      `<script type="module" src="${boot}" integrity="${escapeHtmlAttribute(bootIntegrity)}"></script>`,
    ],
    [`<div id="${PANEL_ROOT_ID}"></div>`],
  );
}

/** What a panel's document may load: inline styles, pictures written into it, and scripts that are named here. */
export function panelFrameCsp(
  inlineHashes: readonly string[],
  mountHost: string,
  libHost: string = FRAME_LIB_HOST,
): string {
  const inline = [FRAME_BRIDGE_SHA256, ...inlineHashes].map((hash) => `'${hash}'`);
  return [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `font-src ${FRAME_FONT_SOURCE}`,
    `img-src ${FRAME_IMAGE_SOURCE}`,
    `script-src ${[...inline, ...panelScriptSources(mountHost, libHost)].join(' ')}`,
  ].join('; ');
}

/** JSON that can stand inside a script element: nothing in it ends the element or opens a comment. */
export function scriptSafeJson(value: unknown): string {
  return JSON.stringify(value).replaceAll('<', '\\u003c');
}

/** The policy stands before everything that it rules, and the bridge before every script that may use it. */
function documentOf(
  { theme, language, csp, title, style }: DocumentParts,
  rootMark: string,
  head: readonly string[],
  body: readonly string[],
): string {
  const themed = `data-theme="${escapeHtmlAttribute(theme)}"`;
  return [
    '<!doctype html>',
    `<html ${languageAttributes(language)} ${themed}${rootMark}>`,
    '<head>',
    `<meta http-equiv="Content-Security-Policy" content="${escapeHtmlAttribute(csp)}">`,
    '<meta charset="utf-8">',
    ...(title === undefined ? [] : [`<title>${escapeHtmlText(title)}</title>`]),
    `<style>${style}</style>`,
    `<script>${FRAME_BRIDGE_SCRIPT}</script>`,
    ...head,
    '</head>',
    `<body ${themed}>`,
    ...body,
    '</body>',
    '</html>',
  ].join('\n');
}
