import { lerp } from '../curves.ts';
import type { OrbitFrame } from '../orbitFrame.ts';
import { OUT_OF_FOCUS_LIGHT, type ProjectGrouping } from './computerOrbits.ts';

/** Whether a crewmate keeps its light. */
export type StageLight = (id: string) => boolean;

/** What keeps its light while the pointer rests on a crewmate: all that run on the same computer. Else the focused project. */
export function restedLight(
  grouping: ProjectGrouping | undefined,
  rested: string | undefined,
  computerOf: (id: string) => string,
): StageLight | undefined {
  if (rested !== undefined) {
    const computer = computerOf(rested);
    return (id) => computerOf(id) === computer;
  }
  if (grouping?.focused === undefined) return undefined;
  return (id) => grouping.projectOf(id) === grouping.focused;
}

/** The frame with everybody else stepped back, wholly at a `share` of 1. */
export function lightFrame(frame: OrbitFrame, light: StageLight | undefined, share = 1): OrbitFrame {
  if (!light || share === 0) return frame;
  const kept = lerp(1, OUT_OF_FOCUS_LIGHT, share);
  const crew = frame.crew.map((crewmate) =>
    light(crewmate.id) ? crewmate : { ...crewmate, alpha: crewmate.alpha * kept },
  );
  return { ...frame, crew };
}
