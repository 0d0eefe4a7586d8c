/*
 * Words the boxes, links and machines of a map for the drawing and for the line about what is
 * chosen. Parts that are missing or empty are dropped before joining, so no separator stands
 * alone. The order of the parts matters: the change list in mapView.ts keeps only the first.
 */
import { CHANGES, type MarkedLink, type MarkedMachine } from './markedPlace.ts';
import type { ShownBox, ShownLink, ShownPlace } from './shownPlace.ts';

const SIGNS = { added: '+', removed: '−', changed: '~' } as const;

/** The name of a state machine and, in a comparison, what became of its states and moves. */
export function machineWords({ name, states, moves, change }: Omit<MarkedMachine, 'in'>): string {
  // A change is missing only while nothing is compared; then the name stands alone.
  if (!change) return name;
  // Gives, for example, "Parser · 2 states added, 1 move removed".
  const counts = [countWords(states, 'state'), countWords(moves, 'move')].flat();
  return `${name} · ${counts.length > 0 ? counts.join(', ') : 'unchanged'}`;
}

/** More machines than fit a box. */
export function machinesWords(machines: readonly Pick<MarkedMachine, 'change'>[]): string {
  const changed = machines.filter(({ change }) => change !== undefined && change !== 'same').length;
  return `${machines.length} state machines${changed > 0 ? `, ${changed} changed` : ''}`;
}

/** What is written on a link. */
export function linkWords({ links }: Pick<ShownLink, 'links'>): string {
  const [first] = links;
  // A single link shows its reason, which may be empty.
  if (first && links.length === 1) return reasonWords(first);
  // Two added links and one removed give "+2 −1 links". Unchanged ones aren't counted; if all are
  // unchanged, the total stands instead.
  const counts = CHANGES.flatMap((kind) => {
    const count = links.filter(({ change }) => change === kind).length;
    return count > 0 ? `${SIGNS[kind]}${count}` : [];
  });
  return `${counts.length > 0 ? counts.join(' ') : links.length} links`;
}

/** What a reader has chosen, in one line. */
export function boxWords({ id, label, sub, change, isOutside }: ShownBox, { links }: ShownPlace): string {
  // A link from a box to itself is neither a use nor a user.
  const others = links.filter(({ from, to }) => from !== to);
  const [users, used] = [others.filter(({ to }) => to === id), others.filter(({ from }) => from === id)];
  const use = [users.length > 0 && `used by ${users.length}`, used.length > 0 && `uses ${used.length}`];
  return [label, sub, isOutside && 'outside', use.filter(Boolean).join(', '), change !== 'same' && change]
    .filter(Boolean)
    .join(' · ');
}

export function endsWords({ from, to }: ShownLink, boxes: readonly ShownBox[]): string {
  // An end without a box gets an empty name.
  const nameOf = (id: string) => boxes.find((box) => box.id === id)?.label ?? '';
  return `${nameOf(from)} → ${nameOf(to)}`;
}

export function signOf(change: ShownBox['change']): string {
  return change === undefined || change === 'same' ? '' : SIGNS[change];
}

function reasonWords({ reason = '', was }: MarkedLink): string {
  return [reason, was && `was ${was}`].filter(Boolean).join(' · ');
}

function countWords(parts: readonly Pick<MarkedLink, 'change'>[], one: string): readonly string[] {
  // One entry for each kind that occurs, in the order of CHANGES; none when nothing changed.
  return CHANGES.flatMap((kind) => {
    const count = parts.filter(({ change }) => change === kind).length;
    return count > 0 ? `${count} ${one}${count > 1 ? 's' : ''} ${kind}` : [];
  });
}
