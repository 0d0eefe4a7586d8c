/*
 * Draws a chip for each attached picture, with its preview, a name and a button that hands the
 * picture's id back to the caller. It keeps no list of its own: a chip goes when the caller passes
 * pictures without it.
 */
import { designImage, designRemoveNamed } from '../../../../shared/i18n/messages.ts';
import { IconButton } from '../core/IconButton.tsx';
import { CloseGlyph } from '../core/icons.tsx';
import './VoiceInput.css';

export interface AttachedPicture {
  readonly id: string;
  readonly name: string;
  /** The address of what to show of it. */
  readonly preview: string;
}

export interface PictureChipsProps {
  readonly pictures: readonly AttachedPicture[];
  readonly onRemoveAttachment: (id: string) => void;
}

/** The pictures that go with the next message. */
export function PictureChips({ pictures, onRemoveAttachment }: PictureChipsProps) {
  return pictures.map(({ id, name, preview }) => {
    // `||` rather than `??`, so that an empty name gets the general word too, here and in the
    // remove button's label.
    const shown = name || designImage();
    return (
      <span key={id} className="kit-picture-chip" data-voice-input-attachment={id}>
        <img src={preview} alt="" />
        <span className="kit-picture-chip-name" dir="auto">
          {shown}
        </span>
        <IconButton
          size="sm"
          label={designRemoveNamed({ name: shown })}
          onClick={() => onRemoveAttachment(id)}
        >
          <CloseGlyph size={12} />
        </IconButton>
      </span>
    );
  });
}
