import { cutText } from '../../../shared/common/cutText.ts';
import { oneLine } from '../../../shared/common/oneLine.ts';
import type { RefBook } from '../refBook.ts';
import { clickableParts } from './clickables.ts';
import { isField, isPlainField } from './fields.ts';
import type { SeenNode } from './seenPage.ts';
import { walkPage } from './walkPage.ts';

/** So much of a passage stands on its line. */
const TEXT_SHOWN = 300;
export const CUT_SHORT = 'cut short';

export interface OutlineLine {
  /** As it is shown, but for its indentation. */
  readonly text: string;
  /** How deep it is nested in the page. */
  readonly depth: number;
  readonly role: string;
  /** For searching: the line, and the whole of a passage that is cut short on it. */
  readonly words: string;
  readonly onScreen: boolean | undefined;
  readonly ref: string | undefined;
  /** Of a passage, its whole text. */
  readonly passage: string | undefined;
}

export interface Outline {
  readonly lines: readonly OutlineLine[];
  /** How many controls have a ref. */
  readonly controls: number;
}

/** What people press, type into or choose from. */
const CONTROLS = new Set([
  ...['button', 'link', 'checkbox', 'radio', 'switch', 'tab', 'option', 'treeitem', 'disclosuretriangle'],
  ...['menuitem', 'menuitemcheckbox', 'menuitemradio', 'togglebutton', 'popupbutton', 'canvas'],
]);
/** They are named by the words within them, which then need no line of their own. */
const NAMED_BY_WORDS = new Set([...CONTROLS, 'heading', 'cell', 'gridcell', 'columnheader', 'rowheader']);
/** They group what they hold, and say nothing by themselves. */
const PLAIN = new Set([
  ...[
    'none',
    'generic',
    'presentational',
    'ignored',
    'rootwebarea',
    'section',
    'div',
    'paragraph',
    'rowgroup',
  ],
  ...['linebreak', 'listmarker', 'labeltext', 'legend', 'time', 'abbr', 'strong', 'emphasis', 'code', 'mark'],
]);

/** What a line knows of the nodes that it lies in. */
interface Around {
  readonly parent?: SeenNode;
  readonly depth: number;
  readonly onScreen: boolean | undefined;
  /** The words of the line above it. */
  readonly said: string;
  /** Marks of elements that have no line of their own. */
  readonly marks: readonly string[];
}

/** A page as words: a line for each element that matters, with a ref for those that the crewmate can act on. */
export function outlinePage(nodes: readonly SeenNode[], book: RefBook, pageUrl: string): Outline {
  const lines: OutlineLine[] = [];
  let controls = 0;
  const isNamed = (node: SeenNode) => CONTROLS.has(roleOf(node)) || isField(node, undefined);
  const labels = new Set(nodes.flatMap((node) => (isNamed(node) ? [oneLine(node.name)] : [])));
  const clickable = clickableParts(nodes, isNamed);
  const origin = originIn(pageUrl);

  walkPage<SeenNode, Around>(nodes, PAGE, (node, around) => {
    const { parent } = around;
    const role = roleOf(node);
    if (role === 'inlinetextbox') return;
    const isAField = isField(node, parent);
    const isControl = !node.ignored && (isAField || CONTROLS.has(role) || clickable.has(node.id));
    const isLine = isControl || (!node.ignored && !PLAIN.has(role));
    const onScreen = node.onScreen ?? around.onScreen;
    if (!isLine) {
      const marks = node.childIds.length === 1 ? elementMarks(node) : [];
      return { ...around, parent: node, onScreen, marks };
    }
    const name = role === 'row' ? '' : oneLine(clickable.get(node.id) ?? node.name);
    if (role === 'text') {
      const isLabel = parent?.role === 'LabelText' && labels.has(name);
      if (name === '' || around.said.includes(name) || isLabel) return;
    }

    const isCut = name.length > TEXT_SHOWN;
    const head = `${roleWord(role, isAField)}${name && ` "${isCut ? `${cutText(name, TEXT_SHOWN)}…` : name}"`}`;
    const ref =
      isControl || isCut ? book.refOf({ id: node.id, target: node.target, label: head }) : undefined;
    if (isControl) controls += 1;
    const { description } = node.properties;
    const text = [
      `${head}${ref === undefined ? '' : ` [${ref}]`}${valueWords(node, isAField)}`,
      ...(isCut ? [`(${CUT_SHORT})`] : []),
      ...marksOf(node),
      ...(role === 'text' ? around.marks : elementMarks(node, [name, description])),
      ...linkOf(node, origin),
    ].join(' ');
    lines.push({
      ...{ text, depth: around.depth, role, onScreen, ref },
      words: isCut ? `${text}\n${name}` : text,
      passage: role === 'text' ? name : undefined,
    });
    if (node.options || isPlainField(node)) return;
    const said = isAField
      ? oneLine(node.value ?? '')
      : NAMED_BY_WORDS.has(role) || clickable.has(node.id)
        ? name
        : '';
    return { parent: node, depth: around.depth + 1, onScreen, marks: [], said };
  });
  return { lines, controls };
}

const PAGE: Around = { depth: 0, onScreen: undefined, said: '', marks: [] };

function roleOf({ role }: SeenNode): string {
  return role === 'StaticText' ? 'text' : role.toLowerCase();
}

/** What people would call it, where the tree's own name says less. */
function roleWord(role: string, isAField: boolean): string {
  if (role === 'generic') return isAField ? 'textbox' : 'clickable';
  return ROLE_WORDS[role] ?? role;
}

const ROLE_WORDS: Readonly<Record<string, string>> = {
  ...{ disclosuretriangle: 'button', togglebutton: 'button', popupbutton: 'button' },
  ...{ inputtime: 'time', datetime: 'date and time', colorwell: 'color', labeltext: 'label' },
};

/** A time's exact moment and a tooltip, which stand beside the element's own words. */
function elementMarks(
  { properties: { datetime = '', title = '' } }: SeenNode,
  said: readonly unknown[] = [],
): readonly string[] {
  const [time, tooltip] = [oneLine(String(datetime)), oneLine(String(title))];
  return [
    ...(time === '' ? [] : [`(time: ${time})`]),
    ...(tooltip === '' || said.includes(tooltip) ? [] : [`(title: "${tooltip}")`]),
  ];
}

function valueWords({ value, isWithheld }: SeenNode, isAField: boolean): string {
  if (isWithheld) return ' (value hidden)';
  const words = oneLine(value ?? '');
  if (!isAField || words === '') return '';
  return words.length > TEXT_SHOWN ? `: "${cutText(words, TEXT_SHOWN)}…" (${CUT_SHORT})` : `: "${words}"`;
}

const STATES: readonly (readonly [property: string, of: string, mark: string])[] = [
  ['checked', 'true', 'checked'],
  ['checked', 'mixed', 'partly checked'],
  ['checked', 'false', 'not checked'],
  ['selected', 'true', 'selected'],
  ['pressed', 'true', 'pressed'],
  ['expanded', 'true', 'expanded'],
  ['expanded', 'false', 'collapsed'],
  ['disabled', 'true', 'disabled'],
  ['invalid', 'true', 'invalid'],
];

function marksOf({ role, options, properties }: SeenNode): readonly string[] {
  const { level, description } = properties;
  const states = STATES.flatMap(([name, of, mark]) => (String(properties[name]) === of ? [`(${mark})`] : []));
  return [
    ...(options ? [`(options: ${options.map(oneLine).join(', ')})`] : []),
    ...(role === 'heading' && level !== undefined ? [`(level ${level})`] : []),
    ...states,
    ...(description ? [`(description: "${oneLine(String(description))}")`] : []),
  ];
}

/** A link on the page's own site is read as its path. */
function linkOf({ role, properties: { url } }: SeenNode, origin: string): readonly string[] {
  if (role !== 'link' || typeof url !== 'string' || url === '') return [];
  const isOwn = origin !== '' && originIn(url) === origin;
  return [`→ ${isOwn ? url.slice(origin.length) || '/' : url}`];
}

function originIn(url: string): string {
  return /^https?:\/\/[^/?#]*/i.exec(url)?.[0] ?? '';
}
