// Plays each piece of the stage at any moment and size. The address says what:
//
//   ?pieces=clip,state idle   names, or the words that groups begin with; all without it
//   &at=0,400,1200            stills of these moments in ms, side by side; without it everything moves
//   &size=280,96              in pixels
//   &look=light&settled       the look, and the still for people who ask for less motion

import { useLayoutEffect, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { BUILT_IN_THEMES, isBuiltInTheme } from '../../../shared/looks/builtInThemes.ts';
import { StageClock } from '../../../shared/stage/stageClock.ts';
import { readCrewColors } from '../character/crewColors.ts';
import { fitBacking, pixelRatio } from '../character/fitBacking.ts';
import { runDrawing } from '../character/runDrawing.ts';
import { wearLook } from '../design/wearLook.ts';
import { EVERY_PIECE } from './everyPiece.ts';
import type { StagePiece } from './pieces.ts';
import '../design/styles.css';
import './gallery.css';

/**
 * Stills are stepped at a fixed sixtieth of a second, so the same address gives the same picture
 * whatever the speed of the machine or its display.
 */
const FRAME_MS = 1000 / 60;

const asked = new URLSearchParams(location.search);
const words = (asked.get('pieces') ?? '').split(',').filter(Boolean);
const moments = numbers('at');
/**
 * An empty size in the address counts as none, since blanks are dropped before the length is
 * looked at, and 280 stands in.
 */
const sizes = numbers('size').length ? numbers('size') : [280];
const settled = asked.has('settled');
const look = asked.get('look') ?? 'dark';
// The look goes on the document before anything is rendered, because the stills read their colours
// from a canvas in it. A look that is neither a built-in theme nor "light" ends as dark.
wearLook(
  document.documentElement,
  isBuiltInTheme(look)
    ? { theme: BUILT_IN_THEMES[look].base, colorTheme: look }
    : { theme: look === 'light' ? 'light' : 'dark' },
);

/**
 * The space after the word keeps groups whole: "clip" takes "clip engage" but wouldn't take a name
 * that merely starts with those letters. A full name such as "state idle" matches by equality.
 */
const shown = Object.entries(EVERY_PIECE).filter(
  ([name]) => !words.length || words.some((word) => name === word || name.startsWith(`${word} `)),
);

/**
 * Each piece is shown once per size, and with moments once per size and moment: two sizes and
 * three moments make six stills of it.
 */
function Gallery() {
  return (
    <main className="stage-gallery">
      {shown.map(([name, piece]) => (
        <section key={name}>
          <h2>{name}</h2>
          {sizes.map((size) =>
            moments.length ? (
              moments.map((at) => (
                <figure key={`${size} ${at}`}>
                  <Still piece={piece} size={size} at={at} />
                  <figcaption>{at}</figcaption>
                </figure>
              ))
            ) : (
              <Moving key={size} piece={piece} size={size} />
            ),
          )}
        </section>
      ))}
    </main>
  );
}

interface PieceProps {
  readonly piece: StagePiece;
  readonly size: number;
}

/**
 * What a piece draws can depend on all the frames before, so a still can't jump to its moment. It
 * begins the piece afresh and advances it frame by frame.
 */
function Still({ piece, size, at }: PieceProps & { readonly at: number }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const brush = canvas.current?.getContext('2d');
    if (!canvas.current || !brush) return;
    fitBacking(canvas.current, size);
    const ratio = pixelRatio(canvas.current);
    const colors = readCrewColors(canvas.current);
    const { advance, paint } = piece.begin(size);
    // The moment goes to its nearest frame: 400 ms is frame 24, 1200 ms is frame 72.
    const frames = Math.round(at / FRAME_MS);
    for (let index = 0; index <= frames; index++) {
      // Frame 0 advances by no time, so a still at 0 has also been advanced once. Steps are in
      // seconds, while now is in ms.
      const step = index ? FRAME_MS / 1000 : 0;
      const frame = { now: index * FRAME_MS, step, realStep: step, settled };
      advance?.(frame);
      if (index < frames) continue;
      // Resetting drops the old scale along with the pixels, so scales don't multiply when the
      // effect runs again.
      brush.reset();
      brush.scale(ratio, ratio);
      paint(brush, frame, { colors, ratio });
    }
  }, [piece, size, at]);
  return <canvas ref={canvas} style={{ width: size, height: size }} />;
}

/** Begins again when it is over, and when it is clicked. */
function Moving({ piece, size }: PieceProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const element = canvas.current;
    if (!element) return;
    // Does nothing at first, so that begin can end the previous run without asking whether there
    // was one.
    let end = () => {};
    const begin = () => {
      end();
      const { advance, paint } = piece.begin(size);
      end = runDrawing(new StageClock(), element, {
        size: () => ({ width: size, height: size }),
        advance: (frame) => {
          // Past its length the piece isn't advanced any more; begin ends this run and starts
          // another with a new clock and new state.
          if (frame.now > piece.lengthMs) begin();
          else advance?.(frame);
        },
        paint,
      });
    };
    begin();
    element.addEventListener('click', begin);
    return () => {
      element.removeEventListener('click', begin);
      end();
    };
  }, [piece, size]);
  return <canvas ref={canvas} style={{ width: size, height: size }} />;
}

/**
 * Blanks are dropped while the entries are still text, so a moment of 0 survives; a missing name
 * gives an empty list.
 */
function numbers(name: string): readonly number[] {
  return (asked.get(name) ?? '').split(',').filter(Boolean).map(Number);
}

const root = document.getElementById('root');
if (root) createRoot(root).render(<Gallery />);
