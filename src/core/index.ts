import { chosenLanguage, currentLanguage, languageOverride } from '../shared/i18n/language.ts';
import { coreStopped } from '../shared/i18n/messages.ts';
import { loadLanguage, speakLanguage } from '../shared/i18n/speakLanguage.ts';
import { makeOwnerOnlyFolder } from './common/ownerOnlyFile.ts';
import { type CoreDispatch, createCoreDispatcher } from './dispatcher/dispatcher.ts';
import { type CoreEventBus, createCoreEventBus } from './events.ts';
import type { HostCapabilities } from './host.ts';
import { captureLoginPath } from './processes/loginPath.ts';
import { type CoreServices, createServices } from './services.ts';
import { asSavedDataRefusal, openDatabase } from './storage/database.ts';

export interface CoreOptions {
  /** The language that the computer itself speaks, for a person who chose none. */
  readonly computerLanguage?: string;
}

/** A started core. Its two doors are `dispatch` for requests and `events` for what it tells. */
export interface Core {
  readonly services: CoreServices;
  readonly events: CoreEventBus;
  readonly dispatch: CoreDispatch;
  /** Ends everything the core holds open, the saved record last; a core can then be started on the folder again. */
  dispose(): Promise<void>;
}

/**
 * Starts the home's core on a host. Saved data that this build can't read is refused with the code
 * "unsupported-saved-data" before anything in the data folder changes; after any failed start nothing stays open.
 */
export async function startCore(host: HostCapabilities, options: CoreOptions = {}): Promise<Core> {
  const closing = new AsyncDisposableStack();
  try {
    const core = openCore(host, options, closing);
    await loadLanguage(currentLanguage());
    return core;
  } catch (error) {
    await closing.disposeAsync();
    throw asSavedDataRefusal(error, host.app.userDataDir);
  }
}

function openCore(host: HostCapabilities, options: CoreOptions, closing: AsyncDisposableStack): Core {
  const { userDataDir, packaged } = host.app;
  makeOwnerOnlyFolder(userDataDir);
  const db = closing.adopt(openDatabase(userDataDir), (opened) => opened.close());

  const computer = options.computerLanguage === undefined ? [] : [options.computerLanguage];
  const asked = languageOverride(process.env, packaged);
  const speak = (choice?: string) => void speakLanguage(chosenLanguage(asked ?? choice, computer));

  const events = createCoreEventBus();
  const services = createServices({ host, db, events, closing, speak });
  closing.defer(() => services.ticker.stop());
  services.ticker.start();
  const dispatch = createCoreDispatcher(services, host, events.emit);
  services.appRequests.connect(dispatch);
  void captureLoginPath();

  let ended: Promise<void> | undefined;
  return {
    services,
    events,
    dispatch: async (...request) => {
      if (ended !== undefined) throw new Error(coreStopped());
      return dispatch(...request);
    },
    dispose() {
      ended ??= closing.disposeAsync();
      return ended;
    },
  };
}
