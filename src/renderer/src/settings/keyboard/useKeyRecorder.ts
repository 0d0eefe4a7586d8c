/*
 * Sends the recorded key presses to hear for as long as isRecording holds, and marks the recording
 * in the shell store too.
 */
import { useEffect, useRef } from 'react';
import type { KeyPress } from '../../../../shared/keyboard/chords.ts';
import { ignored } from '../../common/ignored.ts';
import { shellStore } from '../../state/shell.ts';

/** While it records, every key of the window comes here and does nothing else. */
export function useKeyRecorder(isRecording: boolean, hear: (press: KeyPress) => void): void {
  const latest = useRef(hear);
  // Renewed on each render, so a press meets the newest hear without a new subscription.
  latest.current = hear;
  useEffect(() => {
    if (!isRecording) return;
    const record = (on: boolean) => {
      shellStore.setState({ recordingKeys: on });
      ambrovex.keyboard.record(on).catch(ignored);
    };
    const end = ambrovex.keyboard.onRecorded((press) => latest.current(press));
    // Listening starts first, so that no early press is missed.
    record(true);
    return () => {
      end();
      record(false);
    };
  }, [isRecording]);
}
