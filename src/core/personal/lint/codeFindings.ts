/*
 * Walks the syntax nodes of one module and reports what a panel can't or shouldn't do: load an
 * outside address, reach the host through the window, use an integration its manifest doesn't
 * declare, or draw a list without an `<Empty>`. The declared constants are gathered first, because
 * the address and list checks follow names back to their values. Each check then looks at a single
 * node and answers with what it found or nothing, and `codeFindings` turns that into a finding
 * with its line. Nothing is run, so a value is known only as far as the source spells it out.
 */
import type { Node } from '@babel/types';
import type { ReadManifest } from '../../../shared/panels/manifest.ts';
import type { Found } from './panelFindings.ts';
import { calledName, isCall, isMember, lineOf, nameOf } from './sourceNodes.ts';

type Integrations = ReadManifest['integrations'];

/** What a module does that a panel can't or shouldn't. */
export function codeFindings(nodes: readonly Node[], integrations: Integrations): readonly Found[] {
  const constants = constantsOf(nodes);
  // One `<Empty>` anywhere in the module silences the list rule for the whole module, so this has
  // to be known before the loop starts.
  const drawsEmpty = nodes.some((node) => node.type === 'JSXIdentifier' && node.name === 'Empty');
  const found: Found[] = [];
  const find = (node: Node, severity: Found['severity'], rule: Found['rule'], words: string) =>
    found.push({ severity, rule, words, line: lineOf(node) });
  for (const node of nodes) {
    const address = loadedBy(node, constants);
    if (address) {
      find(
        node,
        'refuse',
        'external-address',
        `A panel can't load ${address}: it reaches outside services through integrations.`,
      );
    }
    if (reachesWindow(node)) {
      find(node, 'refuse', 'host-bridge', 'A panel has no window.ambrovex: what it may use are its props.');
    }
    const missing = undeclaredBy(node, integrations);
    if (missing) {
      find(
        node,
        'refuse',
        'undeclared-integration',
        `Declare ${missing} under "integrations" in manifest.json, or leave it out.`,
      );
    }
    if (!drawsEmpty && drawsList(node, constants)) {
      find(
        node,
        'warn',
        'list-without-empty',
        'Say what is missing where the list has no items: draw <Empty> of @ambrovex/ui.',
      );
    }
  }
  return found;
}

/** What the module's own names were given where they are declared. */
function constantsOf(nodes: readonly Node[]): ReadonlyMap<string, Node> {
  // Names are gathered without regard to scope: where two declarations share a name, the one later
  // in `nodes` wins.
  return new Map(
    nodes.flatMap((node) =>
      node.type === 'VariableDeclarator' && node.id.type === 'Identifier' && node.init
        ? [[node.id.name, node.init] as const]
        : [],
    ),
  );
}

/**
 * Compared with the called name alone, so `fetch(x)` and `client.get(x)` both count, whatever
 * `client` is. The type admits undefined because a callee may have no readable name, which then
 * matches nothing.
 */
const LOADERS: ReadonlySet<string | undefined> = new Set([
  ...[
    'fetch',
    'Request',
    'WebSocket',
    'EventSource',
    'Worker',
    'sendBeacon',
    'open',
    'get',
    'request',
    'connect',
  ],
]);
const LOADING_ATTRIBUTES: ReadonlySet<string | undefined> = new Set(['src', 'srcSet', 'poster']);
/**
 * Anchored at the start, so an address in the middle of a text doesn't count. The match ends at a
 * space or quote, or 100 characters after the slashes, which keeps the message short.
 */
const OUTSIDE = /^(?:https?|wss?):\/\/[^\s"'`]{0,100}/i;

/** The outside address that a node makes the module load. */
function loadedBy(node: Node, constants: ReadonlyMap<string, Node>): string | undefined {
  if (node.type === 'ImportDeclaration' || node.type === 'ImportExpression')
    return addressIn(node.source, constants);
  if (node.type === 'JSXAttribute' && node.value) {
    // An `href` isn't among these attributes: a link loads nothing until it is followed, so it may
    // point outside.
    return LOADING_ATTRIBUTES.has(nameOf(node.name)) ? addressIn(node.value, constants) : undefined;
  }
  if (!isCall(node) && node.type !== 'NewExpression') return;
  if (!LOADERS.has(calledName(node))) return;
  return node.arguments.map((each) => addressIn(each, constants)).find((address) => address !== undefined);
}

/** The outside address that a value begins with, as far as the module itself says. */
function addressIn(
  value: Node | null | undefined,
  constants: ReadonlyMap<string, Node>,
  steps = 8,
): string | undefined {
  // A template that opens with an expression has an empty first part, which is falsy, so
  // `${HOME}/x` goes on to `HOME` below instead of being judged here.
  const text =
    value?.type === 'StringLiteral'
      ? value.value
      : value?.type === 'TemplateLiteral' && value.quasis[0]?.value.raw;
  if (text) return OUTSIDE.exec(text)?.[0];
  return value && steps > 0 ? addressIn(beginningOf(value, constants), constants, steps - 1) : undefined;
}

/**
 * Gives the part that decides how the value starts. For `new URL(path, base)` that is the last
 * argument, the base; with one argument it is the address itself. Other kinds of node give
 * undefined, which ends the search.
 */
function beginningOf(value: Node, constants: ReadonlyMap<string, Node>): Node | null | undefined {
  if (value.type === 'Identifier') return constants.get(value.name);
  if (value.type === 'TemplateLiteral') return value.expressions[0];
  if (value.type === 'BinaryExpression') return value.left;
  if (value.type === 'JSXExpressionContainer') return value.expression;
  if (value.type === 'NewExpression' && calledName(value) === 'URL') return value.arguments.at(-1);
}

const WINDOWS: ReadonlySet<string | undefined> = new Set(['window', 'globalThis', 'self', 'parent', 'top']);

function reachesWindow(node: Node): boolean {
  if (isMember(node)) return nameOf(node.property) === 'ambrovex' && isWindow(node.object);
  if (node.type !== 'VariableDeclarator' || node.id.type !== 'ObjectPattern') return false;
  // The key is read, not the local name, so `{ ambrovex: host }` is found too. A rest element
  // gives false and matches nothing.
  const taken = node.id.properties.map((each) => each.type === 'ObjectProperty' && nameOf(each.key));
  return taken.includes('ambrovex') && isWindow(node.init);
}

function isWindow(node: Node | null | undefined): boolean {
  // Of a member only the last name counts, so `window.parent` is recognised by `parent`.
  return !!node && WINDOWS.has(nameOf(isMember(node) ? node.property : node));
}

/** What a use of an integration needs and the manifest doesn't name. */
function undeclaredBy(node: Node, integrations: Integrations): string | undefined {
  if (!isCall(node) || !isMember(node.callee)) return;
  const { object } = node.callee;
  if (nameOf(isMember(object) ? object.property : object) !== 'integrations') return;
  const verb = calledName(node);
  const [integration, name] = node.arguments.map((each) => nameOf(each));
  // Only a literal can be held against the manifest. An integration named through a variable is
  // let pass.
  if (node.arguments[0]?.type !== 'StringLiteral' || integration === undefined) return;
  if (verb !== 'call' && verb !== 'on' && verb !== 'show') return;
  // `Object.hasOwn` keeps a name such as 'toString' from being found on the prototype and taken as
  // declared.
  const declared = Object.hasOwn(integrations, integration) ? integrations[integration] : undefined;
  if (!declared) return `"${integration}"`;
  // `show` needs no more than the declared integration, while `call` and `on` go on to have their
  // second argument checked, if it is a literal.
  if (verb === 'show' || node.arguments[1]?.type !== 'StringLiteral' || name === undefined) return;
  const [kind, names] = verb === 'call' ? ['action', declared.actions] : ['event', declared.events];
  return names.includes(name) ? undefined : `the ${kind} "${name}" of "${integration}"`;
}

/** Whether it draws an element for each item of a list that may be empty. */
function drawsList(node: Node, constants: ReadonlyMap<string, Node>): boolean {
  if (!isCall(node) || !isMember(node.callee) || calledName(node) !== 'map') return false;
  const [draw] = node.arguments;
  if (draw?.type !== 'ArrowFunctionExpression' && draw?.type !== 'FunctionExpression') return false;
  // An arrow without a block answers with its body. In a block, only the returns that stand
  // directly in it are looked at.
  const answers =
    draw.body.type === 'BlockStatement'
      ? draw.body.body.map((each) => each.type === 'ReturnStatement' && each.argument)
      : [draw.body];
  return (
    answers.some((answer) => answer && drawsElement(answer)) && !isWrittenOut(node.callee.object, constants)
  );
}

function drawsElement(node: Node): boolean {
  // In `row && <p>{row}</p>` the element stands on the right.
  if (node.type === 'LogicalExpression') return drawsElement(node.right);
  return node.type === 'ConditionalExpression'
    ? drawsElement(node.consequent) || drawsElement(node.alternate)
    : node.type === 'JSXElement' || node.type === 'JSXFragment';
}

/** A list that stands in the code has items, and so has one that is named as a constant. */
function isWrittenOut(list: Node, constants: ReadonlyMap<string, Node>): boolean {
  if (list.type === 'TSAsExpression' || list.type === 'TSSatisfiesExpression') {
    return isWrittenOut(list.expression, constants);
  }
  if (list.type === 'Identifier') {
    const value = constants.get(list.name);
    // A name in capitals such as `TABS` is taken as a filled constant even when it is imported and
    // its value can't be seen here.
    return /^[A-Z][A-Z\d_]+$/.test(list.name) || value?.type === 'ArrayExpression';
  }
  // `Object.entries(TABS)` is judged by `TABS`. A call without arguments, as `rows.values()`,
  // leaves `of` undefined and counts as a list that may be empty.
  const [of] = isCall(list) && /^(?:entries|keys|values)$/.test(calledName(list) ?? '') ? list.arguments : [];
  return list.type === 'ArrayExpression' || (of !== undefined && isWrittenOut(of, constants));
}
