import type { BrowserNode } from '../../../shared/browser/engine.ts';

/** As the tree names them. What lies in these is their value once more, or the browser's own. */
const PLAIN_FIELDS = new Set([
  ...['textbox', 'searchbox', 'spinbutton', 'slider'],
  ...['date', 'datetime', 'inputtime', 'colorwell'],
]);
const FIELDS = new Set([...PLAIN_FIELDS, 'combobox']);

/** Whether people put a value into it. `parent` tells the field from what lies in it. */
export function isField(node: BrowserNode, parent: BrowserNode | undefined): boolean {
  // A list that shows several options at once goes by another name.
  if (FIELDS.has(node.role.toLowerCase()) || node.options) return true;
  const isInside = parent !== undefined && (isEditable(parent) || FIELDS.has(parent.role.toLowerCase()));
  return isEditable(node) && !isInside && node.role !== 'StaticText';
}

/** Whether a field's own line says all of it. */
export function isPlainField(node: BrowserNode): boolean {
  return PLAIN_FIELDS.has(node.role.toLowerCase()) && !isRichField(node);
}

/** A document in itself, whose parts are read one by one. */
export function isRichField({ properties: { editable } }: BrowserNode): boolean {
  return editable === 'richtext';
}

function isEditable({ properties: { editable } }: BrowserNode): boolean {
  return editable !== undefined;
}
