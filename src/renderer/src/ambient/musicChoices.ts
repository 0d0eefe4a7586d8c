import { ambientDescribeDraft } from '../../../shared/i18n/messages.ts';
import { isAmbientStyle } from '../../../shared/looks/ambientStyles.ts';
import {
  type Appearance,
  DEFAULT_AMBIENT_STYLE,
  DEFAULT_AMBIENT_VOLUME,
} from '../../../shared/records/appearance.ts';
import type { ShellState } from '../state/shellStore.ts';

type Look = Pick<ShellState, 'appearance' | 'changeAppearance'>;

/** Whether the person wants music now. */
export function isMusicOn({ ambientMusic, ambientPaused }: Appearance): boolean {
  return ambientMusic === true && ambientPaused !== true;
}

/** The chosen style. One that this build doesn't know stays saved, and the usual one plays. */
export function styleChoice({ ambientStyle = '', ambientOwnStyles = [] }: Appearance): string {
  const isKnown = isAmbientStyle(ambientStyle) || ambientOwnStyles.some(({ id }) => id === ambientStyle);
  return isKnown ? ambientStyle : DEFAULT_AMBIENT_STYLE;
}

export function volumeOf({ ambientVolume }: Appearance): number {
  return ambientVolume ?? DEFAULT_AMBIENT_VOLUME;
}

export function turnMusic({ changeAppearance }: Look, on: boolean): void {
  void changeAppearance('ambientMusic', { ambientMusic: on, ...(on && { ambientPaused: false }) });
}

export function toggleMusic(shell: Look): void {
  turnMusic(shell, !isMusicOn(shell.appearance));
}

export function chooseStyle({ changeAppearance }: Look, id: string): void {
  void changeAppearance('ambientStyle', { ambientStyle: id });
}

/** The steerwright writes music from words: this begins the message that the person then finishes. */
export function describeMusic({ beginDraft, focusMainMessage }: ShellState): void {
  beginDraft(ambientDescribeDraft());
  focusMainMessage();
}
