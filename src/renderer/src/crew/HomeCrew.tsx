import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { stageMarks } from '../../../shared/stage/orbit/stageMarks.ts';
import type { OrbitFrame } from '../../../shared/stage/orbitFrame.ts';
import { centreOnPixels } from '../character/centreOnPixels.ts';
import { skipHiddenPaint } from '../character/hiddenPaint.ts';
import { liveStage } from '../character/liveStage.ts';
import { runDrawing } from '../character/runDrawing.ts';
import { isGateOpen } from '../state/home/firstRunSlice.ts';
import { useShellStore } from '../state/shell.ts';
import type { ShellState } from '../state/shellStore.ts';
import { shownEntry } from '../state/stack/stack.ts';
import { CrewGroups } from './CrewGroups.tsx';
import { CrewMark } from './CrewMark.tsx';
import { drawCrew } from './drawCrew.ts';
import { type CrewRoom, fitCrew, reachOf } from './fitCrew.ts';
import { liveCrew } from './liveCrew.ts';
import { placeMarks } from './placeMarks.ts';
import './HomeCrew.css';

/** Companions travel beyond the orbits. */
const BEYOND_PX = 70;
/** The canvas grows in steps: each new size costs it its picture. */
const SIDE_STEP = 64;

/** Everybody who is out, circling the steerwright, with a mark on each that can be pointed at and tabbed to. */
export function HomeCrew({ room }: { readonly room: Readonly<RefObject<CrewRoom>> }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const marks = useRef<HTMLDivElement>(null);
  const [ids, setIds] = useState('');
  const isInteractive = useShellStore(takesPointer);

  useLayoutEffect(() => {
    const [painted, layer] = [canvas.current, marks.current];
    if (!painted || !layer) return;
    return drawCrewOn(painted, layer, room, setIds);
  }, [room]);

  return (
    <>
      <canvas ref={canvas} className="home-crew" />
      <div ref={marks} className="crew-marks" data-interactive={isInteractive}>
        {ids
          .split('\n')
          .filter(Boolean)
          .map((id) => (
            <CrewMark key={id} id={id} isInteractive={isInteractive} />
          ))}
        <CrewGroups isInteractive={isInteractive} />
      </div>
    </>
  );
}

function takesPointer(state: ShellState): boolean {
  return state.view === 'home' && shownEntry(state) === undefined && !isGateOpen(state);
}

function drawCrewOn(
  canvas: HTMLCanvasElement,
  layer: HTMLElement,
  room: Readonly<RefObject<CrewRoom>>,
  onCrew: (ids: string) => void,
): () => void {
  const { clock, character } = liveStage;
  let frame: OrbitFrame | undefined;
  let shown = '';
  let scale = 1;
  let side = 0;
  return runDrawing(clock, canvas, {
    advance({ now, settled }) {
      const orbits = liveCrew.update(now, settled, character.sky.rush.at(now));
      frame = settled ? orbits : character.sky.touchCrew(orbits, now);
      const ids = stageMarks(frame)
        .map(({ id }) => id)
        .join('\n');
      if (ids !== shown) onCrew(ids);
      shown = ids;
    },
    size() {
      const figure = canvas.parentElement?.offsetWidth ?? 0;
      // An empty stage takes neither time nor memory.
      if (!frame || shown === '' || figure === 0) return { width: 0, height: 0 };
      scale = fitCrew(frame, figure, room.current);
      const reach = 2 * (reachOf(frame).x + BEYOND_PX) * scale;
      side = centreOnPixels(canvas, (Math.ceil(reach / SIDE_STEP) * SIDE_STEP) / figure);
      if (!skipHiddenPaint(true)) placeMarks(layer, frame, scale);
      return { width: side, height: side };
    },
    paint(brush, { now, settled }, look) {
      if (!frame) return;
      drawCrew(brush, frame, { x: side / 2, y: side / 2, scale }, look, settled ? 0 : now);
    },
    version: () => `${liveCrew.version} ${scale}`,
  });
}
