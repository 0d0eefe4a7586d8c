/*
 * Shows where the slider was moved to until it rests, and the saved volume otherwise, so a drag
 * doesn't write to the store at each step.
 */
import { type CSSProperties, useEffect, useState } from 'react';
import { settingsSoundVolume } from '../../../shared/i18n/messages.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { volumeOf } from './musicChoices.ts';
import './VolumeSlider.css';

/** A slider that rests so long has found its place. */
const REST_MS = 180;

/** The music's volume, with its percent. */
export function VolumeSlider() {
  const saved = useShellStore(({ appearance }) => volumeOf(appearance));
  // Null means that nothing waits to be saved. A volume of 0 is a real one, so it is told apart
  // from null.
  const [moved, setMoved] = useState<number | null>(null);
  const volume = moved ?? saved;
  useEffect(() => {
    if (moved === null) return;
    const rest = setTimeout(() => {
      void shellStore.getState().changeAppearance('ambientVolume', { ambientVolume: moved });
      setMoved(null);
    }, REST_MS);
    // Each move ends the wait of the one before: 40, 41 and 42 in quick succession save just 42.
    return () => clearTimeout(rest);
  }, [moved]);
  const filled: CSSProperties = { '--volume': `${volume}%` };
  return (
    <span className="volume-slider">
      <input
        type="range"
        min={0}
        max={100}
        value={volume}
        aria-label={settingsSoundVolume()}
        aria-valuetext={`${volume}%`}
        style={filled}
        onChange={({ target }) => setMoved(target.valueAsNumber)}
      />
      <span aria-hidden="true">{volume}%</span>
    </span>
  );
}
