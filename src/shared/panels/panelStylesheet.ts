import {
  COLORS_SHEET,
  EFFECTS_SHEET,
  REVEALS_SHEET,
  SPACING_SHEET,
  TYPOGRAPHY_SHEET,
} from '../looks/styleSheets.ts';
import { PANEL_ROOT_ID } from '../plugins/frameDocument.ts';
import { frameFontFaces } from '../plugins/frameFontFaces.ts';

/** A panel lies on its window, and only what says so can be selected. */
const BASE = `html, body { margin: 0; background: none; }
body { overflow-wrap: anywhere; cursor: default; user-select: none; }
/* Weak, so that the kit's controls and the panel's own rules win. */
:where(button) { padding: 0; border: 0; background: none; color: inherit; font: inherit; text-align: start; }`;

/** The frame is as tall as its document: a bar for scrolling would only take width from it. */
const AUTO_HEIGHT = `html { overflow: hidden; } body { display: flow-root; }`;
const FILL = `html, body, #${PANEL_ROOT_ID} { height: 100%; }
#${PANEL_ROOT_ID} { display: flex; flex-direction: column; }`;

let made: string | undefined;

/** The style sheet of a panel's document: one that is as tall as what it draws, or one that fills its frame. */
export function panelStylesheet(autoHeight = false): string {
  made ??= [
    COLORS_SHEET,
    TYPOGRAPHY_SHEET,
    SPACING_SHEET,
    EFFECTS_SHEET,
    REVEALS_SHEET,
    frameFontFaces(),
    BASE,
  ].join('\n');
  return `${made}\n${autoHeight ? AUTO_HEIGHT : FILL}`;
}
