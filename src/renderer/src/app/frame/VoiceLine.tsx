/*
 * Turns the state of the voice controller into at most one line. The checks run from what happens
 * now to what is lacking: opening, listening, transcribing, fetching the model, offering it, and
 * last a problem. Each returns at once, so a later state stays unseen while an earlier one holds.
 * The buttons only call the controller, and the line changes when its state does.
 */
import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import {
  voiceClose,
  voiceDownload,
  voiceDownloading,
  voiceListening,
  voiceListeningEnds,
  voiceMicrophoneManaged,
  voiceMicrophoneOff,
  voiceModelMissing,
  voiceNotNow,
  voiceOpening,
  voiceTranscribing,
} from '../../../../shared/i18n/messages.ts';
import { Button } from '../../design/index.ts';
import { NoticeStrip } from '../../notices/NoticeStrip.tsx';
import { dictationKeyName } from '../../voice/keyName.ts';
import { voiceController } from '../../voice/voiceController.ts';
import { VoiceLevel } from './VoiceLevel.tsx';

/** What dictation is doing, and what it lacks, under the main message. */
export function VoiceLine() {
  const { listening, transcribing, micLine, model, problem } = useStore(voiceController.state);
  // Called on the controller itself, so that the method keeps its object and the click event is
  // not passed on.
  const dismiss = () => voiceController.dismiss();
  if (listening === 'opening') return <Line state="opening">{voiceOpening()}</Line>;
  // Only 'free' listening names the key that ends it; the other kinds get the plain words.
  if (listening !== 'no') {
    const key = dictationKeyName(voiceController.key ?? '');
    return (
      <Line state="listening">
        {listening === 'free' ? voiceListeningEnds({ key }) : voiceListening()}
        <VoiceLevel />
      </Line>
    );
  }
  // This is a count, so the line stays until the last transcription is done.
  if (transcribing > 0) return <Line state="transcribing">{voiceTranscribing()}</Line>;
  if (model === 'fetching') return <Line state="fetching">{voiceDownloading()}</Line>;
  // A problem takes the place of the offer's words, but the buttons stay, so the download can be
  // started again from the same strip.
  if (model === 'offered') {
    return (
      <NoticeStrip width="var(--prompt-width)" role="status" data-voice-line="model">
        <span className="composer-notice-words">
          {problem ?? voiceModelMissing({ size: gigabytes(voiceController.modelBytes) })}
        </span>
        <Button size="sm" variant="ghost" onClick={dismiss}>
          {voiceNotNow()}
        </Button>
        <Button size="sm" onClick={() => void voiceController.fetchModel()}>
          {voiceDownload()}
        </Button>
      </NoticeStrip>
    );
  }
  // The microphone's line goes before a general problem. Without either, words is undefined and
  // nothing is drawn.
  const words =
    micLine === undefined ? problem : micLine === 'off' ? voiceMicrophoneOff() : voiceMicrophoneManaged();
  if (words === undefined) return null;
  return (
    <NoticeStrip width="var(--prompt-width)" role="alert" data-voice-line="problem">
      <span className="composer-notice-words">{words}</span>
      <Button size="sm" variant="ghost" onClick={dismiss}>
        {voiceClose()}
      </Button>
    </NoticeStrip>
  );
}

function Line({ state, children }: { readonly state: string; readonly children: ReactNode }) {
  return (
    <NoticeStrip width="max-content" role="status" data-voice-line={state}>
      {children}
    </NoticeStrip>
  );
}

/**
 * Counted in decimal units with one digit: 1,550,000,000 bytes or so read as about 1.6 GB, and
 * 2,000,000,000 as 2.0 GB.
 */
function gigabytes(bytes: number): string {
  return `${(bytes / 1_000_000_000).toFixed(1)} GB`;
}
