/*
 * Keeps the state of the crew and turns it into frames to draw. Commands change that state and
 * mostly only mark the seating as stale; the next call that brings a time lays everybody out anew
 * in #lay, through #meet. #lay notes where each body was drawn, gives it a new anchor (seat, star,
 * circle or none), and lets it glide over the difference. update then reads places, flights,
 * packets, links and programs for that one moment. Cues for the core pile up beside the frames
 * until takeCues fetches them, and times are expected to run forward.
 */
import type { IntelligenceLevel } from '../../records/workShape.ts';
import { clamp01, smooth } from '../curves.ts';
import type {
  ClusterFrame,
  CrewmateFrame,
  CrewStatus,
  LeaveMode,
  LinkFrame,
  OrbitCue,
  OrbitFrame,
  PacketFrame,
  ProgramFrame,
  StageOrbits,
  StagePoint,
} from '../orbitFrame.ts';
import { SENDOFF_LEAD_MS } from '../sendoffFrame.ts';
import { rushFactor, streakArc } from '../sky/crewRush.ts';
import type { Point3 } from '../tesseract.ts';
import type { Anchor, Body } from './body.ts';
import { CLUSTER_LAYOUT, clusterSeats } from './clusterLayout.ts';
import { type CrewWait, companionsOf } from './companions.ts';
import { Crewmate, type WorkWait } from './crewmate.ts';
import { carried, type Flight, fallMs, leaving, outward } from './flights.ts';
import type { Formation } from './formation.ts';
import { Group, HOME_GROUP, type Moment, Places } from './group.ts';
import { PLANES_FORMATION } from './planes.ts';
import { type CrewProgram, gemOf, LIT_MS, litAt, ProgramMark } from './programs.ts';
import { DEFAULT_ORBIT, type OrbitConfig, ringFormation } from './ring.ts';
import { seatCrew } from './seating.ts';

/** Which crewmates stand together, and which of these groups show beside that of the home. */
export interface CrewGrouping {
  /**
   * Asked for crewmates, and also for the id of a program of which no part is out.
   */
  readonly groupOf: (id: string) => string;
  /**
   * The order counts: the seats of the clusters are handed out along it.
   */
  readonly shown: readonly string[];
}

interface Packet {
  readonly direction: PacketFrame['direction'];
  readonly id: string;
  /**
   * The stage time at which it set out; it has landed once packetMs have passed since.
   */
  readonly at: number;
  /** Where a report set out. */
  readonly from: Point3;
  /** The program to which a part reports. */
  readonly mark?: ProgramMark;
}

const CORE: Point3 = { x: 0, y: 0, z: 0 };
/**
 * Turns z into a depth round 0.5: a z of 128 gives 0.75, and -256 gives 0.
 */
const DEPTH_PX = 512;
/** How long the stage takes to open a second orbit, or to close it. */
const BLEND_MS = 1600;
/**
 * The first point is the crewmate itself and the last the far end of the arc, with 13 gaps between
 * them.
 */
const STREAK_POINTS = 14;
/**
 * A full turn takes about 12.6 seconds.
 */
const GATE_TURN_RAD_PER_S = 0.5;
const ALL_AT_HOME: CrewGrouping = { groupOf: () => HOME_GROUP, shown: [] };

/**
 * The crew on its orbits. It holds who is out and how they belong together, and tells for any stage time where each is
 * drawn. Whatever changes, nobody jumps: all glide from where they were last seen. A settled frame is a still on which
 * everything under way is over.
 */
export class CrewOrbit implements StageOrbits {
  readonly #config: OrbitConfig;
  readonly #formation: Formation;
  readonly #places: Places;
  /**
   * Kept in order of arrival, which also orders the seating. Those who leave stay in it until
   * their way is over.
   */
  readonly #crew = new Map<string, Crewmate>();
  readonly #groups = new Map<string, Group>();
  readonly #home: Group;
  /**
   * From reviewer to builder. Either may be somebody who is not on the stage, so whoever reads it
   * has to check.
   */
  readonly #reviews = new Map<string, string>();
  #waits: ReadonlyMap<string, CrewWait> = new Map();
  #programs: readonly CrewProgram[] = [];
  #pinned: readonly string[] = [];
  /**
   * Kept by program and group, so a mark that is still wanted after a new layout keeps its place
   * and its light.
   */
  #marks: ReadonlyMap<string, ProgramMark> = new Map();
  #grouping = ALL_AT_HOME;
  #packets: readonly Packet[] = [];
  #cues: readonly OrbitCue[] = [];
  #version = 0;
  /**
   * The latest time that was met. It does not go back, and commands that bring no time of their
   * own count from here.
   */
  #now: number;
  /** The time by which the black hole has carried the home's crew ahead. */
  #ahead = 0;
  /**
   * The latest departure in the queue; at minus infinity the next crewmate may go at once.
   */
  #lastOut = Number.NEGATIVE_INFINITY;
  #blendAt = Number.NEGATIVE_INFINITY;
  /**
   * Set when places have to be given anew. Several commands in a row thus cost one layout, not one
   * each.
   */
  #isStale = false;

  /** "adaptive" lays the crew out on up to two orbits in space; without it all are on one flat ring. */
  constructor(now: number, config: OrbitConfig = DEFAULT_ORBIT, formation?: 'adaptive') {
    this.#now = now;
    this.#config = config;
    this.#formation = formation ? PLANES_FORMATION : ringFormation(config);
    this.#home = new Group(HOME_GROUP, 1, this.#formation);
    this.#groups.set(HOME_GROUP, this.#home);
    // Groups come and go with each layout, so they are looked up at the time of asking, and an
    // unknown one falls back to the home.
    this.#places = new Places(this.#formation, (id) => this.#groups.get(id) ?? this.#home);
  }

  /** Grows by one with every command that changes something. */
  get version(): number {
    return this.#version;
  }

  /** Everybody on the stage, in the order in which they came. */
  get present(): readonly string[] {
    // This includes those who are leaving and those who still wait in the core.
    return [...this.#crew.keys()];
  }

  has(id: string): boolean {
    return this.#crew.has(id);
  }

  statusOf(id: string): CrewStatus | undefined {
    return this.#crew.get(id)?.status;
  }

  phaseOf(id: string): CrewmateFrame['phase'] | undefined {
    const crewmate = this.#crew.get(id);
    return crewmate && this.#phase(crewmate, this.#now);
  }

  /**
   * A crewmate goes out. Settled, it was out already and stands on its seat. One that is leaving stays, and goes back to a
   * seat.
   */
  spawn(id: string, status: CrewStatus, now: number, settled = false, tier?: IntelligenceLevel): void {
    // Time comes first: one whose way home is over by now is removed here, and its id then starts
    // as a new crewmate.
    this.#meet(now);
    const known = this.#crew.get(id);
    if (known) {
      // For somebody who simply stays this is no command at all, and not even the status changes.
      if (!known.leave && !known.leavesOnceReached) return;
      // This reads how far the way home has come, so it has to run before the crewmate gets its
      // new state.
      this.#keep(known, now);
      known.turnTo(status, undefined, now);
      if (tier) known.tier = tier;
    } else {
      // With staggerMs at 500, three asked for at 1000 would go at 1000, 1500 and 2000. Settled
      // ones take no turn in the queue.
      const outAt = settled
        ? Number.NEGATIVE_INFINITY
        : Math.max(now, this.#lastOut + this.#config.staggerMs);
      if (!settled) this.#lastOut = outAt;
      this.#crew.set(id, new Crewmate(id, status, outAt, tier));
    }
    this.#change();
  }

  /** What it does, and what it waits for while it works. */
  setStatus(id: string, status: CrewStatus, wait?: WorkWait): void {
    const crewmate = this.#crew.get(id);
    if (crewmate?.turnTo(status, wait, this.#now)) this.#version++;
  }

  setTier(id: string, tier: IntelligenceLevel | undefined): void {
    const crewmate = this.#crew.get(id);
    if (!crewmate || crewmate.tier === tier) return;
    crewmate.tier = tier;
    this.#version++;
  }

  leave(id: string, mode: LeaveMode, now: number): void {
    this.#meet(now);
    const crewmate = this.#crew.get(id);
    // The first leave counts; a second one with another mode doesn't change a way that has begun.
    if (!crewmate || crewmate.leave) return;
    this.#letGo(crewmate, mode, now);
    this.#change();
  }

  /** Lets a crewmate go once the word that is on its way to it has landed. */
  leaveOnceReached(id: string, mode: LeaveMode, now: number): void {
    this.#meet(now);
    // Only a word still under way is worth waiting for. Without one the crewmate leaves at once.
    const isAwaited = this.#packets.some((packet) => packet.id === id && packet.direction === 'steer');
    const crewmate = this.#crew.get(id);
    if (!isAwaited || !crewmate) this.leave(id, mode, now);
    else if (!crewmate.leavesOnceReached) {
      crewmate.leavesOnceReached = mode;
      this.#version++;
    }
  }

  /** A report from a crewmate, or a word that steers it. */
  signal(id: string, direction: PacketFrame['direction'], now: number): void {
    this.#meet(now);
    const crewmate = this.#crew.get(id);
    if (!crewmate || crewmate.leave || now < crewmate.outAt) return;
    // The place is kept with the packet, because the crewmate travels on and may be gone before
    // its report lands.
    const from = this.#flight(crewmate, this.#moment(now)).point;
    if (direction === 'steer') this.#sendOff(crewmate, from);
    // The mark is chosen when the report sets out, so a layout made meanwhile doesn't send it
    // elsewhere.
    const mark = direction === 'report' ? this.#markOf(crewmate) : undefined;
    this.#packets = [...this.#packets, { id, direction, at: now, from, ...(mark && { mark }) }];
    this.#version++;
  }

  setReview(reviewer: string, builder: string | undefined): void {
    if (this.#reviews.get(reviewer) === builder) return;
    if (builder === undefined) this.#reviews.delete(reviewer);
    else this.#reviews.set(reviewer, builder);
    this.#change();
  }

  setDependencies(waits: readonly CrewWait[]): void {
    // The comparison goes by content and order, so a caller may pass a fresh but equal list every
    // time without causing a layout.
    if (JSON.stringify(waits) === JSON.stringify([...this.#waits.values()])) return;
    this.#waits = new Map(waits.map((wait) => [wait.waiterId, wait]));
    this.#change();
  }

  setPrograms(programs: readonly CrewProgram[], now: number): void {
    this.#meet(now);
    if (JSON.stringify(programs) === JSON.stringify(this.#programs)) return;
    this.#programs = programs;
    this.#change();
  }

  /** Those who stand as fixed stars while they are out, in order. */
  setPinned(ids: readonly string[]): void {
    // The order is part of the comparison, since the place in the list decides which star's place
    // each one gets.
    if (ids.join('\n') === this.#pinned.join('\n')) return;
    this.#pinned = ids;
    this.#change();
  }

  /** Puts crewmates into groups of their own. */
  setGrouping(grouping: CrewGrouping | undefined): void {
    // A grouping holds a function, which can't be compared by content, so each call counts as a
    // change.
    this.#grouping = grouping ?? ALL_AT_HOME;
    this.#change();
  }

  /** The groups that show beside that of the home, with where they are drawn and how far they reach. */
  clustersAt(now: number): readonly ClusterFrame[] {
    this.#meet(now);
    return this.#grouping.shown.flatMap((id) => {
      const group = this.#groups.get(id);
      if (!group) return [];
      const orbits = group.counts.map((_, plane) => ({
        plane,
        radius: group.radius(plane, now) * group.share,
      }));
      return [{ id, x: group.x.at(now), y: group.y.at(now), radius: group.reach, orbits }];
    });
  }

  /** How far the home's own formation reaches once it has settled. */
  get homeReach(): number {
    // As of the last layout: a command given since then shows only after the next call that brings
    // a time.
    return this.#home.reach;
  }

  /** Everybody who was placed so far stands at rest. */
  settleBootRoster(now: number): void {
    this.#meet(now);
    this.#settle();
    this.#version++;
  }

  takeCues(): readonly OrbitCue[] {
    // Hands over the list and starts a new one, so no cue is told twice.
    const cues = this.#cues;
    this.#cues = [];
    return cues;
  }

  update(now: number, settled = false, rush = 0): OrbitFrame {
    // Has to be read before #meet moves #now on, or no time would ever seem to have passed.
    const passed = now - this.#now;
    this.#meet(now);
    // With a rush factor of 3, a frame of 16 ms adds 32 ms to #ahead, so the orbits turn as if 48
    // ms had passed. A step back in time adds nothing.
    if (settled) this.#finish(now);
    else this.#ahead += Math.max(0, passed) * (rushFactor(rush) - 1);
    return this.#frame(this.#moment(now, settled), rush);
  }

  #change(): void {
    this.#version++;
    this.#isStale = true;
  }

  /** Brings the model to a moment: who has landed by then, who is gone, and who is about to be sent out. */
  #meet(now: number): void {
    // New seats are laid out as of the last moment that anybody saw.
    if (this.#isStale) this.#lay(this.#now);
    // An earlier time than the last leaves the clock where it was.
    this.#now = Math.max(this.#now, now);
    // Landing comes before the loop, because a word that lands can let its crewmate go, and then
    // the seats have to be laid anew below.
    this.#land(now);
    for (const crewmate of this.#crew.values()) {
      if (crewmate.leave && now >= crewmate.leave.at + crewmate.leave.ms) this.#remove(crewmate);
      else if (!crewmate.isSentOff && now >= crewmate.outAt - SENDOFF_LEAD_MS) {
        // Makes sure that the steerwright gets one cue for each departure, however many frames
        // fall into the lead.
        crewmate.isSentOff = true;
        // It is still in the core, so the direction comes from the seat that waits for it, not
        // from its flight.
        this.#sendOff(crewmate, this.#places.of(crewmate.body, this.#moment(now)));
      }
    }
    if (this.#isStale) this.#lay(now);
  }

  #land(now: number): void {
    const { packetMs } = this.#config;
    const landed = this.#packets.filter(({ at }) => now >= at + packetMs);
    if (landed.length === 0) return;
    // Taken off before the loop, so that the test for a further word below sees only those still
    // flying.
    this.#packets = this.#packets.filter(({ at }) => now < at + packetMs);
    for (const { id, direction, at, mark } of landed) {
      // The light counts from the landing itself and not from the frame that noticed it, so it
      // doesn't depend on the frame rate.
      if (mark) mark.litAt = at + packetMs;
      const crewmate = this.#crew.get(id);
      const isAwaited = this.#packets.some((packet) => packet.id === id && packet.direction === 'steer');
      if (direction !== 'steer' || !crewmate?.leavesOnceReached || isAwaited) continue;
      // Called directly, because leave would enter #meet again in the middle of it.
      this.#letGo(crewmate, crewmate.leavesOnceReached, now);
      this.#isStale = true;
    }
  }

  #letGo(crewmate: Crewmate, mode: LeaveMode, now: number): void {
    crewmate.leavesOnceReached = undefined;
    // One that the core hasn't sent out yet has nowhere to fall from.
    if (now < crewmate.outAt) {
      this.#crew.delete(crewmate.id);
      // Nor does anybody wait for its turn.
      this.#lastOut = Math.max(
        Number.NEGATIVE_INFINITY,
        ...[...this.#crew.values()].map(({ outAt }) => outAt),
      );
      return;
    }
    // Read while it still has its anchor and no leave, since both go into its place.
    const { point } = this.#flight(crewmate, this.#moment(now));
    const { homeMs, awayMs } = this.#config;
    // Whoever circled it stays behind.
    for (const { body } of this.#crew.values()) {
      const isCompanion = body.anchor?.kind === 'circle' && body.anchor.host === crewmate.body;
      // Each companion is left standing at the point where it is now, and the next layout glides
      // it from there to its new place.
      if (isCompanion) this.#free(body, this.#places.of(body, this.#moment(now)));
    }
    // The way home takes longer or shorter depending on where it starts, whereas fading takes the
    // same time everywhere.
    crewmate.leave = { mode, at: now, ms: mode === 'home' ? fallMs(point, homeMs) : awayMs };
    // From here on it no longer turns with its orbit, and #lay passes over those who are leaving,
    // so the point holds to the end.
    this.#free(crewmate.body, point);
  }

  #keep(crewmate: Crewmate, now: number): void {
    if (crewmate.leave) {
      // Everything is read before the anchor and the leave are replaced, because they determine
      // it.
      const { point, unfold, alpha } = this.#flight(crewmate, this.#moment(now));
      this.#free(crewmate.body, point);
      // It starts from as much of its shape and opacity as the fall had left, rather than
      // springing back to full.
      crewmate.comeBack(unfold, alpha, now);
    }
    crewmate.leave = undefined;
    crewmate.leavesOnceReached = undefined;
  }

  #free(body: Body, point: Point3): void {
    // Ends a glide under way first, as its remaining offset would otherwise be added to the point.
    body.settle();
    body.anchor = { kind: 'free', point };
  }

  #remove({ id, leave }: Crewmate): void {
    this.#crew.delete(id);
    this.#reviews.delete(id);
    // Words to it have no goal any more, but its own reports fly on, as they carry the place where
    // they set out.
    this.#packets = this.#packets.filter((packet) => packet.id !== id || packet.direction === 'report');
    if (leave?.mode === 'home') this.#cues = [...this.#cues, { kind: 'receive' }];
  }

  #sendOff({ body }: Crewmate, { x, y }: Point3): void {
    const { anchor } = body;
    // Only a seat at home has an orbit whose radius can serve as the measure.
    const isSeated = anchor?.kind === 'seat' && anchor.group === HOME_GROUP;
    const orbit = isSeated ? anchor.orbit : 0;
    // Beyond the home's orbits the direction alone counts.
    const far = Math.max(this.#formation.radius(orbit, this.#home.counts), isSeated ? 0 : Math.hypot(x, y));
    // The cue carries a share of the orbit's radius: x = 60 on a radius of 120 gives 0.5. Idle
    // crewmates stand beyond the radius, so the share is held within -1 and 1.
    const within = (share: number) => Math.min(1, Math.max(-1, share));
    this.#cues = [...this.#cues, { kind: 'sendoff', dx: within(x / far), dy: within(y / far) }];
  }

  /** Everything under way is over. */
  #finish(now: number): void {
    // A report that is cut short leaves no light on its mark.
    for (const { mark } of this.#packets) if (mark) mark.litAt = undefined;
    this.#packets = [];
    for (const crewmate of this.#crew.values()) {
      // Puts the departure at least spawnMs into the past, so everybody has arrived; those who
      // went earlier keep their time.
      crewmate.outAt = Math.min(crewmate.outAt, now - this.#config.spawnMs);
      if (!crewmate.leave && !crewmate.leavesOnceReached) continue;
      // Taken out without #remove, so a still gives no cue for a reception that nobody saw.
      this.#crew.delete(crewmate.id);
      this.#isStale = true;
    }
    // The layout starts new glides, and settling afterwards is what ends them, so the two can't
    // change places.
    if (this.#isStale) this.#lay(now);
    this.#settle();
  }

  #settle(): void {
    for (const crewmate of this.#crew.values()) crewmate.settle();
    for (const mark of this.#marks.values()) mark.settle();
    for (const group of this.#groups.values()) group.settle();
    this.#blendAt = Number.NEGATIVE_INFINITY;
  }

  /** Gives everybody their place anew. Whoever was drawn elsewhere glides there from now on. */
  #lay(now: number): void {
    this.#isStale = false;
    const moment = this.#moment(now);
    // Whoever is leaving gets no seat and no companions; its free point stays as it is.
    const crew = [...this.#crew.values()].filter(({ leave }) => !leave);
    const groupOf = new Map(crew.map(({ id }) => [id, this.#grouping.groupOf(id)]));
    const marks = this.#drawPrograms(crew, groupOf);
    const bodies = [...marks.values(), ...crew];
    // Noted before any anchor changes below. Left out are bodies that were not drawn yet or whose
    // group was hidden: they have nowhere to glide from and appear in place.
    const before = new Map(
      bodies.flatMap((one) =>
        one.body.isSeen && one.body.anchor && this.#isShown(one.body.anchor)
          ? [[one, this.#places.of(one.body, moment, this.#out(one, now))] as const]
          : [],
      ),
    );

    // If two programs claim the same crewmate, the later one gets it.
    const parts = new Map([...marks.values()].flatMap((mark) => mark.nodes.map((id) => [id, mark] as const)));
    // A program's part stays with its mark even when it is pinned. The index follows the order of
    // the pins, without gaps for those who are not out.
    const stars = this.#pinned.flatMap((id) => crew.find((one) => one.id === id && !parts.has(id)) ?? []);
    const isStar = new Set(stars);
    const companions = companionsOf({
      seated: crew.flatMap((one) => (parts.has(one.id) || isStar.has(one) ? [] : [one.id])),
      reviews: this.#reviews,
      waits: this.#waits,
      // Nobody circles a crewmate of another group, since the two may be drawn far apart or not
      // both at all.
      areTogether: (one, other) => groupOf.get(one) === groupOf.get(other),
    });

    const seated = crew.filter((one) => !parts.has(one.id) && !companions.has(one.id) && !isStar.has(one));
    for (const [index, { body }] of stars.entries()) body.anchor = { kind: 'star', index };
    for (const one of crew) one.star.toward(isStar.has(one) ? 1 : 0, now);
    // Read before the groups are resized, to tell below whether the second orbit has just opened
    // or closed.
    const orbitsBefore = this.#home.counts.length;
    this.#openGroups([...groupOf.values()]);
    for (const group of this.#groups.values()) {
      const members = seated.filter(({ id }) => groupOf.get(id) === group.id);
      const own = [...marks.values()].filter((mark) => mark.group === group.id);
      const { counts, seats } = seatCrew<Crewmate | ProgramMark>(this.#formation, members, own);
      group.resize(counts, now);
      for (const { member, orbit, angle } of seats) {
        this.#seat(member.body, { kind: 'seat', group: group.id, orbit, angle }, now);
      }
    }
    // True only between one orbit and more: going from none to one gives a minimum of 0 and no
    // blend.
    if (Math.min(orbitsBefore, this.#home.counts.length) === 1 && orbitsBefore !== this.#home.counts.length) {
      this.#blendAt = now;
    }
    // Comes after the resizing, because where the clusters stand depends on how far the home and
    // each of them reach.
    this.#placeClusters(now);
    this.#marks = marks;

    const hosts = new Map<Body, Body[]>();
    for (const { id, body } of crew) {
      // The mark of a program goes before a companion's host. Both kinds share one list for each
      // host, in order of arrival.
      const host = parts.get(id)?.body ?? this.#crew.get(companions.get(id) ?? '')?.body;
      if (host) hosts.set(host, [...(hosts.get(host) ?? []), body]);
    }
    const circling = new Set<Body>();
    for (const [host, around] of hosts) {
      for (const [index, body] of around.entries()) {
        body.anchor = { kind: 'circle', host, index, count: around.length };
        circling.add(body);
      }
    }

    // Whoever circles somebody is carried along by them: the others glide first.
    for (const one of bodies.toSorted(
      (a, b) => Number(circling.has(a.body)) - Number(circling.has(b.body)),
    )) {
      // One with a former place glides from it; any other is put straight where it now belongs.
      const was = before.get(one);
      if (was) this.#glideFrom(one, was, moment);
      else one.settle();
    }
    // Those who were out already when the stage began are told of one by one, and stand as they all belong.
    if (![...this.#crew.values()].some(({ body }) => body.isSeen)) this.#settle();
  }

  #seat(body: Body, seat: Extract<Anchor, { kind: 'seat' }>, now: number): void {
    const { anchor } = body;
    // On the same orbit the angle itself moves, so the crewmate travels along the curve. On
    // another orbit it is set at once, and the offset from #glideFrom covers the way through
    // space.
    const isSameOrbit = anchor?.kind === 'seat' && anchor.group === seat.group && anchor.orbit === seat.orbit;
    if (isSameOrbit) body.angle.toward(seat.angle, now);
    else body.angle.settle(seat.angle);
    body.anchor = seat;
  }

  #glideFrom(one: Crewmate | ProgramMark, was: Point3, moment: Moment): void {
    const out = this.#out(one, moment.now);
    const is = this.#places.of(one.body, moment, out);
    // When nothing has moved, a glide already under way goes on undisturbed instead of starting
    // over.
    if (Math.hypot(was.x - is.x, was.y - is.y, was.z - is.z) < 1e-6) return;
    // The offset is measured from the bare anchor, without the old one: drawn at x = 120 with the
    // new anchor at 100, it strays by 20. It replaces what was left of an earlier glide.
    const { x, y, z } = this.#places.anchored(one.body, moment, out);
    one.body.stray({ x: was.x - x, y: was.y - y, z: was.z - z }, moment.now);
  }

  #openGroups(ids: readonly string[]): void {
    // The home is wanted even when it is empty, so it is not dropped here.
    const wanted = new Set([HOME_GROUP, ...ids, ...this.#grouping.shown]);
    for (const id of this.#groups.keys()) if (!wanted.has(id)) this.#groups.delete(id);
    for (const id of wanted) {
      if (!this.#groups.has(id)) {
        this.#groups.set(id, new Group(id, CLUSTER_LAYOUT.sizeShare, this.#formation));
      }
    }
  }

  #placeClusters(now: number): void {
    const shown = this.#grouping.shown.flatMap((id) => this.#groups.get(id) ?? []);
    for (const [index, { x, y }] of clusterSeats(this.#home.reach, shown).entries()) {
      const group = shown[index];
      if (!group) continue;
      // A cluster that was on the stage already glides to its new seat; one that newly shows
      // starts there.
      if (group.isPlaced) {
        group.x.toward(x, now);
        group.y.toward(y, now);
      } else {
        group.x.settle(x);
        group.y.settle(y);
      }
    }
    // Updated last, as the loop above still needs to know who was placed before this layout.
    for (const group of this.#groups.values()) group.isPlaced = shown.includes(group);
  }

  /** The marks of the programs whose parts run now: one in each group that runs any. */
  #drawPrograms(
    crew: readonly Crewmate[],
    groupOf: ReadonlyMap<string, string>,
  ): ReadonlyMap<string, ProgramMark> {
    const running = new Set(crew.map(({ id }) => id));
    const marks = this.#programs.flatMap((program) => {
      const nodes = program.running.filter((id) => running.has(id));
      // A program whose parts are spread over two groups gets two marks, each with its own parts
      // only.
      const groups = Map.groupBy(nodes, (id) => groupOf.get(id) ?? HOME_GROUP);
      // With no part out it still has one mark, in the group named for its own id.
      if (groups.size === 0) groups.set(this.#grouping.groupOf(program.id), []);
      return [...groups].map(([group, parts]) => {
        const key = `${program.id}\n${group}`;
        // A known mark is used again, and its gem then moves from the old share to the new. A new
        // one starts at the share it has.
        const mark = this.#marks.get(key) ?? new ProgramMark(program.id, group, gemOf(program));
        mark.nodes = parts;
        mark.gem.toward(gemOf(program), this.#now);
        return [key, mark] as const;
      });
    });
    return new Map(marks);
  }

  #markOf({ id }: Crewmate): ProgramMark | undefined {
    return [...this.#marks.values()].find(({ nodes }) => nodes.includes(id));
  }

  #moment(now: number, settled = false): Moment {
    // The clock of the orbits runs ahead of stage time by what the rush has added, while glides
    // and flights keep to stage time.
    return { now, settled, turned: now + this.#ahead };
  }

  #out(one: Crewmate | ProgramMark, now: number): number {
    // Halfway between idle and working, it stands half the idle offset farther out. Marks of
    // programs stay on the orbit itself.
    return one instanceof Crewmate ? this.#formation.idleOffset * (1 - one.work.at(now)) : 0;
  }

  #phase({ leave, outAt }: Crewmate, now: number): CrewmateFrame['phase'] {
    if (leave) return 'leaving';
    return now < outAt + this.#config.spawnMs ? 'spawning' : 'orbiting';
  }

  #flight(crewmate: Crewmate, moment: Moment): Flight {
    const { body, leave, outAt } = crewmate;
    const { now } = moment;
    const seat = this.#places.of(body, moment, this.#out(crewmate, now));
    const [unfold, alpha] = [clamp01(crewmate.unfold.at(now)), clamp01(crewmate.alpha.at(now))];
    // Both ways are drawn relative to the same place: the way home starts from the free point, and
    // the way out ends at a seat that keeps turning.
    const way = leave
      ? leaving(seat, leave.mode, (now - leave.at) / leave.ms)
      : outward(seat, clamp01((now - outAt) / this.#config.spawnMs));
    // The flight's own values are multiplied by those of the crewmate, so one called back halfway
    // opens again from where it was.
    return { ...way, unfold: way.unfold * unfold, alpha: way.alpha * alpha };
  }

  #isShown(anchor: Anchor): boolean {
    // Somebody who circles is shown if the host is, followed up to whatever the host stands on.
    if (anchor.kind === 'circle') return !anchor.host.anchor || this.#isShown(anchor.host.anchor);
    return anchor.kind !== 'seat' || this.#isGroupShown(anchor.group);
  }

  #isGroupShown(id: string): boolean {
    return id === HOME_GROUP || this.#groups.get(id)?.isPlaced === true;
  }

  #frame(moment: Moment, rush: number): OrbitFrame {
    const { now, settled } = moment;
    const crew = [...this.#crew.values()].flatMap((crewmate) =>
      now < crewmate.outAt || !this.#isGroupShown(this.#grouping.groupOf(crewmate.id))
        ? []
        : [this.#crewmateFrame(crewmate, moment, rush)],
    );
    // Counts those still waiting in the core and those in hidden groups too, so the numbers can
    // exceed the crew that is drawn.
    const seats = [...this.#crew.values()].filter(({ leave }) => !leave);
    const working = seats.filter(({ status }) => status === 'working').length;
    return {
      crew,
      count: seats.length,
      working,
      idle: seats.length - working,
      packets: this.#packets.flatMap((packet) => this.#packetFrame(packet, moment)),
      links: this.#links(new Set(crew.map(({ id }) => id))),
      programs: [...this.#marks.values()].flatMap((mark) => this.#programFrame(mark, moment, crew)),
      orbits: this.#home.counts.map((_, plane) => ({ plane, radius: this.#home.radius(plane, now) })),
      planeBlend: settled ? 1 : smooth((now - this.#blendAt) / BLEND_MS),
      travel: rushFactor(rush),
    };
  }

  #crewmateFrame(crewmate: Crewmate, moment: Moment, rush: number): CrewmateFrame {
    const { id, body, status, wait, tier, leave } = crewmate;
    const { now, settled } = moment;
    // From now on the viewer knows where it stands, so the next layout has to glide it instead of
    // placing it.
    body.isSeen = true;
    const { point, unfold, spark, alpha } = this.#flight(crewmate, moment);
    const job = crewmate.job.at(now);
    const group = this.#groups.get(this.#grouping.groupOf(id)) ?? this.#home;
    const streak = leave ? undefined : this.#streak(body, moment, rush);
    const star = clamp01(crewmate.star.at(now));
    // The optional fields are added only when they say something, so a consumer has to treat a
    // missing job, star or group as none.
    return {
      id,
      x: point.x,
      y: point.y,
      phase: this.#phase(crewmate, now),
      unfold,
      spark,
      alpha,
      work: clamp01(crewmate.work.at(now)),
      wait: clamp01(crewmate.waiting.at(now)),
      ...(job > 0.004 && { job: clamp01(job) }),
      ...(wait === 'batch' && {
        batch: true,
        batchTurn: settled ? 0 : (now / 1000) * GATE_TURN_RAD_PER_S,
      }),
      size: group.glyph.at(now) * (group === this.#home ? 1 : CLUSTER_LAYOUT.glyphShare),
      ...(tier && { tier }),
      status,
      ...(leave && { leaveMode: leave.mode }),
      ...(this.#formation.hasPlanes && { plane: orbitOf(body.anchor), depth: 0.5 + point.z / DEPTH_PX }),
      ...(star > 0.004 && { star }),
      ...(group !== this.#home && { group: group.id }),
      flash: 0,
      ...(streak && { streak }),
    };
  }

  /** The arc that it has just come along while the black hole pulls, from itself backwards. */
  #streak(body: Body, moment: Moment, rush: number): readonly StagePoint[] | undefined {
    const { anchor } = body;
    // Only those on a seat of the home draw a streak: companions, stars, clusters and stills have
    // none.
    if (moment.settled || anchor?.kind !== 'seat' || anchor.group !== HOME_GROUP) return undefined;
    const rate = this.#formation.rate(anchor.orbit);
    const arc = streakArc(rate * rushFactor(rush), rush);
    if (arc === 0) return undefined;
    return Array.from({ length: STREAK_POINTS }, (_, index) => {
      // Turns an angle back into the time the orbit needs for it: an arc of 0.3 at a rate of 0.15
      // a second gives 2000 ms for the last point and 0 for the first.
      const back = ((arc * index) / (STREAK_POINTS - 1) / Math.abs(rate)) * 1000;
      // Only the turning is wound back. Stage time stays, so a glide under way shifts the whole
      // arc alike and the first point meets the crewmate.
      const { x, y } = this.#places.of(body, { ...moment, turned: moment.turned - back });
      return { x, y };
    });
  }

  #packetFrame({ direction, id, at, from, mark }: Packet, moment: Moment): readonly PacketFrame[] {
    const t = (moment.now - at) / this.#config.packetMs;
    const crewmate = this.#crew.get(id);
    if (direction === 'steer' && !crewmate) return [];
    // The goal is looked up anew in each frame, so the packet follows a mark or a crewmate that
    // moves meanwhile.
    const to = mark
      ? this.#places.of(mark.body, moment)
      : direction === 'steer' && crewmate
        ? this.#flight(crewmate, moment).point
        : CORE;
    const { x, y } = carried(direction === 'steer' ? CORE : from, to, t);
    return [{ direction, x, y }];
  }

  #links(drawn: ReadonlySet<string>): readonly LinkFrame[] {
    const reviews = [...this.#reviews].map(([fromId, toId]) => ({ fromId, toId, kind: 'review' }) as const);
    const waits = [...this.#waits.values()].flatMap(({ waiterId, arrows }) =>
      // The reviewer's own arrow stands for a wait for its review.
      arrows
        .filter((toId) => this.#reviews.get(toId) !== waiterId)
        .map((toId) => ({ fromId: waiterId, toId, kind: 'wait' }) as const),
    );
    // Reviews and waits may name somebody who is not drawn, and an arrow needs both its ends.
    return [...reviews, ...waits].filter(({ fromId, toId }) => drawn.has(fromId) && drawn.has(toId));
  }

  #programFrame(mark: ProgramMark, moment: Moment, crew: readonly CrewmateFrame[]): readonly ProgramFrame[] {
    if (!this.#isGroupShown(mark.group)) return [];
    mark.body.isSeen = true;
    const { x, y } = this.#places.of(mark.body, moment);
    const { now, settled } = moment;
    const isOver = mark.litAt === undefined || now - mark.litAt >= LIT_MS;
    return [
      {
        id: mark.id,
        x,
        y,
        nodes: mark.nodes.flatMap((id) => {
          // Taken from the finished crew frames, so each node is exactly where its glyph is; a
          // part not drawn yet is left out.
          const node = crew.find((crewmate) => crewmate.id === id);
          return node ? [{ id, x: node.x, y: node.y }] : [];
        }),
        gem: clamp01(mark.gem.at(now)),
        lit: settled || isOver ? 0 : litAt(now - (mark.litAt ?? now)),
      },
    ];
  }
}

function orbitOf(anchor: Anchor | undefined): number {
  // A companion belongs to the plane of the one it circles. Stars and those on a free point count
  // to the first.
  if (anchor?.kind === 'circle') return orbitOf(anchor.host.anchor);
  return anchor?.kind === 'seat' ? anchor.orbit : 0;
}
