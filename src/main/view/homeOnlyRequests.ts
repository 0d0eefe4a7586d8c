import { type HandlersFor, OK } from '../../core/dispatcher/handlers.ts';
import { OBSERVE_DISABLED_MESSAGE } from '../../core/observe/observeService.ts';
import type { ShellPreferencesService } from '../../core/preferences/shellPreferences.ts';
import { updateHandlers } from '../../core/update/handlers.ts';
import type { UpdateChecker } from '../../core/update/updateChecker.ts';
import type { KeyReminders } from '../../core/windows/keyReminders.ts';
import {
  coreNoSpeechModel,
  corePartMissing,
  ownWindowMissing,
  refuseSecretsElsewhere,
  resetElsewhere,
  runbookFolderElsewhere,
} from '../../shared/i18n/messages.ts';
import type { CoreInvokeChannel, invokeContract } from '../../shared/ipc.ts';

/** The requests that a core answers only to the windows of its own computer. */
export type HomeOnlyChannel = {
  [Channel in CoreInvokeChannel]: (typeof invokeContract)[Channel]['reach'] extends 'home' ? Channel : never;
}[CoreInvokeChannel];

export interface HomeOnlyOwners {
  readonly preferences: ShellPreferencesService;
  readonly keyReminders: KeyReminders;
  readonly updates: UpdateChecker;
  /** The name of the computer whose steerwright is shown. */
  readonly home: () => string;
}

/**
 * What becomes of each such request in a window that shows another computer's steerwright: this program answers it for its
 * own computer, or says where it can be asked. A new one does not compile before it is decided here.
 */
export function homeOnlyRequests({
  preferences,
  keyReminders,
  updates,
  home,
}: HomeOnlyOwners): HandlersFor<HomeOnlyChannel> {
  const inSecrets = () => {
    throw new Error(refuseSecretsElsewhere({ computer: home() }));
  };
  const elsewhere = () => {
    throw new Error(resetElsewhere({ computer: home() }));
  };
  const inObserve = () => {
    throw new Error(OBSERVE_DISABLED_MESSAGE);
  };
  const forOwnWindow = () => {
    throw new Error(ownWindowMissing());
  };
  return {
    'amx:settings:keys:get': () => preferences.keymap(),
    'amx:settings:keys:set': (keymap) => preferences.setKeymap(keymap),
    'amx:settings:key-reminders:get': () => keyReminders.get(),
    'amx:settings:key-reminders:set': (on) => keyReminders.set(on),
    'amx:settings:key-reminders:answer': (id, on) => {
      keyReminders.answer(id, on);
      return OK;
    },
    ...updateHandlers(updates),
    // No command starts the app on a computer that only shows another.
    'amx:presence:get': () => ({ startAtLogin: false, showInDock: true }),
    'amx:presence:set': () => {
      throw new Error(corePartMissing());
    },
    'amx:own-window:here': forOwnWindow,
    'amx:own-window:focused': forOwnWindow,
    'amx:own-window:answer': forOwnWindow,
    // No transcript leaves its computer.
    'amx:observe:enabled': () => false,
    'amx:observe:sessions': inObserve,
    'amx:observe:session': inObserve,
    'amx:observe:live': inObserve,
    'amx:reset:scope': elsewhere,
    'amx:reset:start': elsewhere,
    'amx:usage:connection:get': inSecrets,
    'amx:usage:connection:save': inSecrets,
    'amx:usage:connection:remove': inSecrets,
    'amx:secrets:view': inSecrets,
    'amx:secrets:action': inSecrets,
    'amx:secrets:put': inSecrets,
    'amx:secrets:history': inSecrets,
    // The home follows the panels of its own windows.
    'amx:plugins:mounts': () => OK,
    'amx:runbooks:folder': () => {
      throw new Error(runbookFolderElsewhere());
    },
    'amx:voice:ensure-model': () => {
      throw new Error(coreNoSpeechModel());
    },
  };
}
