/*
 * Turns the marked data of one place of the map into the boxes and links that are drawn there.
 * shownPlace chooses between four views: the states of one machine, the machines of one holder,
 * the members of a group, or the whole place. The whole place and a group both start from boxesOf,
 * which makes the boxes without regard to groups, and then arrange them. Links go through merged,
 * which needs the same naming of ends as the boxes got, since a link finds its boxes by id.
 * pullsOf works on the finished result.
 */
import { machinesWords, machineWords } from './mapWords.ts';
import {
  type Change,
  changedPlaces,
  changeOfAll,
  type MarkedLink,
  type MarkedMachine,
  type MarkedPlace,
  markedPlace,
} from './markedPlace.ts';
import { isWithin, leadOf, type Place, type ReadMap } from './places.ts';

export type BoxKind = 'part' | 'group' | 'file' | 'ext' | 'mach' | 'state';

/** A state machine inside the box that holds it, or a line for all of them. */
export interface Pill {
  readonly id: string;
  readonly label: string;
  readonly opens: Place;
  readonly change?: Change | undefined;
}

export interface ShownBox {
  readonly id: string;
  readonly label: string;
  readonly sub?: string | undefined;
  readonly kind: BoxKind;
  /** It lies outside the place, and stands beside it. */
  readonly isOutside: boolean;
  readonly change?: Change | undefined;
  readonly opens?: Place | undefined;
  readonly pills: readonly Pill[];
}

/** All links from one box to another. */
export interface ShownLink {
  readonly id: string;
  readonly from: string;
  readonly to: string;
  readonly links: readonly MarkedLink[];
  readonly change?: Change | undefined;
}

export interface ShownPlace {
  readonly boxes: readonly ShownBox[];
  readonly links: readonly ShownLink[];
}

/** More machines in one box are shown as their number. */
const PILLS_MAX = 3;

/** What is drawn where the reader is. */
export function shownPlace(map: ReadMap, place: Place): ShownPlace {
  // The most specific field wins: a machine is looked at before a holder, and a holder before a
  // group, so a place that has several of them opens the first of these.
  const marked = markedPlace(map.data, place.path, map.comparison);
  if (place.machine !== undefined) return shownMachine(map, marked, place.machine);
  // A holder is what the pill for too many machines opens. Its machines stand as full boxes here,
  // with no links between them.
  if (place.holder !== undefined) {
    const held = marked.machines.filter((machine) => machine.in === place.holder);
    return { boxes: held.map((machine) => machineBox(place.path, machine)), links: [] };
  }
  return place.group === undefined ? wholePlace(map, place, marked) : groupPlace(map, place, marked);
}

/** How much of the place uses each box: by that it is drawn larger. */
export function pullsOf({ boxes, links }: ShownPlace): ReadonlyMap<string, number> {
  // Boxes start at 0, so one that nothing leads to still has an entry. A link without a weight
  // counts as 1: links of weight 3 and of no weight into the same box give it 4. A link from a box
  // to itself adds nothing.
  const pulls = new Map(boxes.map(({ id }) => [id, 0]));
  for (const { from, to, links: all } of links) {
    if (from !== to)
      pulls.set(to, (pulls.get(to) ?? 0) + all.reduce((sum, { weight = 1 }) => sum + weight, 0));
  }
  return pulls;
}

function shownMachine(map: ReadMap, { machines }: MarkedPlace, name: string): ShownPlace {
  // A name that no machine has gives no boxes and no links, not an error.
  const machine = machines.find((one) => one.name === name);
  const boxes = (machine?.states ?? []).map(
    ({ name: label, sub, opens, change }): ShownBox => ({
      id: boxId(label),
      label,
      sub,
      kind: 'state',
      isOutside: false,
      change,
      opens: leadOf(map, opens),
      pills: [],
    }),
  );
  return { boxes, links: merged(machine?.moves ?? [], boxId) };
}

function wholePlace(map: ReadMap, place: Place, marked: MarkedPlace): ShownPlace {
  const boxes = boxesOf(map, place.path, marked);
  // Boxes without a group are filtered out first, so the default of '' never makes a group of its
  // own.
  const groups = Map.groupBy(
    marked.boxes.filter(({ group }) => group !== undefined),
    ({ group = '' }) => group,
  );
  const shownAs = new Map(
    [...groups].flatMap(([group, held]) => held.map(({ name }) => [name, group] as const)),
  );
  const grouped = [...groups].map(([group, held]): ShownBox => {
    // A member is looked up by name, and one without a box is left out of the count and of the
    // group's change.
    const parts = held.flatMap(({ name }) => boxes.get(name) ?? []);
    return {
      id: groupId(group),
      label: group,
      sub: parts.length === 1 ? '1 part' : `${parts.length} parts`,
      kind: 'group',
      isOutside: false,
      change: changeOfAll(parts),
      opens: { path: place.path, group },
      pills: [],
    };
  });
  const alone = [...boxes].flatMap(([name, box]) => (shownAs.has(name) ? [] : box));
  const idOf = (name: string) => {
    const group = shownAs.get(name);
    return group === undefined ? boxId(name) : groupId(group);
  };
  // With A and B both in group G, a link from A to B becomes one from group:G to group:G and is
  // dropped, as it can't be seen from outside. A link from an ungrouped box to itself has ends
  // that start with box: and stays.
  const links = merged(marked.links, idOf).filter(({ from, to }) => from !== to || !from.startsWith(GROUP));
  return {
    boxes: [...alone.filter((box) => !box.isOutside), ...grouped, ...alone.filter((box) => box.isOutside)],
    links,
  };
}

/** The members of a group, with whatever is linked with them around. */
function groupPlace(map: ReadMap, { path, group }: Place, marked: MarkedPlace): ShownPlace {
  const boxes = boxesOf(map, path, marked);
  const members = new Set(marked.boxes.filter((box) => box.group === group).map(({ name }) => name));
  // One end in the group is enough. With members A and B, the link A to C is kept and brings C in
  // around them, while C to D is left out.
  const linked = marked.links.filter(({ from, to }) => members.has(from) || members.has(to));
  const around = new Set(linked.flatMap(({ from, to }) => [from, to]).filter((name) => !members.has(name)));
  return {
    boxes: [
      ...[...members].flatMap((name) => boxes.get(name) ?? []),
      ...[...around].flatMap((name) => {
        // The box is copied with isOutside set, because here even a part of the same place stands
        // beside the group.
        const box = boxes.get(name);
        return box ? { ...box, isOutside: true } : [];
      }),
    ],
    links: merged(linked, boxId),
  };
}

/** Every box of a place by its name, none of them in a group yet. */
function boxesOf(map: ReadMap, path: string, marked: MarkedPlace): ReadonlyMap<string, ShownBox> {
  // Without a comparison there are no changed places to look for.
  const changed = map.comparison ? changedPlaces(map.data, map.comparison) : [];
  const parts = marked.boxes.map(({ name, sub, kind = 'part', opens, change }): ShownBox => {
    const machines = marked.machines.filter((machine) => machine.in === name);
    const isDeeper =
      machines.some((machine) => machine.change !== 'same') ||
      (opens !== undefined && changed.some((other) => isWithin(other, opens)));
    // A box that is the same itself is shown as changed when one of its machines isn't the same or
    // a changed place lies within what it opens, so that the reader finds the way down to the
    // change. Other changes of its own are kept as they are.
    return {
      id: boxId(name),
      label: name,
      sub,
      kind,
      isOutside: false,
      change: change === 'same' && isDeeper ? 'changed' : change,
      opens: kind === 'file' ? undefined : leadOf(map, opens),
      pills: pillsOf(path, name, machines),
    };
  });
  const outside = marked.outside.map(
    ({ name, sub, opens, change }): ShownBox => ({
      id: boxId(name),
      label: name,
      sub,
      kind: 'ext',
      isOutside: true,
      change,
      opens: leadOf(map, opens),
      pills: [],
    }),
  );
  // Machines that name a holder become pills of its box; those without one stand as boxes.
  const alone = marked.machines
    .filter((machine) => machine.in === undefined)
    .map((machine) => machineBox(path, machine));
  // The key is the bare name, so of two boxes with one name the later replaces the earlier:
  // outside before lone machines, and those before parts.
  return new Map([...parts, ...alone, ...outside].map((box) => [box.label, box]));
}

function machineBox(path: string, { name, states, change }: MarkedMachine): ShownBox {
  return {
    id: boxId(name),
    label: name,
    sub: states.length === 1 ? '1 state' : `${states.length} states`,
    kind: 'mach',
    isOutside: false,
    change,
    opens: { path, machine: name },
    pills: [],
  };
}

function pillsOf(path: string, holder: string, machines: readonly MarkedMachine[]): readonly Pill[] {
  // Three machines give three pills that each open a machine; four give a single pill that opens
  // the holder.
  if (machines.length > PILLS_MAX) {
    const opens = { path, holder };
    return [{ id: `pill:${holder}`, label: machinesWords(machines), opens, change: changeOfAll(machines) }];
  }
  return machines.map((machine) => ({
    id: `pill:${holder}:${machine.name}`,
    label: machineWords(machine),
    opens: { path, machine: machine.name },
    change: machine.change,
  }));
}

function merged(links: readonly MarkedLink[], idOf: (name: string) => string): readonly ShownLink[] {
  // The pair is written as JSON so that no character in a name can make two pairs look alike.
  // Direction counts: A to B and B to A stay two links.
  const together = Map.groupBy(links, ({ from, to }) => `link:${JSON.stringify([idOf(from), idOf(to)])}`);
  return [...together].flatMap(([id, all]) => {
    const [first] = all;
    return first
      ? { id, from: idOf(first.from), to: idOf(first.to), links: all, change: changeOfAll(all) }
      : [];
  });
}

/**
 * Box ids start with box:, so even a part that is named group:x gets box:group:x and isn't taken
 * for a group.
 */
const GROUP = 'group:';

function groupId(name: string): string {
  return `${GROUP}${name}`;
}

function boxId(name: string): string {
  return `box:${name}`;
}
