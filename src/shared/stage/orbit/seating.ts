import type { Formation } from './formation.ts';

/** Somebody's seat on one of the orbits of a group. */
export interface Seat<Member> {
  readonly member: Member;
  readonly orbit: number;
  readonly angle: number;
}

export interface Seating<Member> {
  readonly counts: readonly number[];
  readonly seats: readonly Seat<Member>[];
}

/** Seats a crew, in the order in which it came, and the marks of its programs evenly among those on the first orbit. */
export function seatCrew<Member>(
  formation: Formation,
  crew: readonly Member[],
  marks: readonly Member[],
): Seating<Member> {
  const counts = formation.divide(crew.length + marks.length);
  const onFirst = Math.max(0, (counts[0] ?? 0) - marks.length);
  const orbits = [spread(crew.slice(0, onFirst), marks), crew.slice(onFirst)];
  return {
    counts,
    seats: orbits.flatMap((members, orbit) =>
      members.map((member, index) => ({
        member,
        orbit,
        angle: formation.phase(orbit) + (index / members.length) * 2 * Math.PI,
      })),
    ),
  };
}

function spread<Member>(crew: readonly Member[], marks: readonly Member[]): readonly Member[] {
  const all = crew.length + marks.length;
  const marksBy = (index: number) => Math.floor((index * marks.length) / all);
  return Array.from({ length: all }, (_, index) =>
    marksBy(index + 1) > marksBy(index) ? marks[marksBy(index)] : crew[index - marksBy(index)],
  ).filter((member) => member !== undefined);
}
