import { easeOut, smooth } from './curves.ts';

const NOTICE_MS = 1500;

/** The ring of light that leaves the steerwright when news has arrived, so many milliseconds after it began. */
export function noticeFrame(ms: number): { readonly strength: number; readonly spread: number } {
  if (!(ms >= 0 && ms < NOTICE_MS)) return { strength: 0, spread: 0 };
  const u = ms / NOTICE_MS;
  return { strength: smooth(u * 7) * (1 - u) ** 2, spread: easeOut(u) };
}
