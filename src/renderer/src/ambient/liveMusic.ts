/*
 * Keeps the page's one player in step with the shell store and with whether the person is away.
 * Store changes and away changes both end in `follow`, which hands the player everything that is
 * wanted at once: style, on or off, volume, hush and crew level.
 */
import { crewLevelOf, hasMerged } from '../../../shared/ambient/crewLevel.ts';
import { styleOf } from '../../../shared/ambient/ownStyle.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';
import { liveStage } from '../character/liveStage.ts';
import { shellStore } from '../state/shell.ts';
import type { ShellState } from '../state/shellStore.ts';
import { AmbientPlayer } from './ambientPlayer.ts';
import { isMusicOn, volumeOf } from './musicChoices.ts';
import { watchAway } from './watchAway.ts';

type Chosen = Pick<Appearance, 'ambientStyle' | 'ambientOwnStyles'>;

/** The music of this page. It goes on beside all that is drawn anew. */
export const liveMusic = new AmbientPlayer();
liveStage.player = liveMusic;

let isAway = false;
let chosen: Chosen = {};
let playing = styleOf();

function follow({ appearance, board, recording }: ShellState): void {
  const { ambientStyle, ambientOwnStyles, ambientPlaysWhenAway } = appearance;
  // `follow` also runs for changes of volume, board and recording, so the style is worked out anew
  // only when one of its two fields holds another value.
  if (ambientStyle !== chosen.ambientStyle || ambientOwnStyles !== chosen.ambientOwnStyles) {
    chosen = appearance;
    playing = styleOf(ambientStyle, ambientOwnStyles);
  }
  liveMusic.want({
    ...playing,
    isOn: isMusicOn(appearance) && (!isAway || ambientPlaysWhenAway === true),
    volume: volumeOf(appearance),
    isHushed: recording,
    level: crewLevelOf(board),
  });
}

follow(shellStore.getState());
shellStore.subscribe((state, before) => {
  const { appearance, board, recording } = state;
  if (board !== before.board && hasMerged(before.board, board)) liveMusic.bringHome();
  if (appearance !== before.appearance || board !== before.board || recording !== before.recording)
    follow(state);
});
watchAway((away) => {
  isAway = away;
  // Leaving changes nothing in the store, so its subscription wouldn't bring the new `isAway` to
  // the player.
  follow(shellStore.getState());
});
