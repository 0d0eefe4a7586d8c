// Plays every style at each crew level, and every sound of the palette. Scripts and tests measure music here.

import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { Composer } from '../../../shared/ambient/composer.ts';
import { OWN_INSTRUMENTS, type Sound } from '../../../shared/ambient/palette.ts';
import { CREW_LEVELS, type CrewLevel } from '../../../shared/ambient/style.ts';
import { STYLES } from '../../../shared/ambient/styles.ts';
import { fieldNames } from '../../../shared/common/fieldNames.ts';
import { AMBIENT_STYLES, type AmbientStyle } from '../../../shared/looks/ambientStyles.ts';
import { AmbientMix } from '../ambient/ambientMix.ts';
import { createNoteStage } from '../ambient/noteStage.ts';
import { playNote } from '../ambient/playNote.ts';
import { Button } from '../design/index.ts';
import { musicMeasures } from './measureMusic.ts';
import '../design/styles.css';
import './gallery.css';

// Set as the module loads, before the page renders, so that code run in the page can reach the
// measures as a global.
Object.assign(globalThis, { musicMeasures });

/**
 * MIDI notes: the tones of an A minor chord over two octaves, from 220 Hz (57) to 880 Hz (81).
 */
const SCALE = [57, 60, 64, 69, 72, 76, 81];
/**
 * Far longer than the 500 ms between fills, so a late timer leaves no gap in the music.
 */
const AHEAD_S = 2;

/**
 * Made on the first click and then shared by styles and scales, since browsers hold back sound
 * until the user has acted on the page.
 */
let context: AudioContext | undefined;
let stopPlaying = () => {};

function Gallery() {
  const [playing, setPlaying] = useState('');
  // A click on the button that plays only stops it; a click on another stops the old style before
  // the new one starts, so two styles never play together.
  const play = (id: AmbientStyle, level: CrewLevel) => {
    stopPlaying();
    const name = `${id} ${level}`;
    setPlaying(name === playing ? '' : name);
    if (name !== playing) stopPlaying = playStyle(id, level);
  };
  return (
    <main className="stage-gallery">
      {fieldNames(AMBIENT_STYLES).map((id) => (
        <section key={id}>
          <h2>{AMBIENT_STYLES[id]}</h2>
          {CREW_LEVELS.map((level) => (
            <Button
              key={level}
              variant={playing === `${id} ${level}` ? 'primary' : 'ghost'}
              onClick={() => play(id, level)}
            >
              {level}
            </Button>
          ))}
        </section>
      ))}
      {fieldNames(OWN_INSTRUMENTS).map((instrument) => (
        <section key={instrument}>
          <h2>{instrument}</h2>
          {OWN_INSTRUMENTS[instrument].map((preset) => (
            <Button key={preset} variant="ghost" onClick={() => playScale({ instrument, preset } as Sound)}>
              {preset}
            </Button>
          ))}
        </section>
      ))}
    </main>
  );
}

/**
 * Schedules whole bars ahead on the audio clock; the timer only tops them up, so its jitter isn't
 * heard. The caller must keep the returned function, the one way to stop the style.
 */
function playStyle(id: AmbientStyle, level: CrewLevel): () => void {
  context ??= new AudioContext();
  const here = context;
  const mix = new AmbientMix(here, STYLES[id], here.destination);
  const composer = new Composer(STYLES[id], Date.now() % 10_000);
  let next = here.currentTime + 0.1;
  const fill = () => {
    // What play answers is where the next bar starts. With the clock at 10 s, bars are added until
    // that start reaches 12 s or later.
    while (next < here.currentTime + AHEAD_S) next = mix.play(composer.bar(level), next);
  };
  // Without this first fill, nothing would be scheduled until the timer's first tick.
  fill();
  const timer = setInterval(fill, 500);
  return () => {
    // The timer goes first, so that no further bar is sent to a mix that has ended.
    clearInterval(timer);
    mix.end();
  };
}

/**
 * The seven notes are all scheduled at once, 0.4 s apart: the first starts after 0.1 s, the last
 * after 2.5 s.
 */
function playScale(sound: Sound): void {
  context ??= new AudioContext();
  const stage = createNoteStage(context);
  for (const [place, midi] of SCALE.entries()) {
    const start = context.currentTime + 0.1 + place * 0.4;
    playNote(stage, sound, { midi, velocity: 0.7, pan: 0 }, start, 0.4, context.destination);
  }
}

const root = document.getElementById('root');
if (root) createRoot(root).render(<Gallery />);
