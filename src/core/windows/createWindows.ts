import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import { KeyReminders } from './keyReminders.ts';
import { createPageOpener } from './openExternal.ts';
import { OwnWindow } from './ownWindow.ts';
import { Presence, type PresenceOptions } from './presence.ts';
import { SomeoneHere } from './someoneHere.ts';
import { NO_VIEW_WINDOWS, type ViewWindows } from './viewWindows.ts';

export interface WindowsGround {
  readonly host: Pick<HostCapabilities, 'app' | 'presence' | 'openExternal'>;
  readonly settings: PresenceOptions['settings'];
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** Where the captain is, and where pages open for them. */
export function createWindows({ host, settings, events: { emit } }: WindowsGround) {
  const ownWindow = new OwnWindow(emit);
  const viewWindows: ViewWindows = NO_VIEW_WINDOWS;
  return {
    pages: createPageOpener(host, emit),
    ownWindow,
    keyReminders: new KeyReminders(emit),
    presence: new Presence({ settings, ownWindow, host, emit }),
    someoneHere: new SomeoneHere(),
    viewWindows,
  };
}
