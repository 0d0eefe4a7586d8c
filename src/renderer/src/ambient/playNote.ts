/*
 * Picks the instrument function that a sound names and hands it the stage, the note and the
 * destination. Where the instrument has presets, the values come from its own table in the
 * palette, so the instruments themselves never look anything up by name.
 */
import { PALETTE, type Sound } from '../../../shared/ambient/palette.ts';
import { type Played, playBass, playFm, playGlass, playMallet, playTick, playWood } from './instruments.ts';
import type { NoteStage } from './noteStage.ts';

/** Plays a note with a sound of the palette. */
export function playNote(
  stage: NoteStage,
  sound: Sound,
  note: Played,
  start: number,
  length: number,
  destination: AudioNode,
): void {
  switch (sound.instrument) {
    case 'fm':
      playFm(stage, note, start, length, destination, PALETTE.fm[sound.preset]);
      break;
    case 'mallet':
      playMallet(stage, note, start, length, destination, PALETTE.mallet[sound.preset]);
      break;
    case 'glass':
      playGlass(stage, note, start, length, destination);
      break;
    case 'bass':
      playBass(stage, note, start, length, destination, PALETTE.bass[sound.preset]);
      break;
    // Wood and tick are given no `length`, so what the caller passes has no effect on them.
    case 'wood':
      playWood(stage, note, start, destination, PALETTE.wood[sound.preset]);
      break;
    case 'tick':
      playTick(stage, note, start, destination, PALETTE.tick[sound.preset]);
      break;
  }
}
