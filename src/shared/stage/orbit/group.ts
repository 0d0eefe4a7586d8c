import { fixedStarPlace } from '../sky/fixedStars.ts';
import type { Point3 } from '../tesseract.ts';
import { type Anchor, add, type Body, scale } from './body.ts';
import { satelliteOffset, satellitePhase } from './companions.ts';
import type { Formation } from './formation.ts';
import { Glide } from './glide.ts';

/** Who belongs to the steerwright's own formation. */
export const HOME_GROUP = '';

const RADIUS_PACE = 2;

/** A crew with a middle of its own: that of the home, or a small cluster beside it. */
export class Group {
  readonly id: string;
  readonly x = new Glide(0, RADIUS_PACE);
  readonly y = new Glide(0, RADIUS_PACE);
  readonly glyph: Glide;
  /** Of the home's size. */
  readonly share: number;
  /** Whether it shows beside the home's formation. */
  isPlaced = false;
  readonly #formation: Formation;
  #counts: readonly number[] = [];
  #radii: readonly Glide[] = [];

  constructor(id: string, share: number, formation: Formation) {
    this.id = id;
    this.share = share;
    this.#formation = formation;
    this.glyph = new Glide(formation.glyph(0), RADIUS_PACE);
  }

  get counts(): readonly number[] {
    return this.#counts;
  }

  /** How far its outermost orbit will reach from its middle. */
  get reach(): number {
    return this.#formation.radius(0, this.#counts.length ? this.#counts : [1]) * this.share;
  }

  resize(counts: readonly number[], now: number): void {
    const isFirst = this.#counts.length === 0;
    this.#counts = counts;
    this.#radii = counts.map((_, orbit) => {
      const target = this.#formation.radius(orbit, counts);
      const radius = this.#radii[orbit] ?? new Glide(target, RADIUS_PACE);
      radius.toward(target, now);
      return radius;
    });
    const glyph = this.#formation.glyph(counts.reduce((sum, count) => sum + count, 0));
    if (isFirst) this.glyph.settle(glyph);
    else this.glyph.toward(glyph, now);
  }

  radius(orbit: number, now: number): number {
    return this.#radii[orbit]?.at(now) ?? this.#formation.radius(orbit, this.#counts);
  }

  settle(): void {
    for (const glide of [this.x, this.y, this.glyph, ...this.#radii]) glide.settle();
  }
}

/** The moment at which places are asked for. */
export interface Moment {
  readonly now: number;
  /** On a still nothing travels. */
  readonly settled: boolean;
  /** The time by which the home's orbits have turned, which runs faster while the black hole pulls. */
  readonly turned: number;
}

/** The places of all that belongs to the stage's groups, in scene pixels from the steerwright's middle. */
export class Places {
  readonly formation: Formation;
  readonly #groupOf: (id: string) => Group;

  constructor(formation: Formation, groupOf: (id: string) => Group) {
    this.formation = formation;
    this.#groupOf = groupOf;
  }

  /** Where a body is drawn. `out` is how much farther out it sits than its orbit. */
  of(body: Body, moment: Moment, out = 0): Point3 {
    return add(this.anchored(body, moment, out), body.astray(moment.now));
  }

  /** Where its anchor has it, whatever it still has to glide. */
  anchored(body: Body, moment: Moment, out = 0): Point3 {
    const { anchor } = body;
    if (!anchor) return { x: 0, y: 0, z: 0 };
    if (anchor.kind === 'free') return anchor.point;
    if (anchor.kind === 'circle') return this.#beside(anchor, moment);
    if (anchor.kind === 'star') {
      return { ...fixedStarPlace(anchor.index, this.#groupOf(HOME_GROUP).radius(0, moment.now)), z: 0 };
    }
    const group = this.#groupOf(anchor.group);
    const radius = group.radius(anchor.orbit, moment.now) * (1 + out);
    const point = this.formation.project(anchor.orbit, this.angle(body, moment), radius);
    return add(scale(point, group.share), { x: group.x.at(moment.now), y: group.y.at(moment.now), z: 0 });
  }

  /** The angle on its orbit at which a seated body is drawn. */
  angle({ anchor, angle }: Body, { now, settled, turned }: Moment): number {
    if (anchor?.kind !== 'seat') return 0;
    const time = anchor.group === HOME_GROUP ? turned : now;
    return angle.at(now) + (settled ? 0 : (this.formation.rate(anchor.orbit) * time) / 1000);
  }

  #beside({ host, index, count }: Extract<Anchor, { kind: 'circle' }>, moment: Moment): Point3 {
    const orbit = host.anchor?.kind === 'seat' ? host.anchor.orbit : 0;
    const angle = this.angle(host, moment);
    const phase = satellitePhase(index, count, moment.now, moment.settled);
    const offset = satelliteOffset(orbit, angle, phase, undefined, this.formation.axes(orbit, angle));
    return add(this.of(host, moment), offset);
  }
}
