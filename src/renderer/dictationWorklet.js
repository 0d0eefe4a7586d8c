// Hands the microphone's samples to the page. It runs on the sound's own thread, so it is a file of its own.
const SAMPLES_AT_ONCE = 1024;

registerProcessor(
  'dictation',
  class extends AudioWorkletProcessor {
    samples = new Float32Array(SAMPLES_AT_ONCE);
    filled = 0;

    process([[channel] = []]) {
      for (const sample of channel ?? []) {
        this.samples[this.filled] = sample;
        this.filled += 1;
        if (this.filled < SAMPLES_AT_ONCE) continue;
        this.port.postMessage(this.samples.slice());
        this.filled = 0;
      }
      return true;
    }
  },
);
