import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { lightFrame, restedLight, type StageLight } from '../../../shared/stage/orbit/focusLight.ts';
import { PLANES } from '../../../shared/stage/orbit/planes.ts';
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
import { CrewPointer } from './crewPointer.ts';
import { drawCrew } from './drawCrew.ts';
import { type CrewRoom, FIGURE_PX, fitCrew, reachOf } from './fitCrew.ts';
import { liveCrew } from './liveCrew.ts';
import { placeMarks } from './placeMarks.ts';
import { useCrewSummary } from './useCrewSummary.ts';
import { useStateWord } from './useStateWord.ts';
import './HomeCrew.css';

/** Companions travel beyond the orbits. */
const BEYOND_PX = 70;
/** The canvas grows in steps: each new size costs it its picture. */
const SIDE_STEP = 64;
/** Whoever is out of focus steps back within so many seconds. */
const DIM_S = 0.12;
const FIT_S = 0.16;
/** The marks of a crowd move on every fourth frame. */
const CROWD_TURN = 4;

/** Everybody who is out, circling the steerwright, with a mark on each that can be pointed at and tabbed to. */
export function HomeCrew({ room }: { readonly room: Readonly<RefObject<CrewRoom>> }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const marks = useRef<HTMLDivElement>(null);
  const pointer = useRef<CrewPointer>(null);
  const painted = useRef<OrbitFrame>(undefined);
  const [ids, setIds] = useState('');
  const [picked, setPicked] = useState<string>();
  const [focused, setFocused] = useState<string>();
  const isInteractive = useShellStore(takesPointer);
  // One summary at a time: a task's key that is pointed at has its own.
  const isReadElsewhere = useShellStore(({ peekedTask }) => peekedTask !== null);
  const summary = useCrewSummary(isInteractive && !isReadElsewhere ? (picked ?? focused) : undefined, () => {
    pointer.current?.dismiss();
    setFocused(undefined);
  });
  const word = useStateWord(painted, isInteractive, summary?.id);

  useLayoutEffect(() => {
    const [element, layer] = [canvas.current, marks.current];
    if (!element || !layer) return;
    const own = new CrewPointer(layer);
    pointer.current = own;
    const end = drawCrewOn({
      canvas: element,
      layer,
      room,
      pointer: own,
      painted,
      onCrew: setIds,
      onPick: setPicked,
    });
    return () => {
      end();
      own.end();
    };
  }, [room]);

  return (
    <>
      <canvas ref={canvas} className="home-crew" />
      <div ref={marks} className="crew-marks" data-interactive={isInteractive}>
        {ids
          .split('\n')
          .filter(Boolean)
          .map((id) => (
            <CrewMark
              key={id}
              id={id}
              isInteractive={isInteractive}
              isPicked={picked === id}
              summary={summary?.id === id ? summary : undefined}
              word={word?.id === id ? word : undefined}
              onFocus={setFocused}
            />
          ))}
        <CrewGroups isInteractive={isInteractive} />
      </div>
    </>
  );
}

function takesPointer(state: ShellState): boolean {
  return state.view === 'home' && shownEntry(state) === undefined && !isGateOpen(state);
}

interface CrewDrawing {
  readonly canvas: HTMLCanvasElement;
  readonly layer: HTMLElement;
  readonly room: Readonly<RefObject<CrewRoom>>;
  readonly pointer: CrewPointer;
  /** Is given each frame that is drawn. */
  readonly painted: RefObject<OrbitFrame | undefined>;
  readonly onCrew: (ids: string) => void;
  readonly onPick: (id: string | undefined) => void;
}

function drawCrewOn({ canvas, layer, room, pointer, painted, onCrew, onPick }: CrewDrawing): () => void {
  const { clock, character } = liveStage;
  let frame: OrbitFrame | undefined;
  let shown = '';
  let picked: string | undefined;
  let light: StageLight | undefined;
  let dimmed = 0;
  /** In seconds, since the last frame. */
  let passed = 0;
  let turn = 0;
  let fit = 1;
  let scale = 1;
  let side = 0;
  const end = runDrawing(clock, canvas, {
    advance({ now, settled, realStep }) {
      const orbits = liveCrew.update(now, settled, character.sky.rush.at(now));
      frame = settled ? orbits : character.sky.touchCrew(orbits, now);
      const ids = stageMarks(frame)
        .map(({ id }) => id)
        .join('\n');
      if (ids !== shown) onCrew(ids);
      shown = ids;
      passed = settled ? Number.POSITIVE_INFINITY : realStep;
      const { on, pace } = pointer.update(frame, scale);
      clock.pointer = pace;
      if (on !== picked) onPick(on);
      picked = on;
      const next = restedLight(liveCrew.grouping, on, (id) => liveCrew.computerOf(id));
      light = next ?? light;
      dimmed = eased(dimmed, next ? 1 : 0, passed / DIM_S);
    },
    size() {
      const place = canvas.parentElement;
      const figure = place?.offsetWidth ?? 0;
      // An empty stage takes neither time nor memory.
      if (!frame || !place || shown === '' || figure === 0) {
        side = 0;
        fit = 1;
        place?.style.removeProperty('--crew-fit');
        return { width: 0, height: 0 };
      }
      // A group that opens or closes makes everybody smaller or larger bit by bit, the steerwright in their middle too.
      fit = eased(fit, fitCrew(frame, room.current), passed / FIT_S);
      place.style.setProperty('--crew-fit', fit.toFixed(3));
      scale = Math.min(figure / FIGURE_PX, fit);
      const reach = 2 * (Math.max(reachOf(frame).across, farthestOf(frame)) + BEYOND_PX) * scale;
      side = centreOnPixels(canvas, (Math.ceil(reach / SIDE_STEP) * SIDE_STEP) / figure);
      // Moving them costs more than painting the crew. Of a crowd nothing shows but the paint, which they may trail a little.
      const isCrowd = Number.isFinite(passed) && frame.count > PLANES.crowdedFrom;
      const isDue = !isCrowd || ++turn % CROWD_TURN === 0;
      if (isDue && !skipHiddenPaint(true)) placeMarks(layer, frame, scale);
      return { width: side, height: side };
    },
    paint(brush, moment, look) {
      painted.current = frame;
      if (!frame) return;
      drawCrew(brush, lightFrame(frame, light, dimmed), { x: side / 2, y: side / 2, scale }, look, moment);
    },
    version: () => `${liveCrew.version} ${scale} ${picked} ${liveCrew.grouping?.focused}`,
  });
  return () => {
    end();
    clock.pointer = 'away';
  };
}

/** How far anybody is from the steerwright's middle: what it plays may throw them out beyond their orbits. */
function farthestOf({ crew }: OrbitFrame): number {
  return Math.max(...crew.map(({ x, y }) => Math.max(Math.abs(x), Math.abs(y))));
}

function eased(from: number, to: number, share: number): number {
  const next = to + (from - to) * Math.exp(-share);
  return Math.abs(next - to) < 0.004 ? to : next;
}
