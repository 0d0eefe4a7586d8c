/*
 * Plays one recording in the shared viewer dialog, as an image for the kind 'gif' and as a video
 * element otherwise. For a gif, isPlaying is itself the player, since it chooses between the
 * moving file and the poster. For a video the element leads: the controls act on it, and its
 * events write the playing state and the time back.
 */
import { useRef, useState } from 'react';
import { servedAddress } from '../../../../main/webview/page/addresses.ts';
import {
  viewerDemoFrom,
  viewerNotPlayed,
  viewerPause,
  viewerPlay,
  viewerReplay,
  viewerSeek,
  viewerSeekedTo,
  viewerStop,
} from '../../../../shared/i18n/messages.ts';
import { playLength } from '../../../../shared/words/playLength.ts';
import { Button } from '../../design/index.ts';
import type { ViewedRecording } from '../../state/cards/viewerSlice.ts';
import { ViewerDialog } from './ViewerDialog.tsx';
import './RecordingViewer.css';

export interface RecordingViewerProps {
  readonly title: string;
  readonly recording: ViewedRecording;
}

/** Plays a recording of a card. */
export function RecordingViewer({ title, recording }: RecordingViewerProps) {
  const { src, poster, kind, caption, play, durationMs } = recording;
  const dialog = useRef<HTMLDialogElement>(null);
  const video = useRef<HTMLVideoElement>(null);
  const [isPlaying, setPlaying] = useState(play);
  const [isFailed, setFailed] = useState(false);
  // Both in seconds. The given duration serves until the video reports its own: 12500 ms starts as
  // 12.5.
  const [at, setAt] = useState({ now: 0, length: durationMs / 1000 });
  // Turns the main button into a replay. The time of a gif stays at 0, so this never holds for one
  // with a length.
  const hasEnded = !isPlaying && at.length > 0 && at.now >= at.length;
  // Copies the element's time into state. A duration that isn't finite, such as NaN before the
  // metadata is there, leaves the known length in place, so the slider keeps a usable maximum.
  const follow = () => {
    const { currentTime, duration = at.length } = video.current ?? { currentTime: 0 };
    setAt({ now: currentTime, length: Number.isFinite(duration) ? duration : at.length });
  };
  // An image can't be paused, so a gif swaps to its poster instead. For a video isPlaying isn't
  // set here but by the play and pause events, and a rejected play shows the failure words.
  const toggle = () => {
    if (kind === 'gif') setPlaying(!isPlaying);
    else if (isPlaying) video.current?.pause();
    else video.current?.play().catch(() => setFailed(true));
  };
  // Moving the video to 0 makes it report its time, so `follow` resets the slider and the stop
  // button becomes disabled.
  const stop = () => {
    if (kind === 'gif') setPlaying(false);
    if (!video.current) return;
    video.current.pause();
    video.current.currentTime = 0;
  };
  return (
    <ViewerDialog
      label={viewerDemoFrom({ title })}
      dialog={dialog}
      head={
        <span className="viewer-caption" dir="auto" data-picture-caption>
          {caption}
        </span>
      }
    >
      <div className="viewer-row" data-picture-row>
        {kind === 'gif' ? (
          <img
            className="recording"
            src={servedAddress(isPlaying ? src : poster)}
            alt={caption}
            onError={() => setFailed(true)}
          />
        ) : (
          // biome-ignore lint/a11y/useMediaCaption: a recording of a screen has no words to write out.
          <video
            ref={video}
            className="recording"
            src={servedAddress(src)}
            poster={servedAddress(poster)}
            aria-label={caption}
            playsInline
            autoPlay={play}
            onPlay={() => setPlaying(true)}
            onPause={() => setPlaying(false)}
            onEnded={follow}
            onTimeUpdate={follow}
            onLoadedMetadata={follow}
            onError={() => setFailed(true)}
          />
        )}
      </div>
      <footer className="recording-controls">
        {isFailed ? (
          <p role="alert">{viewerNotPlayed()}</p>
        ) : (
          <>
            <Button size="sm" variant="primary" onClick={toggle}>
              {isPlaying ? viewerPause() : hasEnded ? viewerReplay() : viewerPlay()}
            </Button>
            <Button size="sm" disabled={!isPlaying && at.now === 0} onClick={stop}>
              {viewerStop()}
            </Button>
            {kind !== 'gif' && (
              <>
                <input
                  type="range"
                  aria-label={viewerSeek()}
                  aria-valuetext={viewerSeekedTo({ time: playLength(at.now), length: playLength(at.length) })}
                  min={0}
                  max={at.length}
                  step={0.1}
                  value={at.now}
                  onChange={({ currentTarget }) => {
                    // Only the element is moved; the slider's value catches up through the time
                    // update that follows.
                    if (video.current) video.current.currentTime = currentTarget.valueAsNumber;
                  }}
                />
                <span className="recording-time">
                  {playLength(at.now)} / {playLength(at.length)}
                </span>
              </>
            )}
          </>
        )}
      </footer>
    </ViewerDialog>
  );
}
