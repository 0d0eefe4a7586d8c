import { parse } from '@babel/parser';
import type {
  CallExpression,
  MemberExpression,
  NewExpression,
  Node,
  OptionalCallExpression,
  OptionalMemberExpression,
} from '@babel/types';

/** Every node of a module, in no order; none where it can't be parsed, which its build tells of. */
export function sourceNodes(path: string, text: string): readonly Node[] {
  try {
    const plugins = path.endsWith('x') ? (['typescript', 'jsx'] as const) : (['typescript'] as const);
    return nodesUnder(
      parse(text, { sourceType: 'module', errorRecovery: true, plugins: [...plugins] }).program,
    );
  } catch {
    return [];
  }
}

/** A node and all below it, without those under a node that `into` leaves out. */
export function nodesUnder(root: Node, into: (node: Node) => boolean = () => true): readonly Node[] {
  const found: Node[] = [];
  const waiting = [root];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    found.push(node);
    if (node === root || into(node)) addChildren(node, waiting);
  }
  return found;
}

/** A large module has a million nodes: nothing is made for each here. */
function addChildren(node: Node, waiting: Node[]): void {
  for (const key in node) {
    if (key === 'loc' || key.endsWith('Comments')) continue;
    const value: unknown = Reflect.get(node, key);
    if (Array.isArray(value)) for (const each of value) isNode(each) && waiting.push(each);
    else if (isNode(value)) waiting.push(value);
  }
}

function isNode(value: unknown): value is Node {
  return typeof value === 'object' && value !== null && 'type' in value && 'start' in value;
}

export function lineOf(node: Node): number {
  return node.loc?.start.line ?? 1;
}

/** The name that a property, member or attribute is written with. */
export function nameOf(key: Node): string | undefined {
  if (key.type === 'Identifier' || key.type === 'JSXIdentifier') return key.name;
  if (key.type === 'StringLiteral') return key.value;
}

/** What is called by name: `load` of `load()`, `api.load()` and `new Load()`. */
export function calledName({ callee }: Call | NewExpression): string | undefined {
  return nameOf(isMember(callee) ? callee.property : callee);
}

export type Call = CallExpression | OptionalCallExpression;

export function isCall(node: Node): node is Call {
  return node.type === 'CallExpression' || node.type === 'OptionalCallExpression';
}

export function isMember(node: Node): node is MemberExpression | OptionalMemberExpression {
  return node.type === 'MemberExpression' || node.type === 'OptionalMemberExpression';
}
