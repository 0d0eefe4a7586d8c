/*
 * Offers one text field with a button, alone as `TextForm` or under a settings row as `AddByText`.
 * The typed text lives in the form, and the caller's `onAdd` decides whether it is cleared.
 */
import { type FormEvent, type ReactNode, useState } from 'react';
import { settingsAddProjectAdding } from '../../../../shared/i18n/messages.ts';
import { Button, TextField } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';

interface TextFormProps {
  readonly label: string;
  readonly placeholder?: string;
  readonly button: string;
  readonly isBusy: boolean;
  /** Answers whether it was taken: the field is then empty again. */
  readonly onAdd: (text: string) => Promise<boolean>;
}

/**
 * These three go to the row; the rest is passed on to the form.
 */
interface AddByTextProps extends TextFormProps {
  readonly name: string;
  readonly title: string;
  readonly line: ReactNode;
}

/** Something that is added by what the person types. */
export function AddByText({ name, title, line, ...form }: AddByTextProps) {
  return <SettingRow name={name} title={title} line={line} below={<TextForm {...form} />} />;
}

/**
 * While busy or blank the submit button is disabled, which also keeps Enter in the field from
 * submitting.
 */
export function TextForm({ label, placeholder, button, isBusy, onAdd }: TextFormProps) {
  const [text, setText] = useState('');
  const submit = async (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // ' app ' is handed on as 'app'. On false the text stays, so the person can correct it and try
    // again.
    if (text.trim() !== '' && (await onAdd(text.trim()))) setText('');
  };
  return (
    <form className="projects-field-form" onSubmit={(event) => void submit(event)}>
      <TextField
        aria-label={label}
        placeholder={placeholder}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <Button type="submit" disabled={text.trim() === '' || isBusy}>
        {isBusy ? settingsAddProjectAdding() : button}
      </Button>
    </form>
  );
}
