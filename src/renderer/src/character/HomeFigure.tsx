/*
 * Puts two stacked canvases on the home view, one for the figure and one for the sky behind it,
 * and keeps them drawn from shared stage state. React renders the canvases and the label alone;
 * the drawing loop reads the store afresh at each advance, so a frame needs no render. Each
 * advance stores a figure frame, which the next paint and the version then use.
 */
import { useEffect, useLayoutEffect, useRef } from 'react';
import {
  crewSteerwrightIdle,
  crewSteerwrightLabel,
  crewSteerwrightWorking,
} from '../../../shared/i18n/messages.ts';
import type { FigureFrame } from '../../../shared/stage/figureSim.ts';
import { takeEmotes } from '../state/heardEmotes.ts';
import { isGateOpen } from '../state/home/firstRunSlice.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import type { ShellState } from '../state/shellStore.ts';
import { shownEntry } from '../state/stack/stack.ts';
import { voiceController } from '../voice/voiceController.ts';
import { centreOnPixels } from './centreOnPixels.ts';
import { drawSkyOn, type HomeSky } from './drawSkyOn.ts';
import { setCharacterPaintHidden } from './hiddenPaint.ts';
import { liveStage } from './liveStage.ts';
import { resolvePointerSetup } from './pointerGaze.ts';
import { runDrawing } from './runDrawing.ts';
import { paintFigure } from './steerwrightPainter.ts';
import './HomeFigure.css';

/** By then the figure has faded behind what covers it. */
const FADED_MS = 400;
/** The halo reaches beyond the room that the figure takes. */
const HALO_SHARE = 1.35;

/** The living steerwright of the home stage, with the sky that its pieces move. `onDrawn` hears of its first picture. */
export function HomeFigure({ onDrawn }: { readonly onDrawn: () => void }) {
  const figure = useRef<HTMLCanvasElement>(null);
  const sky = useRef<HTMLCanvasElement>(null);
  const isBusy = useShellStore((state) => state.steerwrightBusy);
  const covered = useShellStore(isCovered);
  // The drawing effect runs once per mount, so it calls through this ref, which holds the newest
  // `onDrawn` without a restart of the drawing.
  const drawn = useRef(onDrawn);
  drawn.current = onDrawn;

  useEffect(() => {
    if (!covered) return;
    // Showing the figure again within 400 ms cancels the timer, so its paint is never hidden for a
    // short cover. The cleanup also lifts the hiding on unmount.
    const faded = setTimeout(() => setCharacterPaintHidden(true), FADED_MS);
    return () => {
      clearTimeout(faded);
      setCharacterPaintHidden(false);
    };
  }, [covered]);

  useLayoutEffect(() => {
    const [canvas, behind] = [figure.current, sky.current];
    if (!canvas || !behind) return;
    const aroundIt = drawSkyOn(behind, canvas);
    const end = drawFigureOn(canvas, aroundIt, () => drawn.current());
    return () => {
      // The figure's loop ends first, because its advance calls `follow` on the sky.
      end();
      aroundIt.end();
    };
  }, []);

  const state = isBusy ? crewSteerwrightWorking() : crewSteerwrightIdle();
  return (
    <>
      <canvas ref={sky} className="home-sky" />
      <canvas ref={figure} className="home-figure" role="img" aria-label={crewSteerwrightLabel({ state })} />
    </>
  );
}

function isCovered(state: ShellState): boolean {
  // On the home view a shown entry covers the figure, except while the gate is open.
  return state.view !== 'home' || (shownEntry(state) !== undefined && !isGateOpen(state));
}

function drawFigureOn(canvas: HTMLCanvasElement, aroundIt: HomeSky, onDrawn: () => void): () => void {
  const { clock, character } = liveStage;
  const pointer = resolvePointerSetup(canvas);
  let side = 0;
  let isDrawn = false;
  let shown: FigureFrame | undefined;
  const end = runDrawing(clock, canvas, {
    size() {
      side = centreOnPixels(canvas, HALO_SHARE);
      return { width: side, height: side };
    },
    advance(frame) {
      const state = shellStore.getState();
      const isSeen = !isCovered(state);
      // This runs for a covered figure too: `isSeen` tells the character so, and pointing at it
      // then counts for nothing.
      shown = character.advance(
        {
          listening: /held|free/.test(voiceController.state.getState().listening),
          busy: state.steerwrightBusy,
          folding: state.steerwrightFolding,
          foldings: state.steerwrightFoldings,
          emotes: takeEmotes(),
          cues: liveStage.orbits?.takeCues() ?? [],
          hasNews: state.takeCharacterNotice(),
          isSeen,
          isPointedAt: isSeen && pointer.isOnFigure(),
          attention: pointer.attention(),
        },
        frame,
      );
      aroundIt.follow();
    },
    paint(brush, frame, look) {
      // Without an advance there is no frame to paint, so neither the picture nor `onDrawn` comes
      // before the first one.
      if (!shown) return;
      character.sky.noteHome(paintFigure(brush, shown, side, look, character.decorations(frame)));
      if (!isDrawn) onDrawn();
      isDrawn = true;
    },
    // An empty string stands for the time before the first advance.
    version: () => shown?.snapshot.state ?? '',
  });
  return () => {
    end();
    pointer.end();
  };
}
