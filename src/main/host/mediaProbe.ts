/*
 * Measures a recording by having an installed browser decode it: a page served from memory fetches
 * the bytes, plays them, and posts back their size and length or why that failed. One promise,
 * `told`, takes the posted answer, the loss of the browser, a crash of the window and the time
 * limit; the first to settle it counts, and later ones change nothing. The browser and its profile
 * folder serve a single call and are removed at its end, after a failure too.
 */
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import { removeAll } from '../../core/common/removeWhole.ts';
import type { MediaProbe } from '../../core/media/mediaProbe.ts';
import { findBrowser } from '../webview/chromium/find.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';

/** For a browser that starts and decodes while the computer is busy. */
const PROBE_LIMIT_MS = 60_000;
const HOST = 'app-page://player';

const playedSchema = z.union([
  z.object({ width: z.number(), height: z.number(), durationMs: z.number() }),
  z.object({ failed: z.string() }),
]);

/**
 * Plays recordings in a page that nobody sees, of the browser that is installed here; nothing where there is none. Each
 * has a browser of its own: a file that was made to break players reaches no window of the app.
 */
export function browserProbe(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): MediaProbe | undefined {
  if (findBrowser(env, platform) === null) return undefined;
  return async ({ bytes, contentType }) => {
    // A new folder for each call, so that two probes at once never share a profile.
    const profile = await mkdtemp(join(tmpdir(), 'ambrovex-player-'));
    const webView = new ChromiumWebView({ profile, env, platform, headless: true });
    const told = Promise.withResolvers<z.infer<typeof playedSchema>>();
    // This resolves with a failure instead of rejecting: `told` is awaited only once the window is
    // open, and a rejection before then would be an unhandled one. The failure becomes an error
    // after the wait.
    const late = setTimeout(() => told.resolve({ failed: 'It took too long.' }), PROBE_LIMIT_MS);
    webView.onLost((reason) => told.resolve({ failed: reason }));
    webView.serveAddresses(({ address, method, body }) => {
      // The page is at the root of `HOST`, so its relative `recording` leads here. The content
      // type given here becomes the type of the page's blob, by which it chooses between `playGif`
      // and `playVideo`.
      if (address === `${HOST}/recording`) return { headers: { 'content-type': contentType }, body: bytes };
      if (method === 'POST') {
        told.resolve(playedSchema.parse(JSON.parse(body ?? '')));
        return { headers: {}, body: '' };
      }
      return address === `${HOST}/`
        ? { headers: { 'content-type': 'text/html', 'content-security-policy': POLICY }, body: PAGE }
        : null;
    });
    try {
      const window = await webView.openWindow({ address: `${HOST}/`, title: 'Player' });
      window.on('crashed', ({ reason }) => told.resolve({ failed: reason }));
      const played = await told.promise;
      if ('failed' in played) throw new Error(played.failed);
      return played;
    } finally {
      // The timer would hold the process open for up to a minute more. The browser ends before its
      // profile is removed, since it could still be writing there.
      clearTimeout(late);
      await webView.dispose();
      await removeAll(profile);
    }
  };
}

/**
 * Whatever isn't named here is refused. The page needs its inline script, fetches to its own
 * address for the recording and the answer, and `blob:` for the video element; a GIF is decoded
 * from its bytes and needs no media source.
 */
const POLICY = "default-src 'none'; script-src 'unsafe-inline'; connect-src 'self'; media-src blob:";

/** Decodes the recording to its end: what a file states of itself can be wrong. */
const PAGE = `<!doctype html><meta charset="utf-8"><script type="module">
const heard = (element, event) => new Promise((resolve, reject) => {
  element.addEventListener(event, resolve, { once: true });
  element.addEventListener('error', () => reject(element.error), { once: true });
});
const playVideo = async (file) => {
  const video = document.createElement('video');
  video.muted = true;
  video.preload = 'auto';
  video.src = URL.createObjectURL(file);
  await heard(video, 'loadeddata');
  const { videoWidth: width, videoHeight: height } = video;
  const ended = heard(video, 'seeked');
  video.currentTime = video.duration;
  await ended;
  return { width, height, durationMs: Math.round(video.currentTime * 1000) };
};
const playGif = async (file) => {
  const decoder = new ImageDecoder({ type: 'image/gif', data: await file.arrayBuffer() });
  await Promise.all([decoder.tracks.ready, decoder.completed]);
  const { frameCount } = decoder.tracks.selectedTrack;
  let [width, height, durationMs] = [0, 0, 0];
  for (let frameIndex = 0; frameIndex < frameCount; frameIndex += 1) {
    const { image } = await decoder.decode({ frameIndex });
    [width, height] = [image.displayWidth, image.displayHeight];
    durationMs += (image.duration ?? 0) / 1000;
    image.close();
  }
  return { width, height, durationMs: Math.round(durationMs) };
};
const file = await (await fetch('recording')).blob();
const played = await (file.type === 'image/gif' ? playGif : playVideo)(file)
  .catch((error) => ({ failed: String(error?.message || error || 'It has no picture that can be decoded.') }));
await fetch('played', { method: 'POST', body: JSON.stringify(played) });
</script>`;
