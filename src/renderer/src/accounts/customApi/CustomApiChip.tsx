/*
 * Draws the chip that opens the form for a new connection, and holds nothing but whether that form
 * is open.
 */
import { useState } from 'react';
import {
  accountsCustomApi,
  accountsCustomApiAdd,
  accountsCustomApiNote,
} from '../../../../shared/i18n/messages.ts';
import { PlusGlyph } from '../../design/index.ts';
import { CustomApiDialog } from './CustomApiDialog.tsx';

/** The way to a model server of the person's own, beside the providers. */
export function CustomApiChip() {
  // The dialog is mounted only while this is true, so closing it drops the form's state and each
  // opening starts with no seed.
  const [isOpen, setOpen] = useState(false);
  return (
    <li>
      <button
        type="button"
        className="connect-chip"
        data-connect-provider="custom-api"
        onClick={() => setOpen(true)}
      >
        <PlusGlyph size={14} />
        <span className="connect-chip-words">
          <span>{accountsCustomApi()}</span>
          <small>{accountsCustomApiNote()}</small>
        </span>
      </button>
      {isOpen && <CustomApiDialog label={accountsCustomApiAdd()} onClose={() => setOpen(false)} />}
    </li>
  );
}
