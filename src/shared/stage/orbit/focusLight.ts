// Waits for the summaries that show while the pointer rests on the crew.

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

/** The frame with everybody else stepped back. */
export function lightFrame(frame: OrbitFrame, light: StageLight | undefined): OrbitFrame {
  if (!light) return frame;
  const crew = frame.crew.map((crewmate) =>
    light(crewmate.id) ? crewmate : { ...crewmate, alpha: crewmate.alpha * OUT_OF_FOCUS_LIGHT },
  );
  return { ...frame, crew };
}
