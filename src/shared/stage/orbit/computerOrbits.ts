import type { IntelligenceLevel } from '../../records/workShape.ts';
import type { CrewStatus, LeaveMode, OrbitCue, OrbitFrame, PacketFrame, StageOrbits } from '../orbitFrame.ts';
import type { CrewWait } from './companions.ts';
import type { WorkWait } from './crewmate.ts';
import { CrewOrbit } from './crewOrbit.ts';
import { HOME_GROUP } from './group.ts';
import type { CrewProgram } from './programs.ts';

/** The id of the home's own group, which has no name: the steerwright stands in its middle. */
export const HOME_COMPUTER = HOME_GROUP;
/** The share of its light that a crewmate out of focus keeps. */
export const OUT_OF_FOCUS_LIGHT = 0.28;
/** Beside the home's, so many groups show at a time. */
const GROUPS_ON_PAGE = 5;
const PROJECT = 'project:';

/** A computer as the window reads it. */
export interface StageComputer {
  readonly id: string;
  /** One that is only a view runs no crew. */
  readonly kind: 'view' | 'work' | 'mac';
  readonly name: string;
  /** Its crew stands with that of the home. */
  readonly isThisOne: boolean;
}

/** Groups the crew by project instead of by computer. */
export interface ProjectGrouping {
  /** Whose crew keeps its light while the others step back. */
  readonly focused: string | undefined;
  /** The project of a crewmate; nothing while the board hasn't named it. */
  readonly projectOf: (id: string) => string | undefined;
}

export interface StageCluster {
  readonly id: string;
  readonly name: string;
  readonly x: number;
  readonly y: number;
  readonly radius: number;
}

/**
 * The crew of a home and of the computers that work for it, each with orbits of its own, or in groups by project. On a
 * stage of one computer it is the home's formation and nothing else.
 */
export class ComputerOrbits implements StageOrbits {
  readonly #orbit: CrewOrbit;
  readonly #placements = new Map<string, string>();
  readonly #projects = new Map<string, string>();
  #pinned: ReadonlySet<string> = new Set();
  #programs: readonly string[] = [];
  readonly #listeners = new Set<() => void>();
  #computers: readonly StageComputer[] = [];
  #grouping: ProjectGrouping | undefined;
  #groups: readonly { readonly id: string; readonly name: string }[] = [];
  #page = 0;
  #arranged = '';
  #now: number;

  constructor(now: number) {
    this.#now = now;
    this.#orbit = new CrewOrbit(now, undefined, 'adaptive');
  }

  get version(): number {
    return this.#orbit.version;
  }

  get present(): readonly string[] {
    return this.#orbit.present;
  }

  /** Whether crewmates can stand on another computer than the home. */
  get multiple(): boolean {
    return this.#placements.size > 0 && this.#computers.some(runsCrew);
  }

  /** How many pages the groups fill. */
  get pages(): number {
    return Math.max(1, Math.ceil(this.#groups.length / GROUPS_ON_PAGE));
  }

  get grouping(): ProjectGrouping | undefined {
    return this.#grouping;
  }

  get page(): number {
    return this.#page;
  }

  /** The groups that show beside that of the home on this page. */
  get shownGroups(): readonly { readonly id: string; readonly name: string }[] {
    const first = this.#page * GROUPS_ON_PAGE;
    return this.#groups.slice(first, first + GROUPS_ON_PAGE);
  }

  /** The groups on this page, that of the home first; none on a stage of one group. */
  get clusters(): readonly StageCluster[] {
    if (!this.#isGrouped) return [];
    const places = this.#orbit.clustersAt(this.#now);
    return [
      { id: HOME_COMPUTER, name: '', x: 0, y: 0, radius: this.#orbit.homeReach },
      ...places.map(({ id, x, y, radius }) => ({ id, name: this.#nameOf(id), x, y, radius })),
    ];
  }

  get #isGrouped(): boolean {
    return this.multiple || this.#groups.length > 0;
  }

  has(id: string): boolean {
    return this.#orbit.has(id);
  }

  statusOf(id: string): CrewStatus | undefined {
    return this.#orbit.statusOf(id);
  }

  phaseOf(id: string): ReturnType<CrewOrbit['phaseOf']> {
    return this.#orbit.phaseOf(id);
  }

  isHome(id: string): boolean {
    return this.#groupOf(id) === HOME_COMPUTER;
  }

  /** The computer that a crewmate runs on. */
  computerOf(id: string): string {
    const placement = this.#placements.get(id) ?? HOME_COMPUTER;
    const isHere = this.#computers.some((computer) => computer.id === placement && computer.isThisOne);
    return isHere ? HOME_COMPUTER : placement;
  }

  /** Calls the listener on every change of the stage, until the returned function is called. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  configure(computers: readonly StageComputer[]): void {
    this.#computers = computers;
    this.#arrange();
  }

  /** Where a crewmate runs: on a computer, or at home. Never called for a home that doesn't tell. */
  setPlacement(id: string, computer: string | null): void {
    const placement = computer ?? HOME_COMPUTER;
    if (this.#placements.get(id) === placement) return;
    this.#placements.set(id, placement);
    this.#arrange();
  }

  setGrouping(grouping: ProjectGrouping | undefined): void {
    this.#grouping = grouping;
    if (!grouping) this.#projects.clear();
    this.#arrange();
  }

  setPage(page: number): void {
    this.#page = page;
    this.#arrange();
  }

  spawn(id: string, status: CrewStatus, now: number, settled = false, tier?: IntelligenceLevel): void {
    this.#change(() => this.#orbit.spawn(id, status, now, settled, tier));
  }

  setStatus(id: string, status: CrewStatus, wait?: WorkWait): void {
    this.#change(() => this.#orbit.setStatus(id, status, wait));
  }

  setTier(id: string, tier: IntelligenceLevel | undefined): void {
    this.#change(() => this.#orbit.setTier(id, tier));
  }

  leave(id: string, mode: LeaveMode, now: number): void {
    this.#change(() => this.#orbit.leave(id, mode, now));
  }

  leaveOnceReached(id: string, mode: LeaveMode, now: number): void {
    this.#change(() => this.#orbit.leaveOnceReached(id, mode, now));
  }

  signal(id: string, direction: PacketFrame['direction'], now: number): void {
    this.#change(() => this.#orbit.signal(id, direction, now));
  }

  setReview(reviewer: string, builder: string | undefined): void {
    this.#change(() => this.#orbit.setReview(reviewer, builder));
  }

  setDependencies(waits: readonly CrewWait[]): void {
    this.#change(() => this.#orbit.setDependencies(waits));
  }

  setPrograms(programs: readonly CrewProgram[], now: number): void {
    this.#programs = programs.map(({ id }) => id);
    for (const { id, running } of programs) {
      // Between two parts a program stays on the computer where the last one ran.
      const placement = running
        .map((part) => this.#placements.get(part))
        .findLast((one) => one !== undefined);
      if (placement !== undefined) this.#placements.set(id, placement);
    }
    this.#change(() => this.#orbit.setPrograms(programs, now));
  }

  /** Those who stand as fixed stars over the home's crew, whatever group they belong to. */
  setPinned(ids: readonly string[]): void {
    // Whoever is on the way home from there is no longer pinned, and belongs to no other group either.
    const leaving = [...this.#pinned].filter((id) => this.#orbit.phaseOf(id) === 'leaving');
    this.#pinned = new Set([...leaving, ...ids]);
    this.#change(() => this.#orbit.setPinned(ids));
  }

  settleBootRoster(now: number): void {
    this.#change(() => this.#orbit.settleBootRoster(now));
  }

  takeCues(): readonly OrbitCue[] {
    return this.#orbit.takeCues();
  }

  update(now: number, settled = false, rush = 0): OrbitFrame {
    this.#now = Math.max(this.#now, now);
    const before = this.#orbit.present.length;
    const frame = this.#orbit.update(now, settled, rush);
    if (this.#orbit.present.length !== before) {
      this.#forget();
      // A group goes with its last crewmate, and the others close up.
      if (this.#arrange()) return this.update(now, settled, rush);
    }
    if (!this.#isGrouped) return frame;
    return {
      ...frame,
      crew: frame.crew.map((crewmate) => ({ ...crewmate, computerId: this.computerOf(crewmate.id) })),
      clustered: this.#orbit.clustersAt(now),
    };
  }

  #change(command: () => void): void {
    const { version } = this.#orbit;
    command();
    if (this.#orbit.version === version) return;
    if (!this.#arrange()) this.#tell();
  }

  #tell(): void {
    for (const listener of this.#listeners) listener();
  }

  #forget(): void {
    for (const known of [this.#placements, this.#projects]) {
      for (const id of known.keys()) {
        if (!this.#orbit.has(id) && !this.#programs.includes(id)) known.delete(id);
      }
    }
  }

  /** Groups the crew anew; answers whether that changed anything. */
  #arrange(): boolean {
    const crew = [...this.#orbit.present, ...this.#programs];
    if (this.#grouping) {
      for (const id of crew) {
        const project = this.#grouping.projectOf(id);
        // Whoever is on the way home falls from its own project, which the board names no longer.
        if (project !== undefined) this.#projects.set(id, project);
      }
    }
    const named = crew.flatMap((id) => (this.#pinned.has(id) ? [] : (this.#projects.get(id) ?? [])));
    const projects = [...new Set(named)].map((name) => ({ id: PROJECT + name, name }));
    const groupsOfCrew = new Set(crew.map((id) => this.#groupOf(id)));
    const computers = this.multiple
      ? this.#computers.filter(runsCrew).filter(({ id }) => !this.#grouping || groupsOfCrew.has(id))
      : [];
    // A crewmate may stand on a computer that the list doesn't name yet.
    const others = [...groupsOfCrew].filter(
      (id) => id !== HOME_COMPUTER && !id.startsWith(PROJECT) && !computers.some((one) => one.id === id),
    );
    this.#groups = [...projects, ...computers, ...others.map((id) => ({ id, name: '' }))];
    this.#page = Math.min(Math.max(0, this.#page), this.pages - 1);
    const shown = this.shownGroups.map(({ id }) => id);

    const arranged = JSON.stringify([shown, crew.map((id) => [id, this.#groupOf(id)]), this.#groups]);
    if (arranged === this.#arranged) return false;
    const wasPlain = !this.#arranged.includes('"name"');
    this.#arranged = arranged;
    // A stage of one group is never touched: its frames are the plain formation's.
    if (this.#groups.length || !wasPlain) {
      const groups = new Map(crew.map((id) => [id, this.#groupOf(id)]));
      this.#orbit.setGrouping({ groupOf: (id) => groups.get(id) ?? this.#groupOf(id), shown });
    }
    this.#tell();
    return true;
  }

  #groupOf(id: string): string {
    if (this.#pinned.has(id)) return HOME_COMPUTER;
    const project = this.#projects.get(id);
    if (project !== undefined) return PROJECT + project;
    return this.multiple ? this.computerOf(id) : HOME_COMPUTER;
  }

  #nameOf(id: string): string {
    return this.#groups.find((group) => group.id === id)?.name ?? '';
  }
}

function runsCrew({ kind, isThisOne }: StageComputer): boolean {
  return kind !== 'view' && !isThisOne;
}
