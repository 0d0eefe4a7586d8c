/*
 * Takes a Google client file by choosing, dropping or pasting its text, and hands the text to the
 * integrations bridge to be kept. All three ways end in the same text state, which the submit
 * sends. A file goes through a size check first; a refusal there and a failed request share one
 * place for errors. Once the request has been answered, the text is cleared, and only a success
 * leads on to the next step.
 */
import { type DragEvent, type FormEvent, useId, useState } from 'react';
import {
  designCancel,
  integrationsGoogleClientFileNotJson,
  settingsIntegrationsGoogleChoose,
  settingsIntegrationsGoogleDrop,
  settingsIntegrationsGoogleFile,
  settingsIntegrationsGoogleKeep,
  settingsIntegrationsGoogleKeeping,
  settingsIntegrationsGoogleOpenPage,
  settingsIntegrationsGoogleOwn,
  settingsIntegrationsGoogleReady,
  settingsIntegrationsGoogleSteps,
} from '../../../../shared/i18n/messages.ts';
import { AsideFrame } from '../../accounts/AsideFrame.tsx';
import { ignored } from '../../common/ignored.ts';
import { Button, SecretField } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';

/** Google's client file is a few hundred bytes; nothing longer is read. */
const FILE_BYTES = 16 * 1024;
const CLIENTS_PAGE = 'https://console.cloud.google.com/auth/clients';

export interface GoogleClientSetupProps {
  readonly onClose: () => void;
  /** A client is kept: the sign-in comes next. */
  readonly onKept: () => void;
}

/** Takes the file of the captain's own Google client. Its text is kept nowhere here. */
export function GoogleClientSetup({ onClose, onKept }: GoogleClientSetupProps) {
  const [text, setText] = useState('');
  // Only the name of the file, for the line that says it is ready; the content goes into text.
  const [file, setFile] = useState<string | null>(null);
  // Set here before any request is made, and shown in preference to the error of a request.
  const [refusal, setRefusal] = useState<string | null>(null);
  const [isOver, setOver] = useState(false);
  const { isBusy, error, run } = useRequest();
  const field = useId();
  // Serves both the file input and a drop, and only fills the form: nothing is sent until the
  // captain submits.
  const take = async (taken: File | undefined) => {
    // Happens when something other than a file is dropped, or when the choice is empty.
    if (taken === undefined) return;
    setRefusal(null);
    // The size is known without reading, so a large file never gets into memory. The limit is 16 *
    // 1024 = 16384 bytes; a file of exactly that size is still read.
    if (taken.size > FILE_BYTES) {
      setRefusal(integrationsGoogleClientFileNotJson());
      return;
    }
    setText(await taken.text());
    setFile(taken.name);
  };
  const keep = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Repeats the test of the disabled button, so that an empty text or a second submit is stopped
    // here as well.
    if (text.trim() === '' || isBusy) return;
    const isKept = await run(() => ambrovex.integrations.keepClient('google', text));
    // Cleared before the outcome is looked at, so the secret does not linger in the form after a
    // refusal either; the file must then be given again.
    setText('');
    setFile(null);
    if (isKept) onKept();
  };
  const drop = (event: DragEvent) => {
    // Keeps the browser from opening the dropped file in place of the app.
    event.preventDefault();
    setOver(false);
    void take(event.dataTransfer.files[0]);
  };
  return (
    <form
      className="integrations-setup"
      data-google-setup
      data-files-over={isOver || undefined}
      onSubmit={(event) => void keep(event)}
      onKeyDown={closingOnEscape(onClose)}
      onDragOver={(event) => {
        // A drop is only allowed where the dragover event is cancelled; without this, onDrop would
        // not fire.
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={() => setOver(false)}
      onDrop={drop}
    >
      <AsideFrame
        title={settingsIntegrationsGoogleOwn()}
        end={
          <Button
            autoFocus
            size="sm"
            onClick={() => void ambrovex.app.openExternal(CLIENTS_PAGE).catch(ignored)}
          >
            {settingsIntegrationsGoogleOpenPage()}
          </Button>
        }
      >
        <p>{settingsIntegrationsGoogleSteps()}</p>
        <div className="integrations-drop">
          <label className="integrations-choose">
            <input
              type="file"
              accept=".json,application/json"
              className="kit-unseen"
              onChange={({ target }) => {
                void take(target.files?.[0]);
                // Emptying the input lets the same file be chosen again, for example after it was
                // corrected; an unchanged value would fire no change event. The File was already
                // handed to take, so it is not lost.
                target.value = '';
              }}
            />
            {settingsIntegrationsGoogleChoose()}
          </label>
          <span>{settingsIntegrationsGoogleDrop()}</span>
        </div>
        <div>
          <label className="connect-aside-question" htmlFor={field}>
            {settingsIntegrationsGoogleFile()}
          </label>
          <SecretField id={field} value={text} onValue={setText} />
          <p role="status">{file === null ? '' : settingsIntegrationsGoogleReady({ name: file })}</p>
        </div>
        <SettingError error={refusal ?? error} surface="google-client" />
        <div className="connect-aside-buttons">
          <Button type="submit" variant="primary" disabled={text.trim() === '' || isBusy}>
            {isBusy ? settingsIntegrationsGoogleKeeping() : settingsIntegrationsGoogleKeep()}
          </Button>
          <Button variant="ghost" onClick={onClose}>
            {designCancel()}
          </Button>
        </div>
      </AsideFrame>
    </form>
  );
}
