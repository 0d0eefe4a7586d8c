/*
 * Draws the button that opens a card's find field, with its key as a hint; `ref` reaches the
 * button so that `useCardFind` can give the focus back to it.
 */
import type { Ref } from 'react';
import { commandFindOpen } from '../../../../shared/i18n/messages.ts';
import { IconButton, SearchGlyph } from '../../design/index.ts';
import { useKeyCap } from '../frame/CardCorner.tsx';

export interface FindGlassProps {
  readonly onOpen: () => void;
  readonly ref: Ref<HTMLButtonElement>;
}

export function FindGlass({ onOpen, ref }: FindGlassProps) {
  const key = useKeyCap('find.open');
  return (
    <IconButton
      ref={ref}
      label={commandFindOpen()}
      hint={key}
      data-find-open
      data-key-command="find.open"
      onClick={onOpen}
    >
      <SearchGlyph />
    </IconButton>
  );
}
