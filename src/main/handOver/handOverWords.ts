import type { MoveProgress, MoveRefusal } from '../../core/folderMove/folderMove.ts';
import { APP_IDENTITIES, OWN_IDENTITY } from '../../shared/codeNames.ts';
import { formatNumber } from '../../shared/i18n/formats.ts';
import {
  handoverBusy,
  handoverBusyTitle,
  handoverFailed,
  handoverFailedTitle,
  handoverHalf,
  handoverHalfTitle,
  handoverInside,
  handoverInsideTitle,
  handoverMinutes,
  handoverNoSpace,
  handoverNoSpaceTitle,
  handoverOldOpen,
  handoverOldOpenTitle,
  handoverOwnRuns,
  handoverOwnRunsTitle,
  handoverProgress,
  handoverProgressLeft,
  handoverSeconds,
  handoverUnsupported,
  handoverUnsupportedTitle,
} from '../../shared/i18n/messages.ts';

/** What the two editions are called in every text. */
export const HAND_OVER_NAMES = { from: APP_IDENTITIES.zw.name, to: OWN_IDENTITY.name } as const;
export type HandOverNames = Readonly<Record<keyof typeof HAND_OVER_NAMES, string>>;

export interface RefusalWords {
  readonly title: string;
  readonly text: string;
  /** Whether waiting, or something that the person does, can mend it. */
  readonly again: boolean;
}

export function refusalWords(refusal: MoveRefusal, names: HandOverNames): RefusalWords {
  switch (refusal.reason) {
    case 'no-space': {
      const fills = {
        from: names.from,
        needed: inGigabytes(refusal.needed),
        free: inGigabytes(refusal.free),
      };
      return { title: handoverNoSpaceTitle(), text: handoverNoSpace(fills), again: true };
    }
    case 'own-work-running':
      return { title: handoverOwnRunsTitle(names), text: handoverOwnRuns(names), again: true };
    case 'unsupported':
      return { title: handoverUnsupportedTitle(names), text: handoverUnsupported(names), again: false };
    case 'app-runs-inside':
      return { title: handoverInsideTitle(names), text: handoverInside(names), again: false };
    case 'old-app-open':
      return { title: handoverOldOpenTitle(names), text: handoverOldOpen(names), again: true };
    case 'busy':
      return { title: handoverBusyTitle(), text: handoverBusy(names), again: true };
    case 'failed': {
      const { committed } = refusal;
      const detail = /[.!?]$/.test(refusal.detail) ? refusal.detail : `${refusal.detail}.`;
      return committed
        ? { title: handoverHalfTitle(names), text: handoverHalf({ detail, to: names.to }), again: true }
        : { title: handoverFailedTitle(names), text: handoverFailed({ detail }), again: true };
    }
  }
}

function inGigabytes(bytes: number): string {
  return `${(bytes / 1e9).toFixed(1)} GB`;
}

export interface MoveClock {
  readonly elapsedMs: number;
  /** Since the step began. */
  readonly stepElapsedMs: number;
}

/** A step has no pace before that. */
const PACE_AFTER_MS = 3_000;

/** How far the step has come, and how long the rest of it takes once that can be told. */
export function progressWords({ done, total }: MoveProgress, clock: MoveClock): string {
  const fills = {
    ...{ done: formatNumber(done), total: formatNumber(total) },
    elapsed: timeWords(clock.elapsedMs),
  };
  if (done === 0 || clock.stepElapsedMs < PACE_AFTER_MS) return handoverProgress(fills);
  const left = timeWords((clock.stepElapsedMs / done) * (total - done));
  return handoverProgressLeft({ ...fills, left });
}

function timeWords(ms: number): string {
  const seconds = Math.max(1, Math.round(ms / 1_000));
  return seconds < 60
    ? handoverSeconds({ count: formatNumber(seconds) })
    : handoverMinutes({ count: formatNumber(Math.round(seconds / 60)) });
}
