import { z } from 'zod';

/** The most that a map's data takes, as characters of JSON. */
export const MAP_DATA_MAX_CHARS = 2_000_000;
/** What one place can show so that it still opens at once. */
const PLACE_BOXES_MAX = 500;
const PLACE_LINKS_MAX = 2_000;

const name = z.string().min(1).max(80);
const about = z.string().max(90).optional();

const linkSchema = z.strictObject({
  from: name,
  to: name,
  reason: z.string().max(200).optional(),
  weight: z.number().positive().optional(),
});
export type MapLink = z.infer<typeof linkSchema>;

const boxSchema = z.strictObject({
  name,
  sub: about,
  kind: z.enum(['part', 'file']).optional(),
  /** The place that it leads to. */
  opens: z.string().optional(),
  /** Boxes of one group are drawn as one until it is opened. */
  group: name.optional(),
});
export type MapBox = z.infer<typeof boxSchema>;

const outsideSchema = boxSchema.pick({ name: true, sub: true, opens: true });
export type OutsideBox = z.infer<typeof outsideSchema>;

const stateSchema = z.strictObject({
  name,
  sub: about,
  /** The machine that it starts: a place, "#" and the machine's name. */
  opens: z.string().optional(),
});
export type MachineState = z.infer<typeof stateSchema>;

const machineSchema = z.strictObject({
  name,
  /** The box that holds it; without one it is a box of its own. */
  in: name.optional(),
  states: z.array(stateSchema).min(1),
  moves: z.array(linkSchema).default([]),
});
export type MapMachine = z.input<typeof machineSchema>;

const placeSchema = z.strictObject({
  label: name.optional(),
  boxes: z.array(boxSchema).default([]),
  outside: z.array(outsideSchema).default([]),
  links: z.array(linkSchema).default([]),
  machines: z.array(machineSchema).default([]),
});
/** A place as its author writes it, without the lists that would be empty. */
export type PlaceMap = z.input<typeof placeSchema>;

const comparisonSchema = z.strictObject({
  label: name,
  /** What is compared with what: the earlier first. */
  names: z.tuple([name, name]),
  /** Each place that differs, as it was; null for one that wasn't there. */
  was: z.record(z.string(), placeSchema.nullable()),
});
export type MapComparison = z.input<typeof comparisonSchema>;

const mapDataSchema = z.strictObject({
  /** By the path of each place in the project. The first is where a reader begins. */
  maps: z.record(z.string(), placeSchema),
  compare: z.array(comparisonSchema).default([]),
});
export type MapData = z.input<typeof mapDataSchema>;

/** What is wrong with a map's data, in words for its author. */
export function mapDataProblem(text: string): string | undefined {
  if (text.length > MAP_DATA_MAX_CHARS) return tooLargeWords();
  let given: unknown;
  try {
    given = JSON.parse(text);
  } catch (error) {
    return `it is no JSON: ${error instanceof Error ? error.message : String(error)}`;
  }
  const read = mapDataSchema.safeParse(given);
  if (!read.success) {
    const [{ path = [], message = '' } = {}] = read.error.issues;
    return `${placeInData(path)}: ${message}`;
  }
  const { maps, compare } = read.data;
  const places = Object.entries(maps);
  if (places.length === 0) return 'its "maps" name no place: put the data of the map there';
  const earlier = compare.flatMap(({ label, was }) =>
    Object.entries(was).flatMap(([path, place]) =>
      place ? [[`${path}" of "${label}`, place] as const] : [],
    ),
  );
  for (const [path, place] of [...places, ...earlier]) {
    const problem = placeProblem(place);
    if (problem) return `the place "${path}" ${problem}`;
  }
  return unknownMachine(places);
}

export function tooLargeWords(): string {
  return `it is larger than ${MAP_DATA_MAX_CHARS.toLocaleString('en')} characters: leave out places that the card doesn't speak of`;
}

type ReadPlace = z.output<typeof placeSchema>;

function placeProblem({ boxes, outside, links, machines }: ReadPlace): string | undefined {
  if (boxes.length + outside.length > PLACE_BOXES_MAX || links.length > PLACE_LINKS_MAX) {
    return `has ${boxes.length + outside.length} boxes and ${links.length} links, and shows at most ${PLACE_BOXES_MAX} and ${PLACE_LINKS_MAX.toLocaleString('en')}: give parts of it places of their own`;
  }
  const alone = machines.filter((machine) => machine.in === undefined);
  const inside = new Set(boxes.map((box) => box.name));
  const holder = machines.find((machine) => machine.in !== undefined && !inside.has(machine.in));
  if (holder) return `holds the machine "${holder.name}" in "${holder.in}", which is no box there`;
  const machineNames = repeated(machines);
  if (machineNames !== undefined) return `has two machines named "${machineNames}"`;
  return (
    graphProblem([...boxes, ...outside, ...alone], links) ??
    machines
      .map(({ name: machine, states, moves }) => {
        const problem = graphProblem(states, moves);
        return problem && `has the machine "${machine}", which ${problem}`;
      })
      .find(Boolean)
  );
}

function graphProblem(
  boxes: readonly { readonly name: string }[],
  links: readonly MapLink[],
): string | undefined {
  const twice = repeated(boxes);
  if (twice !== undefined) return `has two boxes named "${twice}"`;
  const names = new Set(boxes.map((box) => box.name));
  const loose = links.flatMap(({ from, to }) => [from, to]).find((end) => !names.has(end));
  return loose === undefined ? undefined : `has a link with "${loose}", which is no box there`;
}

function repeated(named: readonly { readonly name: string }[]): string | undefined {
  const seen = new Set<string>();
  return named.find((one) => seen.size === seen.add(one.name).size)?.name;
}

/** A state opens what it starts, so that has to be there. */
function unknownMachine(places: readonly (readonly [string, ReadPlace])[]): string | undefined {
  const known = new Set(
    places.flatMap(([path, { machines }]) => machines.map((one) => `${path}#${one.name}`)),
  );
  const states = places.flatMap(([, { machines }]) => machines.flatMap((machine) => machine.states));
  const lost = states.find(({ opens }) => opens !== undefined && !known.has(opens));
  return lost && `the state "${lost.name}" opens "${lost.opens}", which is no machine of the map`;
}

function placeInData(path: readonly PropertyKey[]): string {
  const place = path.map((step) => (typeof step === 'number' ? `[${step}]` : `["${String(step)}"]`)).join('');
  return place === '' ? 'its data' : place;
}
