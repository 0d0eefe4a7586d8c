import type { BrowserNode } from '../../../shared/browser/engine.ts';
import type { RefBook } from '../refBook.ts';
import { isField, isRichField } from './fields.ts';
import { holdsKey, withoutTheirs } from './pageKeys.ts';
import type { SeenNode, SeenPage } from './seenPage.ts';
import { walkPage } from './walkPage.ts';

const VALUE_HIDDEN = '[value hidden]';
/** A value with so many digits is a card, an account or a code, wherever the page repeats it. */
const NUMBER_DIGITS = 6;
/** A shorter one stands in too many other words. */
const NAMING_MIN = 3;

/** A page that the captain has held, without its keys, and with only those fields' values that the crewmate typed. */
export function carefulPage(nodes: readonly BrowserNode[], book: RefBook): SeenPage {
  const withheld = withheldFields(nodes, book);
  const numbers = [...withheld.values()].flatMap(numberIn);
  const named = namedAfter(nodes, withheld);
  const seen: SeenNode[] = [];
  const covered: (number | undefined)[] = [];
  let showsKey = false;

  walkPage<BrowserNode, { readonly element?: number | undefined }>(nodes, {}, (node, above) => {
    // A text can stand for several that were joined.
    const { element = node.target } =
      node.role === 'StaticText' ? above : { element: node.target ?? above.element };
    const withoutValues = (text: string) =>
      [...numbers, ...(named.get(node.id) ?? [])].reduce<string>(
        (left, value) => left.replaceAll(value, VALUE_HIDDEN),
        text,
      );
    const words = (text: string) => withoutTheirs(withoutValues(text));
    const isWithheld = withheld.has(node.id);
    const repeats = node.role === 'StaticText' && withoutValues(node.name) !== node.name;
    if (isWithheld || repeats) covered.push(element);
    const { value, options, ...others } = node;
    const { description = '' } = node.properties;
    const properties = Object.entries(node.properties).map(([name, of]) => [
      name,
      typeof of === 'string' ? words(of) : of,
    ]);
    showsKey ||= [node.name, value ?? '', String(description)].some(holdsKey);
    seen.push({
      ...others,
      name: words(node.name),
      properties: Object.fromEntries(properties),
      ...(options && { options: options.map(words) }),
      ...(isWithheld ? { isWithheld, childIds: [] } : value !== undefined && { value: words(value) }),
    });
    // What the engine gives inside a field repeats its value.
    return isWithheld ? undefined : { element };
  });
  return { nodes: seen, covered, showsKey };
}

/** The fields that hold anything but what the crewmate typed, with their values. */
function withheldFields(nodes: readonly BrowserNode[], book: RefBook): ReadonlyMap<string, string> {
  const withheld = new Map<string, string>();
  walkPage<BrowserNode, { readonly parent?: BrowserNode }>(nodes, {}, (node, { parent }) => {
    const { id, target, value, childIds } = node;
    if (isField(node, parent)) {
      const isTyped = target !== undefined && value !== undefined && book.typedInto(target) === value;
      const isEmpty = value === undefined ? !isRichField(node) || childIds.length === 0 : value === '';
      if (!isTyped && !isEmpty) withheld.set(id, value ?? '');
    }
    return { parent: node };
  });
  return withheld;
}

/** What lies around a field can be named by its value too. */
function namedAfter(
  nodes: readonly BrowserNode[],
  withheld: ReadonlyMap<string, string>,
): ReadonlyMap<string, readonly string[]> {
  const parents = new Map(nodes.flatMap(({ id, childIds }) => childIds.map((child) => [child, id] as const)));
  const named = new Map<string, string[]>();
  for (const [field, value] of withheld) {
    if (value.length < NAMING_MIN) continue;
    for (let id = parents.get(field); id !== undefined; id = parents.get(id)) {
      named.set(id, [...(named.get(id) ?? []), value]);
    }
  }
  return named;
}

/** Pages group its digits as they like. */
function numberIn(value: string): readonly RegExp[] {
  const digits = value.replace(/\D/g, '');
  return digits.length >= NUMBER_DIGITS ? [new RegExp([...digits].join('[\\s./-]?'), 'g')] : [];
}
