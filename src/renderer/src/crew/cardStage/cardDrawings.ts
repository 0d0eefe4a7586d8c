import { rgba } from '../../../../shared/stage/colors.ts';
import { CrewOrbit } from '../../../../shared/stage/orbit/crewOrbit.ts';
import { DEFAULT_ORBIT } from '../../../../shared/stage/orbit/ring.ts';
import type { CrewmateFrame } from '../../../../shared/stage/orbitFrame.ts';
import { SteerwrightMachine } from '../../../../shared/stage/steerwrightMachine.ts';
import { RADIUS_SHARE } from '../../character/drawFigure.ts';
import { createSim, paintFigure } from '../../character/steerwrightPainter.ts';
import { drawCrewmate } from '../drawCrewmate.ts';
import type { CardDrawing } from './mountCardStage.ts';

export const CARD_STAGE = {
  /** The glyph of a crewmate, as a share of its mark's width. */
  crewmateGlyph: 0.86,
  /** How fast the glyph of one at work goes, as a share of the stage's own pace. */
  workingSpin: 1,
  /** The figure's radius, as a share of its mark's width. */
  figure: 0.46,
  /** The glyphs of a crew on its orbit, as a share of the mark's width. */
  orbitGlyph: 0.17,
} as const;

/** What a mark can ask for, by the value of its attribute. */
export const CARD_DRAWINGS: Readonly<Record<string, () => CardDrawing>> = {
  steerwright: drawSteerwright,
  crewmate: drawOneCrewmate,
  crew: drawSmallCrew,
};

const CREWMATE: CrewmateFrame = {
  id: 'first',
  ...{ x: 0, y: 0, phase: 'orbiting', unfold: 1, spark: 0, alpha: 1, work: 1, wait: 0, size: 0, flash: 0 },
  status: 'working',
  tier: 'high',
};

function drawSteerwright(): CardDrawing {
  const machine = new SteerwrightMachine(0, { random: Math.random, fidgets: () => [] });
  const sim = createSim();
  return (brush, { width, side, now, step, settled }, look) => {
    const snapshot = machine.update(now);
    const figure = settled ? sim.settle(snapshot) : sim.advance(snapshot, step);
    // The painter has the figure's size from that of its canvas.
    const own = (width * CARD_STAGE.figure) / RADIUS_SHARE;
    brush.translate((side - own) / 2, (side - own) / 2);
    paintFigure(brush, figure, own, look);
  };
}

function drawOneCrewmate(): CardDrawing {
  let spin = 0;
  return (brush, { width, side, step, settled }, look) => {
    if (!settled) spin += CARD_STAGE.workingSpin * step;
    const place = { x: side / 2, y: side / 2, size: width * CARD_STAGE.crewmateGlyph };
    drawCrewmate(brush, CREWMATE, place, look, spin * 1000);
  };
}

function drawSmallCrew(): CardDrawing {
  const orbit = new CrewOrbit(0);
  orbit.spawn(CREWMATE.id, 'working', 0, true, 'high');
  return (brush, { width, side, now, settled }, look) => {
    const { crew } = orbit.update(now, settled);
    const size = width * CARD_STAGE.orbitGlyph;
    const scale = (width - size) / 2 / DEFAULT_ORBIT.radius;
    const across = DEFAULT_ORBIT.radius * scale;
    brush.strokeStyle = rgba(look.colors.accent, Math.min(1, 0.26 * look.colors.wireBoost));
    brush.lineWidth = 1;
    brush.beginPath();
    brush.ellipse(side / 2, side / 2, across, across * DEFAULT_ORBIT.tilt, 0, 0, 2 * Math.PI);
    brush.stroke();
    for (const crewmate of crew) {
      const place = { x: side / 2 + crewmate.x * scale, y: side / 2 + crewmate.y * scale, size };
      drawCrewmate(brush, crewmate, place, look, settled ? 0 : now);
    }
  };
}
