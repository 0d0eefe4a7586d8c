import { CLIP_MAX_SECONDS, VOICE_SAMPLE_RATE } from '../../../shared/records/voice.ts';
import { loudnessOf } from './clip.ts';
import { clearLiveVoiceLevel, setLiveVoiceLevel } from './liveVoiceLevel.ts';

/** Speech is far from a full scale; the drawings show one. */
const LEVEL_GAIN = 8;

export interface Capture {
  /** Lets the microphone go, and answers what it heard. */
  stop(): Promise<Float32Array>;
}

/** Hears the microphone until it is stopped. Rejects where the system doesn't let it. */
export async function startCapture(full: () => void): Promise<Capture> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const context = new AudioContext({ sampleRate: VOICE_SAMPLE_RATE });
  const chunks: Float32Array[] = [];
  let heard = 0;
  const letGo = async () => {
    for (const track of stream.getTracks()) track.stop();
    clearLiveVoiceLevel();
    await context.close();
  };
  try {
    await context.audioWorklet.addModule('dictationWorklet.js');
    const samples = new AudioWorkletNode(context, 'dictation');
    samples.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
      if (heard >= CLIP_MAX_SECONDS * VOICE_SAMPLE_RATE) return;
      chunks.push(data);
      heard += data.length;
      setLiveVoiceLevel(Math.min(1, loudnessOf(data) * LEVEL_GAIN));
      if (heard >= CLIP_MAX_SECONDS * VOICE_SAMPLE_RATE) full();
    };
    context.createMediaStreamSource(stream).connect(samples);
  } catch (error) {
    await letGo();
    throw error;
  }
  return {
    async stop() {
      await letGo();
      const clip = new Float32Array(heard);
      let at = 0;
      for (const chunk of chunks) {
        clip.set(chunk, at);
        at += chunk.length;
      }
      return clip;
    },
  };
}
