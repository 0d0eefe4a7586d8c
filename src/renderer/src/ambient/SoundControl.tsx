/*
 * Draws the music button and, beside it, a pill with the style and the volume. Whether music
 * plays, and in which style, is read from the shell store and changed through it; only whether the
 * pointer is near and the list is open is kept here. The pill is open while either of these holds,
 * so an open list keeps it open after the pointer has left. The pill gets the list's state from
 * above and asks for changes through openList.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import {
  ambientHushed,
  ambientPlay,
  ambientStop,
  ambientStyleShown,
  settingsSoundMusic,
} from '../../../shared/i18n/messages.ts';
import { ambientStyleName } from '../../../shared/words/ambientStyleName.ts';
import { late, useLate } from '../common/late.ts';
import { IconButton, usePopoverPresence } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { isMusicOn, styleChoice, toggleMusic } from './musicChoices.ts';
import { StyleList } from './StyleList.tsx';
import { VolumeSlider } from './VolumeSlider.tsx';
import './SoundControl.css';

/**
 * Imported on demand, so the player isn't among this module's static imports.
 */
const MUSIC = late(async () => (await import('./liveMusic.ts')).liveMusic);
/** The pill waits so long for a pointer that has left it. */
const LEAVE_MS = 350;
/**
 * Heights in the units of the 16 by 16 mark, each centred on y = 8: the second, 10 high, begins at
 * y = 3 and x = 4. They are also the keys of their bars, so no two may be equal.
 */
const BARS = [5, 10, 14, 8, 11];
const BAR_WIDTH = 1.6;

export interface SoundControlProps {
  /** The key that plays and stops the music. */
  readonly hint?: ReactNode;
}

/** Plays and stops the ambient music. Its pill, which opens beside it, holds the style and the volume. */
export function SoundControl({ hint }: SoundControlProps) {
  const isOn = useShellStore(({ appearance }) => isMusicOn(appearance));
  const isHushed = useShellStore(({ recording }) => recording);
  useLate(MUSIC, isOn);
  const place = useRef<HTMLDivElement>(null);
  const [isNear, setIsNear] = useState(false);
  const [isListOpen, setIsListOpen] = useState(false);
  // The wait that runs after a leave. It is kept in a ref because nothing drawn depends on it.
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Without this a wait could still fire after the control is gone.
  useEffect(() => () => clearTimeout(leaving.current), []);
  const come = () => {
    clearTimeout(leaving.current);
    setIsNear(true);
  };
  // A blur comes here too, also when focus only moves from the button into the pill. Each leave
  // restarts the wait, and come ends it.
  const leave = () => {
    clearTimeout(leaving.current);
    leaving.current = setTimeout(() => {
      // Asked when the wait is over, not when it begins: by then focus has arrived at its new
      // place, and a visible focus anywhere inside keeps the pill open.
      if (!place.current?.matches(':has(:focus-visible)')) setIsNear(false);
    }, LEAVE_MS);
  };
  const label = isOn ? ambientStop() : ambientPlay();
  return (
    // biome-ignore lint/a11y/useSemanticElements: A fieldset is for forms.
    <div
      ref={place}
      role="group"
      aria-label={settingsSoundMusic()}
      className="sound-control"
      data-sound-control={isOn ? 'on' : 'off'}
      data-hushed={isHushed}
      onPointerEnter={come}
      onPointerLeave={leave}
      onFocus={({ target }) => target.matches(':focus-visible') && come()}
      onBlur={leave}
    >
      <SoundPill isOpen={isNear || isListOpen} isListOpen={isListOpen} openList={setIsListOpen} />
      <IconButton
        label={label}
        restWords={isOn && isHushed ? ambientHushed() : label}
        hint={hint}
        data-key-command="ambient.play"
        onClick={() => toggleMusic(shellStore.getState())}
      >
        <svg className="sound-mark" width="16" height="16" viewBox="0 0 16 16" aria-hidden="true">
          {BARS.map((height, place) => (
            <rect
              key={height}
              x={1 + place * 3}
              y={8 - height / 2}
              width={BAR_WIDTH}
              height={height}
              rx={BAR_WIDTH / 2}
              style={{ '--flat': BAR_WIDTH / height }}
            />
          ))}
        </svg>
      </IconButton>
    </div>
  );
}

interface SoundPillProps {
  readonly isOpen: boolean;
  readonly isListOpen: boolean;
  readonly openList: (open: boolean) => void;
}

/**
 * While closed the pill stays in the page but is inert, so neither Tab nor a press reaches its
 * controls.
 */
function SoundPill({ isOpen, isListOpen, openList }: SoundPillProps) {
  const style = useShellStore(({ appearance }) =>
    ambientStyleName(styleChoice(appearance), appearance.ambientOwnStyles),
  );
  const trigger = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const drawn = usePopoverPresence(isListOpen, list, trigger);
  useEffect(() => {
    if (!isListOpen) return;
    const rows = [...(list.current?.querySelectorAll('input') ?? [])];
    // The keyboard begins at the chosen style, or at the first when none is checked.
    (rows.find(({ checked }) => checked) ?? rows[0])?.focus();
    const onPress = ({ target }: PointerEvent) => {
      // The list's parent is the box around it, so a press on that box's edge counts as inside
      // too.
      const isWithin = target instanceof Node && list.current?.parentElement?.contains(target);
      // The trigger is left out because its own click toggles the list: closed here on the press,
      // it would be opened again by the click that follows.
      if (!isWithin && !trigger.current?.contains(target instanceof Node ? target : null)) openList(false);
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      // Heard on the window in the capture phase, Escape is stopped before it reaches the elements
      // below, so it closes just the list.
      event.stopPropagation();
      openList(false);
    };
    addEventListener('pointerdown', onPress, true);
    addEventListener('keydown', onKey, true);
    return () => {
      // A listener is only found again with the same capture flag that it was added with.
      removeEventListener('pointerdown', onPress, true);
      removeEventListener('keydown', onKey, true);
    };
  }, [isListOpen, openList]);
  return (
    <div className="sound-pill" data-open={isOpen} inert={!isOpen}>
      <button
        ref={trigger}
        type="button"
        className="sound-style"
        aria-label={ambientStyleShown({ style })}
        aria-expanded={isListOpen}
        data-ambient-choose
        onClick={() => openList(!isListOpen)}
      >
        <span dir="auto">{style}</span>
      </button>
      <i />
      <VolumeSlider />
      {drawn && (
        <div className="sound-list">
          <StyleList ref={list} onClose={() => openList(false)} />
        </div>
      )}
    </div>
  );
}
