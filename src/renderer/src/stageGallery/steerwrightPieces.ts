import { CLIP_MS } from '../../../shared/stage/clipPose.ts';
import { CLIP_BLEND_MS, type Clip } from '../../../shared/stage/clips.ts';
import { EMOTE_MS } from '../../../shared/stage/emotePose.ts';
import type { MachineInputs } from '../../../shared/stage/machineSnapshot.ts';
import { parkMiller } from '../../../shared/stage/parkMiller.ts';
import { SteerwrightMachine } from '../../../shared/stage/steerwrightMachine.ts';
import { createSim, drawFrame } from '../character/steerwrightPainter.ts';
import type { StagePiece, StagePieces } from './pieces.ts';

/** The greeting with which a steerwright begins is over by then. */
const GREETED_MS = 2400;
const CLIPS = Object.keys(CLIP_BLEND_MS).filter((clip): clip is Clip => clip in CLIP_BLEND_MS);
const EMOTES = Object.keys(EMOTE_MS).filter((emote): emote is keyof typeof EMOTE_MS => emote in EMOTE_MS);

const STATES: Readonly<Record<string, MachineInputs>> = {
  idle: { listening: false, busy: false },
  listening: { listening: true, busy: false },
  working: { listening: false, busy: true },
};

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
};

/** One that has greeted already, and then does something. */
function steerwright(lengthMs: number, act: (machine: SteerwrightMachine, now: number) => void): StagePiece {
  return {
    lengthMs,
    begin: (size) => {
      const random = parkMiller(7);
      const machine = new SteerwrightMachine(0, { random, fidgets: [] });
      const sim = createSim(random);
      for (let now = 0; now < GREETED_MS; now += 20) sim.advance(machine.update(now), 0.02);
      act(machine, GREETED_MS);
      return {
        paint: (brush, frame, look) =>
          drawFrame(brush, sim, machine.update(GREETED_MS + frame.now), size, frame, look),
      };
    },
  };
}
