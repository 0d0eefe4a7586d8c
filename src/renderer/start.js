// Draws the page's first frame, its bare ground, before its code runs: that takes many times as long. A page that nobody
// sees draws no frames, and doesn't wait for one.
const NO_FRAME_MS = 100;

if (new URLSearchParams(location.search).has('cards')) document.documentElement.dataset.cardOverlay = '';

await new Promise((resolve) => {
  requestAnimationFrame(() => setTimeout(resolve));
  setTimeout(resolve, NO_FRAME_MS);
});
await import('./main.js');
