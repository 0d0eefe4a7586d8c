// Waits for the home's wiring of task browsers.

import type { BrowserNode } from '../../../shared/browser/engine.ts';

/** As the tree names them; those of dates and colours have names of their own. */
const FIELDS = new Set([
  ...['textbox', 'searchbox', 'combobox', 'spinbutton', 'slider'],
  ...['date', 'datetime', 'inputtime', 'colorwell'],
]);

/** Whether people put a value into it. `parent` tells the field from what lies in it. */
export function isField(
  { role, properties: { editable } }: BrowserNode,
  parent: BrowserNode | undefined,
): boolean {
  const { editable: around } = parent?.properties ?? {};
  return FIELDS.has(role.toLowerCase()) || (editable !== undefined && around === undefined);
}

/** A document in itself, whose parts are read one by one. */
export function isRichField({ properties: { editable } }: BrowserNode): boolean {
  return editable === 'richtext';
}
