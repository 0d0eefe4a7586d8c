/*
 * Builds the gallery's crew scenes, each a named piece with a crew circling a steerwright.
 * Beginning a piece makes a new crew and figure; advancing it updates both and keeps the latest
 * frame, and painting draws the crew first and the figure over it. Scripted scenes act on their
 * crew at set times, just before the crew's own update.
 */
import { INTELLIGENCE_LEVELS } from '../../../shared/records/workShape.ts';
import { ComputerOrbits } from '../../../shared/stage/orbit/computerOrbits.ts';
import { CrewOrbit } from '../../../shared/stage/orbit/crewOrbit.ts';
import type { OrbitFrame } from '../../../shared/stage/orbitFrame.ts';
import { parkMiller } from '../../../shared/stage/parkMiller.ts';
import { SteerwrightMachine } from '../../../shared/stage/steerwrightMachine.ts';
import { createSim, paintFigure } from '../character/steerwrightPainter.ts';
import { drawCrew } from '../crew/drawCrew.ts';
import type { StagePiece, StagePieces } from './pieces.ts';

/** The scene's width, with a little air. */
const SCENE_PX = 620;
const FIGURE_PX = 281;

/**
 * The one method a piece needs, so a plain orbit, a scripted one and the orbits of several
 * computers can stand in for each other.
 */
interface Crew {
  readonly update: CrewOrbit['update'];
}

/** Crewmates who have been out for a while: every third idle, of all levels in turn. */
function crewOf(count: number): CrewOrbit {
  const orbit = new CrewOrbit(0, undefined, 'adaptive');
  for (let index = 0; index < count; index++) {
    const tier = INTELLIGENCE_LEVELS[index % INTELLIGENCE_LEVELS.length];
    orbit.spawn(`c${index}`, index % 3 === 2 ? 'idle' : 'working', 0, true, tier);
  }
  orbit.settleBootRoster(0);
  return orbit;
}

/** Acts on the crew as time goes by: what stands first happens first. */
type Script = readonly (readonly [at: number, act: (orbit: CrewOrbit, now: number) => void])[];

/**
 * Returns a function rather than a crew, so that a piece begun again gets a new orbit and its
 * script starts from the top.
 */
function scripted(count: number, script: Script): () => Crew {
  return () => {
    const orbit = crewOf(count);
    let done = 0;
    return {
      update(now, settled, rush) {
        // `done` counts the acts already carried out, so none happens twice. The loop stops at the
        // first act still to come, which is why a script must be in order of time. If time leaps
        // from 100 to 4300, acts at 200 and 4200 both run now, in that order.
        for (const [at, act] of script.slice(done)) {
          if (at > now) break;
          act(orbit, now);
          done++;
        }
        return orbit.update(now, settled, rush);
      },
    };
  };
}

function sendOut(orbit: CrewOrbit, now: number): void {
  for (const id of ['x', 'y', 'z']) orbit.spawn(id, 'working', now, false, 'high');
}

/**
 * The one who waits comes first and the one waited for second: `satellite('c2', 'c0')` has c2
 * waiting for c0. A tether differs just in its mode.
 */
const satellite = (waiterId: string, blockerId: string) =>
  ({ waiterId, blockerId, mode: 'satellite', arrows: [blockerId] }) as const;
const tether = (waiterId: string, blockerId: string) =>
  ({ waiterId, blockerId, mode: 'tether', arrows: [blockerId] }) as const;

/**
 * The plain scenes, from "crew 1" to "crew 60", run with an empty script. In "crew goes-out" the
 * ids x, y and z exist from 200 on, so acts on them must come later; x and y leave again, while z
 * stays.
 */
export const CREW_PIECES: StagePieces = {
  ...Object.fromEntries([1, 5, 12, 24, 60].map((count) => [`crew ${count}`, piece(scripted(count, []))])),
  'crew goes-out': piece(
    scripted(2, [
      [200, (orbit, now) => sendOut(orbit, now)],
      [4200, (orbit, now) => orbit.signal('x', 'report', now)],
      [5200, (orbit, now) => orbit.signal('y', 'steer', now)],
      [6400, (orbit, now) => orbit.leave('x', 'home', now)],
      [7000, (orbit, now) => orbit.leave('y', 'away', now)],
    ]),
  ),
  'crew relations': piece(
    scripted(9, [
      [
        0,
        (orbit) => {
          // An act at 0 runs before the orbit's first update, so the relations already hold in the
          // first frame. A crew of nine has the ids c0 to c8.
          orbit.setReview('c1', 'c0');
          orbit.setDependencies([satellite('c2', 'c0'), tether('c5', 'c7'), satellite('c4', 'c3')]);
          orbit.setStatus('c6', 'working', 'job');
          orbit.setStatus('c7', 'working', 'checks');
          orbit.setStatus('c8', 'working', 'batch');
        },
      ],
    ]),
  ),
  'crew program': piece(
    scripted(8, [
      [
        0,
        (orbit, now) => {
          orbit.setPrograms([{ id: 'p', running: ['c1', 'c2'], done: 2, total: 5 }], now);
          orbit.setDependencies([tether('c2', 'c1')]);
        },
      ],
      [4000, (orbit, now) => orbit.signal('c1', 'report', now)],
    ]),
  ),
  'crew pinned': piece(
    scripted(9, [
      [1500, (orbit) => orbit.setPinned(['c2', 'c5', 'c6', 'c7'])],
      [7000, (orbit) => orbit.setPinned(['c5', 'c7'])],
    ]),
  ),
  'crew computers': piece(onComputers, 1050),
  'crew rush': piece(() => {
    // This scene sets the rush itself: it climbs from 0 to 1 over the first 800 ms, is 0.25 at
    // 200, and then stays at 1.
    const orbit = crewOf(14);
    return { update: (now, settled) => orbit.update(now, settled, Math.min(1, now / 800)) };
  }),
};

/** The home's crew of seven, and those of four other computers. */
function onComputers(): Crew {
  const stage = new ComputerOrbits(0);
  const others = ['a', 'b', 'c', 'd'];
  stage.configure(others.map((id) => ({ id, name: id, kind: 'work', isThisOne: false })));
  for (let index = 0; index < 20; index++) {
    // c0 to c6 stay at home and the other thirteen go round the four computers: c7 to d, c8 to a,
    // and so on, which gives d four and the others three.
    stage.setPlacement(`c${index}`, index < 7 ? null : (others[index % 4] ?? null));
    stage.spawn(`c${index}`, index % 3 ? 'working' : 'idle', 0, true, INTELLIGENCE_LEVELS[index % 4]);
  }
  // c8 is on computer a and c0 at home, so this relation spans two computers.
  stage.setReview('c8', 'c0');
  stage.settleBootRoster(0);
  return stage;
}

/** The crew round a steerwright at rest, in a square of the size given. */
function piece(begin: () => Crew, width = SCENE_PX): StagePiece {
  return {
    lengthMs: 20_000,
    begin: (size) => {
      const crew = begin();
      // Fixed seeds make the random numbers repeat from run to run. The machine and the body have
      // a generator each, so numbers drawn by one don't shift the other's.
      const machine = new SteerwrightMachine(0, { random: parkMiller(7), fidgets: () => [] });
      const body = createSim(parkMiller(7));
      // Runs 120 steps of 20 ms, or 0.02 s, before the scene begins, so that the figure has
      // settled by its first frame.
      for (let now = 0; now < 2400; now += 20) body.advance(machine.update(now), 0.02);
      let figure = body.advance(machine.update(2400), 0);
      let frame: OrbitFrame | undefined;
      return {
        advance({ now, step, settled }) {
          // The machine's clock carries on from the 2400 ms of settling, while the crew's follows
          // the scene's own time.
          figure = body.advance(machine.update(2400 + now), step);
          frame = crew.update(now, settled);
        },
        paint(brush, moment, look) {
          // A wider scene is drawn smaller to fit the same square. At a size of 310 the usual 620
          // gives a scale of 0.5 and a figure of 140.5.
          const scale = size / width;
          const own = FIGURE_PX * scale;
          // The layer has the screen's pixel density: a figure of 281 at a ratio of 2 gets 562
          // pixels a side. The brush is scaled to match, and the layer is drawn back at 281, so
          // the figure stays sharp.
          const layer = new OffscreenCanvas(own * look.ratio, own * look.ratio);
          const figureBrush = layer.getContext('2d');
          // There is no frame until the first advance, so painting before that draws nothing.
          if (!figureBrush || !frame) return;
          figureBrush.scale(look.ratio, look.ratio);
          paintFigure(figureBrush, figure, own, look);
          drawCrew(brush, frame, { x: size / 2, y: size / 2, scale }, look, moment);
          brush.drawImage(layer, (size - own) / 2, (size - own) / 2, own, own);
        },
      };
    },
  };
}
