/*
 * Draws a bar that follows the live voice level, written straight to the element's style so that
 * React does not render on every frame.
 */
import { useEffect, useRef } from 'react';
import { readLiveVoiceLevel } from '../../voice/liveVoiceLevel.ts';
import './VoiceLevel.css';

/** Shows that the captain is heard, as loud as they speak. */
export function VoiceLevel() {
  const bar = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    let frame = 0;
    // A level of 0.5 gives "0.50 1": half the width, full height.
    const draw = () => {
      bar.current?.style.setProperty('scale', `${readLiveVoiceLevel().toFixed(2)} 1`);
      frame = requestAnimationFrame(draw);
    };
    draw();
    // Each draw stores the next frame's number, so this cancels the one still pending and ends the
    // loop.
    return () => cancelAnimationFrame(frame);
  }, []);
  return (
    <span className="voice-level" aria-hidden="true">
      <span ref={bar} />
    </span>
  );
}
