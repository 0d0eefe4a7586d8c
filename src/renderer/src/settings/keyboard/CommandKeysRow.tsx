/*
 * Shows one command with its keys and lets the person remove, reset or record them. The row keeps
 * no state for recording: isRecording comes in from its parent and onRecord asks for the change.
 * While it is on, the Recorder takes a press, has judgeKey weigh it against the saved keymap, and
 * offers the resulting keymap for saving. Every change is saved as a whole keymap through onSave,
 * together with the command it concerns.
 */
import { useState } from 'react';
import { formatList } from '../../../../shared/i18n/language.ts';
import {
  designCancel,
  designRemove,
  designSave,
  settingsKeysAnywhere,
  settingsKeysBeside,
  settingsKeysChanged,
  settingsKeysFree,
  settingsKeysGivenUp,
  settingsKeysNone,
  settingsKeysNotTyping,
  settingsKeysPress,
  settingsKeysRecord,
  settingsKeysRecordFor,
  settingsKeysRecording,
  settingsKeysRecordingFor,
  settingsKeysRemoveOf,
  settingsKeysReset,
  settingsKeysResetOf,
  settingsKeysSame,
  settingsKeysSaving,
  settingsKeysTakes,
  settingsKeysWhere,
  shellKeyNotTyping,
} from '../../../../shared/i18n/messages.ts';
import { bindingWarning } from '../../../../shared/keyboard/bindingRules.ts';
import { type CommandId, isWindowCommand, KEYBOARD_COMMANDS } from '../../../../shared/keyboard/commands.ts';
import { withKeys } from '../../../../shared/keyboard/keymap.ts';
import { bindingLabel } from '../../../../shared/keyboard/keyWords.ts';
import type { KeyBinding } from '../../../../shared/records/keymap.ts';
import { Badge, Button, ChoicePills, KeyCap, Switch } from '../../design/index.ts';
import { BindingCaps } from '../../keys/CommandKey.tsx';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { useShellStore } from '../../state/shell.ts';
import type { KeysProps } from './KeyboardTab.tsx';
import { bindingOfPress, judgeKey, withoutOwnKeys } from './recordedKey.ts';
import { useKeyRecorder } from './useKeyRecorder.ts';

export interface CommandKeysRowProps extends KeysProps {
  readonly command: CommandId;
  readonly keys: readonly KeyBinding[];
  /** Its usual keys that the person gave to another command. */
  readonly givenUp: readonly KeyBinding[];
  readonly isRecording: boolean;
  readonly error: string | null;
  readonly onRecord: (on: boolean) => void;
}

/** One command with its keys, which the person can change. */
export function CommandKeysRow(props: CommandKeysRowProps) {
  const { command, keys, givenUp, saved, isRecording, error, onRecord, onSave } = props;
  const system = useShellStore((state) => state.keySystem);
  const name = KEYBOARD_COMMANDS[command].label();
  // Looks for an entry under the command and not at what is in it, so an entry with an empty list
  // counts as changed too. Remove saves an empty list for the command, while Reset takes away its
  // own keys, which are two different outcomes.
  const isChanged = Object.hasOwn(saved.keys, command);
  return (
    <div className="keys-row" data-keyboard-command={command}>
      <span className="keys-row-name">
        {name}
        {isChanged && <Badge outline>{settingsKeysChanged()}</Badge>}
      </span>
      <span className="keys-row-controls">
        {keys.length > 0 && (
          <Button
            size="sm"
            variant="ghost"
            aria-label={settingsKeysRemoveOf({ command: name })}
            onClick={() => void onSave(withKeys(saved, command, []), command)}
          >
            {designRemove()}
          </Button>
        )}
        {isChanged && (
          <Button
            size="sm"
            variant="ghost"
            aria-label={settingsKeysResetOf({ command: name })}
            onClick={() => void onSave(withoutOwnKeys(saved, command), command)}
          >
            {settingsKeysReset()}
          </Button>
        )}
        <Button
          size="sm"
          variant="ghost"
          aria-label={(isRecording ? settingsKeysRecordingFor : settingsKeysRecordFor)({ command: name })}
          aria-pressed={isRecording}
          onClick={() => onRecord(!isRecording)}
        >
          {isRecording ? settingsKeysRecording() : settingsKeysRecord()}
        </Button>
      </span>
      <span className="keys-row-keys">
        {keys.map((key) => (
          <span
            key={JSON.stringify(key)}
            title={key.when && shellKeyNotTyping()}
            data-keyboard-key={bindingLabel(key, system)}
          >
            <BindingCaps binding={key} />
          </span>
        ))}
        {givenUp.length > 0 ? (
          <span className="keys-row-none">
            {settingsKeysGivenUp({ keys: formatList(givenUp.map((key) => bindingLabel(key, system))) })}
          </span>
        ) : (
          keys.length === 0 && <span className="keys-row-none">{settingsKeysNone()}</span>
        )}
      </span>
      {isRecording && <Recorder {...props} />}
      {error && (
        <div className="keys-row-error">
          <SettingError error={error} surface="keys" />
        </div>
      )}
    </div>
  );
}

/** Takes the next press as the command's key, says what that would do, and saves it. */
function Recorder({ command, keys, saved, saving, onRecord, onSave }: CommandKeysRowProps) {
  // Decides which modifier names and rules apply when the key is judged, labelled and warned
  // about.
  const system = useShellStore((state) => state.keySystem);
  const [binding, setBinding] = useState<KeyBinding | null>(null);
  // Whether the new key is to stand beside the present keys. The switch for it is shown only if
  // the command has any.
  const [beside, setBeside] = useState(false);
  const [typed, setTyped] = useState('');
  // Worked out anew at each render and not stored, so that turning the switch or choosing where
  // the key works judges the same press again.
  const judged = binding && judgeKey({ command, binding, beside }, saved, system);
  // A key counts as taken once it is judged without a refusal. Until then the recorder goes on
  // listening, so after a refused key the person can simply press another. Once it is taken,
  // listening stops, and Tab, Enter and Space work the controls again.
  const isTaken = binding !== null && judged?.refusal === undefined;
  useKeyRecorder(!isTaken, (press) => {
    // Escape ends the recording, so it can't be recorded as a key by itself.
    if (press.key === 'Escape') onRecord(false);
    else {
      // A press that makes no binding leaves the earlier one, with its refusal, on show.
      setBinding(bindingOfPress(press, command) ?? binding);
      setTyped(press.key);
    }
  });
  // Nothing usable has been pressed yet. The check also narrows both values for the code below.
  if (!binding || !judged) {
    return (
      <div className="keys-recorder" role="status">
        {settingsKeysPress()}
        <Button size="sm" variant="ghost" onClick={() => onRecord(false)}>
          {designCancel()}
        </Button>
      </div>
    );
  }
  const { refusal, isSame, takenFrom, keymap } = judged;
  // The order matters: a key that the command already has is reported as the same before anything
  // is said of other commands. Only a key that is neither reads as free.
  const verdict = isSame
    ? settingsKeysSame()
    : takenFrom.length > 0
      ? settingsKeysTakes({
          commands: formatList(takenFrom.map((id) => `“${KEYBOARD_COMMANDS[id].label()}”`)),
        })
      : settingsKeysFree();
  // Splits off the condition, so that anywhere is the same key without it. The pills switch
  // between this and the key with not-typing.
  const { when, ...anywhere } = binding;
  // False for a refused key, whose refusal is shown instead. The typed key is passed along because
  // the binding alone does not keep what the press produced.
  const warning = refusal === undefined && bindingWarning(binding, command, system, typed);
  // Judges the key a second time without its condition. If it would then be refused, the choice is
  // not offered, since one of its two answers could not be saved.
  const mayBeAnywhere = judgeKey({ command, binding: anywhere, beside }, saved, system).refusal === undefined;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape cancels from each of its controls.
    <div className="keys-recorder" onKeyDown={closingOnEscape(() => onRecord(false))}>
      <KeyCap lit>{bindingLabel(binding, system)}</KeyCap>
      {refusal === undefined && (
        <span role="status">
          {verdict}
          {warning && ` ${warning}`}
        </span>
      )}
      <SettingError error={refusal} surface="keys" />
      {isTaken && (
        <>
          {isWindowCommand(command) && mayBeAnywhere && (
            <ChoicePills
              label={settingsKeysWhere()}
              options={[
                { id: 'anywhere', label: settingsKeysAnywhere() },
                { id: 'not-typing', label: settingsKeysNotTyping() },
              ]}
              value={when ?? 'anywhere'}
              onChange={(where) =>
                setBinding(where === 'anywhere' ? anywhere : { ...anywhere, when: 'not-typing' })
              }
            />
          )}
          {keys.length > 0 && <Switch checked={beside} label={settingsKeysBeside()} onChange={setBeside} />}
          <span className="keys-recorder-end">
            <Button
              autoFocus
              variant="primary"
              size="sm"
              aria-disabled={saving}
              onClick={() => {
                // The button is only marked with aria-disabled, which keeps its focus but still
                // lets clicks through, so a second save is stopped here. The recorder closes only
                // after a successful save; after a failure the key stays on show and can be saved
                // again.
                if (!saving) void onSave(keymap, command).then((isSaved) => isSaved && onRecord(false));
              }}
            >
              {saving ? settingsKeysSaving() : designSave()}
            </Button>
            <Button size="sm" variant="ghost" onClick={() => onRecord(false)}>
              {designCancel()}
            </Button>
          </span>
        </>
      )}
    </div>
  );
}
