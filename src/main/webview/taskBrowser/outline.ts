import type { BrowserNode } from '../../../shared/browser/engine.ts';
import type { AccessibilityNode, DocumentSnapshots, FrameTree } from '../devtools/protocol.ts';
import { type PagePart, targetNumber } from './pageParts.ts';

/** What an element says of itself beside its accessibility. */
interface Marks {
  title?: string;
  datetime?: string;
  password?: boolean;
  clickable?: boolean;
  options?: string[];
  /** Those of its options that are chosen. */
  chosen?: string[];
  onScreen?: boolean;
}

interface PartRead {
  readonly part: PagePart;
  readonly documents: readonly { readonly frameId: string; readonly nodes: readonly AccessibilityNode[] }[];
  readonly marks: ReadonlyMap<number, Marks>;
}

interface Shown {
  readonly width: number;
  readonly height: number;
}

/** Reads what a page and its frames hold, each frame's document beneath the frame's own node. */
export async function readNodes(parts: readonly PagePart[], shown: Shown): Promise<readonly BrowserNode[]> {
  const reads = await Promise.all(parts.map((part) => readPart(part, shown)));
  const owners = await ownersOf(reads);
  return reads.flatMap(({ part, documents, marks }) =>
    documents.flatMap(({ frameId, nodes }) =>
      nodes.map((node) => browserNode(node, { part, frameId, marks, owners })),
    ),
  );
}

async function readPart(part: PagePart, shown: Shown): Promise<PartRead> {
  const { session } = part;
  const documentOf = async (frameId: string) => ({
    frameId,
    // A frame that left meanwhile holds nothing.
    ...(await session.send('Accessibility.getFullAXTree', { frameId }).catch(() => ({ nodes: [] }))),
  });
  const framed = async () => {
    const { frameTree } = await session.send('Page.getFrameTree');
    return Promise.all(framesIn(frameTree).slice(1).map(documentOf));
  };
  const [documents, marks] = await Promise.all([
    Promise.all([documentOf(part.frameId), framed()]).then(([own, others]) => [own, ...others]),
    session.send('DOMSnapshot.captureSnapshot', { computedStyles: [] }).then(
      (snapshot) => marksIn(snapshot, part.place === 0 ? shown : undefined),
      () => new Map<number, Marks>(),
    ),
  ]).catch((error) => {
    if (part.place === 0) throw error;
    return [[], new Map<number, Marks>()] as const;
  });
  return { part, documents, marks };
}

function framesIn({ frame, childFrames = [] }: FrameTree): readonly string[] {
  return [frame.id, ...childFrames.flatMap(framesIn)];
}

/** By the number of each frame's element: the root nodes of the document that it shows. */
async function ownersOf(reads: readonly PartRead[]): Promise<ReadonlyMap<number, string>> {
  const framed = reads.flatMap(({ part, documents }) =>
    documents.flatMap(({ frameId, nodes: [root] }) => {
      const holder = frameId === part.frameId ? part.parent : part;
      return root && holder ? [{ frameId, holder, root: nodeId(frameId, root.nodeId) }] : [];
    }),
  );
  const owners = await Promise.all(
    framed.map(async ({ frameId, holder, root }) => {
      const owner = await holder.session.send('DOM.getFrameOwner', { frameId }).catch(() => undefined);
      return owner ? [[targetNumber(holder, owner.backendNodeId), root] as const] : [];
    }),
  );
  return new Map(owners.flat());
}

function browserNode(
  node: AccessibilityNode,
  {
    part,
    frameId,
    marks,
    owners,
  }: {
    readonly part: PagePart;
    readonly frameId: string;
    readonly marks: ReadonlyMap<number, Marks>;
    readonly owners: ReadonlyMap<number, string>;
  },
): BrowserNode {
  const { backendDOMNodeId: element, childIds = [] } = node;
  const target = element === undefined ? undefined : targetNumber(part, element);
  const framed = target === undefined ? undefined : owners.get(target);
  const { options, chosen = [], onScreen, ...marked } = (element !== undefined && marks.get(element)) || {};
  // A list that shows several options at once names none of them as its value.
  const value = textOf(node.value) || chosen.join(', ');
  return {
    id: nodeId(frameId, node.nodeId),
    role: textOf(node.role),
    name: textOf(node.name),
    ...(value !== '' && { value }),
    ignored: node.ignored,
    childIds: [...childIds.map((id) => nodeId(frameId, id)), ...(framed === undefined ? [] : [framed])],
    properties: { ...propertiesOf(node), ...marked },
    ...(target !== undefined && { target }),
    ...(options && { options }),
    ...(onScreen !== undefined && { onScreen }),
  };
}

function nodeId(frameId: string, id: string): string {
  return `${frameId}:${id}`;
}

function textOf(held: { readonly value?: unknown } | undefined): string {
  const value = held?.value;
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** A state that is one of three comes as a word, and its yes and no are a yes and a no here. */
const TRUTHS: Readonly<Record<string, boolean>> = { true: true, false: false };

function propertiesOf({ properties = [], description }: AccessibilityNode): BrowserNode['properties'] {
  const found: Record<string, string | number | boolean> = {};
  for (const { name, value: held } of properties) {
    const { value } = held;
    if (typeof value === 'string') found[name] = TRUTHS[value] ?? value;
    else if (typeof value === 'number' || typeof value === 'boolean') found[name] = value;
  }
  const words = textOf(description);
  if (words !== '') found.description = words;
  return found;
}

/** With `shown` also whether the window shows each element of the first document. */
function marksIn(
  { strings, documents }: DocumentSnapshots,
  shown: Shown | undefined,
): ReadonlyMap<number, Marks> {
  const marks = new Map<number, Marks>();
  const markOf = (element: number | undefined): Marks => {
    const mark = (element !== undefined && marks.get(element)) || {};
    if (element !== undefined) marks.set(element, mark);
    return mark;
  };
  const [titleName, datetimeName] = [strings.indexOf('title'), strings.indexOf('datetime')];
  const [typeName, password] = [strings.indexOf('type'), strings.indexOf('password')];
  for (const [place, { nodes, layout, ...document }] of documents.entries()) {
    const { backendNodeId = [], attributes = [], nodeName = [], nodeValue = [], parentIndex = [] } = nodes;
    for (const [index, pairs] of attributes.entries()) {
      for (let at = 0; at < pairs.length; at += 2) {
        const [name, value = -1] = [pairs[at], pairs[at + 1]];
        const words = strings[value];
        if (name === titleName && words) markOf(backendNodeId[index]).title = words;
        if (name === datetimeName && words) markOf(backendNodeId[index]).datetime = words;
        if (name === typeName && value === password) markOf(backendNodeId[index]).password = true;
      }
    }
    for (const index of nodes.isClickable?.index ?? []) markOf(backendNodeId[index]).clickable = true;
    const selected = new Set(nodes.optionSelected?.index);
    const nameOf = (index: number) => strings[nodeName[index] ?? -1];
    for (const [index] of nodeName.entries()) {
      if (nameOf(index) !== 'OPTION') continue;
      let list = parentIndex[index] ?? -1;
      while (list >= 0 && nameOf(list) !== 'SELECT') list = parentIndex[list] ?? -1;
      if (list < 0) continue;
      const words = strings[nodeValue[index + 1] ?? -1] ?? '';
      const mark = markOf(backendNodeId[list]);
      const option = nameOf(index + 1) === '#text' ? words.trim() : '';
      mark.options = [...(mark.options ?? []), option];
      if (selected.has(index)) mark.chosen = [...(mark.chosen ?? []), option];
    }
    if (place > 0 || !shown) continue;
    const { scrollOffsetX: left = 0, scrollOffsetY: top = 0 } = document;
    for (const [index, node] of layout.nodeIndex.entries()) {
      const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[index] ?? [];
      markOf(backendNodeId[node]).onScreen =
        x < left + shown.width && x + width > left && y < top + shown.height && y + height > top;
    }
  }
  return marks;
}
