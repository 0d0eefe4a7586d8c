/*
 * Builds the gallery's table of pieces around the steerwright figure: its states, clips, emotes,
 * decorations and skies, and a ring of fixed stars. The figure pieces share one pattern: begin
 * makes a machine and a body from a fixed seed, runs them unseen through the greeting, and only
 * then starts the action. After that, advance turns the machine's snapshot into a figure, and
 * paint draws the latest one. Machine time therefore runs GREETED_MS ahead of the piece's own
 * time, and every call to the machine has to add that.
 */
import { cinchFrame } from '../../../shared/stage/cinch.ts';
import { CLIP_MS } from '../../../shared/stage/clipPose.ts';
import { CLIP_BLEND_MS, type Clip, FIDGET_DURATION_MS } from '../../../shared/stage/clips.ts';
import { EMOTE_MS } from '../../../shared/stage/emotePose.ts';
import type { MachineInputs } from '../../../shared/stage/machineSnapshot.ts';
import { parkMiller } from '../../../shared/stage/parkMiller.ts';
import { fixedStarPlace, twinkleOf } from '../../../shared/stage/sky/fixedStars.ts';
import { SKY_FIDGETS, type SkyFidget, StageSky } from '../../../shared/stage/sky/stageSky.ts';
import { SteerwrightMachine } from '../../../shared/stage/steerwrightMachine.ts';
import type { Decorations } from '../character/drawAround.ts';
import { RADIUS_SHARE } from '../character/drawFigure.ts';
import { drawSky } from '../character/drawSky.ts';
import { createSim, paintFigure } from '../character/steerwrightPainter.ts';
import { drawFixedStar } from '../crew/drawFixedStar.ts';
import type { StagePiece, StagePieces } from './pieces.ts';

/** The greeting with which a steerwright begins is over by then. */
const GREETED_MS = 2400;
/** The figure's canvas on the home stage. */
const HOME_SIZE = 280;
/**
 * The filter drops nothing; it is there to narrow the plain strings of Object.keys to the clip
 * type.
 */
const CLIPS = Object.keys(CLIP_BLEND_MS).filter((clip): clip is Clip => clip in CLIP_BLEND_MS);
const EMOTES = Object.keys(EMOTE_MS).filter((emote): emote is keyof typeof EMOTE_MS => emote in EMOTE_MS);

/**
 * The keys become part of the piece names, as in "state idle", so renaming one changes what the
 * address must ask for.
 */
const STATES: Readonly<Record<string, MachineInputs>> = {
  idle: { listening: false, busy: false },
  listening: { listening: true, busy: false },
  working: { listening: false, busy: true },
};

/** Nine pinned crewmates, every other one at work. */
const FIXED_STARS_PIECE: StagePiece = {
  lengthMs: 12_000,
  // There is no advance, because each star follows from its index and the moment alone.
  begin: (size) => ({
    paint(brush, { now, settled }, look) {
      for (let index = 0; index < 9; index++) {
        const { x, y } = fixedStarPlace(index, size * 0.36);
        // The remainder gives work 1 to indexes 1, 3, 5 and 7, so four of the nine are at work.
        // Their size stays 26 however large the square is.
        const state = {
          size: 26,
          work: index % 2,
          alpha: 1,
          flash: 0,
          twinkle: twinkleOf(index, now, settled),
        };
        drawFixedStar(brush, { x: size / 2 + x, y: size * 0.6 + y, ...state }, look);
      }
    },
  }),
};

/**
 * Lengths count from the end of the greeting. Clips are cut at 8 s and all get 600 ms more to show
 * what follows: a clip of 1000 ms plays for 1600, one of 20,000 for 8600. Names must differ, since
 * a later entry replaces an earlier one of the same name.
 */
export const STEERWRIGHT_PIECES: StagePieces = {
  ...Object.fromEntries(
    Object.entries(STATES).map(([name, inputs]) => [
      `state ${name}`,
      steerwright(12_000, (machine, now) => machine.setInputs(inputs, now)),
    ]),
  ),
  ...Object.fromEntries(
    CLIPS.map((clip) => [
      `clip ${clip}`,
      steerwright(Math.min(CLIP_MS[clip], 8000) + 600, (machine, now) => machine.play(clip, now)),
    ]),
  ),
  ...Object.fromEntries(
    EMOTES.map((emote) => [
      `emote ${emote}`,
      steerwright(EMOTE_MS[emote] + 600, (machine) => machine.playEmote(emote)),
    ]),
  ),
  'around send-off': steerwright(1600, (machine, now) =>
    machine.takeCue({ kind: 'sendoff', dx: 0.8, dy: -0.5 }, now),
  ),
  'around cinch': steerwright(
    7000,
    (machine, now) => machine.setInputs({ listening: false, busy: true }, now),
    (ms) => ({
      cinch: cinchFrame(ms, 5000),
    }),
  ),
  'around notice': steerwright(
    1800,
    () => {},
    (noticeMs) => ({ noticeMs }),
  ),
  'star fixed': FIXED_STARS_PIECE,
  ...Object.fromEntries(SKY_FIDGETS.map((fidget) => [`sky ${fidget}`, sky(fidget)])),
};

/** The figure with the whole sky around it; the size is that of the sky. */
function sky(fidget: SkyFidget): StagePiece {
  return {
    lengthMs: FIDGET_DURATION_MS[fidget] + 1200,
    begin: (size) => {
      // The fixed seed makes each beginning play the same. Machine and body draw from this one
      // sequence, so changing the order in which they are made or advanced can change the picture.
      const random = parkMiller(7);
      const machine = new SteerwrightMachine(0, { random, fidgets: () => [] });
      const body = createSim(random);
      const stageSky = new StageSky();
      // 120 steps of 20 ms, given to the body as 0.02 s, bring both to the end of the greeting
      // before anything is painted.
      for (let now = 0; now < GREETED_MS; now += 20) body.advance(machine.update(now), 0.02);
      machine.play(fidget, GREETED_MS);
      // A sky of 480 puts the figure's canvas 100 in from each edge; below 280 this turns negative
      // and the figure's canvas is cropped.
      const corner = (size - HOME_SIZE) / 2;
      // A step of 0 gives paint a figure to draw even before the first advance, without moving the
      // body on in time.
      let figure = body.advance(machine.update(GREETED_MS), 0);
      return {
        advance({ now, step }) {
          figure = body.advance(machine.update(GREETED_MS + now), step);
          stageSky.follow(figure.snapshot, GREETED_MS + now);
        },
        paint(brush, { now }, look) {
          // The radius comes from the home size, not from the size asked for: a larger square
          // shows more sky around the same figure.
          const middle = { x: size / 2, y: size / 2, radius: HOME_SIZE * RADIUS_SHARE };
          // The figure clears its own face, so it has a canvas of its own.
          const layer = new OffscreenCanvas(HOME_SIZE * look.ratio, HOME_SIZE * look.ratio);
          const own = layer.getContext('2d');
          if (!own) return;
          own.scale(look.ratio, look.ratio);
          // The figure is painted first though it ends up on top, because the sky takes in what
          // this painting answers before it is asked for its moment.
          stageSky.noteHome(paintFigure(own, figure, HOME_SIZE, look));
          const moment = stageSky.moment(GREETED_MS + now);
          const meteors = stageSky.meteors.frame(GREETED_MS + now);
          if (moment) drawSky(brush, { width: size, height: size, ...middle }, moment, look, meteors);
          // The layer holds ratio times as many pixels, so it is drawn back at its size in page
          // pixels, over the sky.
          brush.drawImage(layer, corner, corner, HOME_SIZE, HOME_SIZE);
        },
      };
    },
  };
}

/** One that has greeted already, and then does something. */
function steerwright(
  lengthMs: number,
  act: (machine: SteerwrightMachine, now: number) => void,
  decorate: (ms: number) => Decorations = () => ({}),
): StagePiece {
  // The act runs once per beginning, at machine time 2400, which is the piece's moment 0.
  return {
    lengthMs,
    begin: (size) => {
      const random = parkMiller(7);
      const machine = new SteerwrightMachine(0, { random, fidgets: () => [] });
      const sim = createSim(random);
      for (let now = 0; now < GREETED_MS; now += 20) sim.advance(machine.update(now), 0.02);
      // Acting before the update lets the very first figure already come from a machine that was
      // told to act.
      act(machine, GREETED_MS);
      let figure = sim.advance(machine.update(GREETED_MS), 0);
      return {
        advance({ now, step, settled }) {
          const snapshot = machine.update(GREETED_MS + now);
          // For less motion the body settles on the snapshot instead of moving towards it by a
          // step.
          figure = settled ? sim.settle(snapshot) : sim.advance(snapshot, step);
        },
        // Decorations get the piece's own time: at moment 400 the notice is 400 ms old, while the
        // machine stands at 2800.
        paint: (brush, { now }, look) => paintFigure(brush, figure, size, look, decorate(now)),
      };
    },
  };
}
