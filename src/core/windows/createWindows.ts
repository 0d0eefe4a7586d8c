/*
 * Builds the window services and hands them back as one object. The presence service gets the same
 * own-window object that is returned, so an answer given to that object settles what presence
 * asked.
 */
import type { DeviceLink } from '../devices/deviceLink.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import { KeyReminders } from './keyReminders.ts';
import { createPageOpener } from './openExternal.ts';
import { OwnWindow } from './ownWindow.ts';
import { Presence, type PresenceOptions } from './presence.ts';
import { SomeoneHere } from './someoneHere.ts';
import { AskedWindows } from './viewWindows.ts';

export interface WindowsGround {
  readonly host: Pick<HostCapabilities, 'app' | 'presence' | 'startAtLogin' | 'openExternal'>;
  readonly settings: PresenceOptions['settings'];
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/**
 * Looked up at each ask to a view window and not while the services are built, so the device link
 * may be created after them.
 */
export interface WindowsAwaits {
  readonly deviceLink: Pick<DeviceLink, 'liveToView'>;
}

/** Where the captain is, and where pages open for them. */
export function createWindows(
  { host, settings, events: { emit } }: WindowsGround,
  later: () => WindowsAwaits,
) {
  const ownWindow = new OwnWindow(emit);
  return {
    pages: createPageOpener(host, emit),
    ownWindow,
    keyReminders: new KeyReminders(emit),
    presence: new Presence({ settings, ownWindow, host, emit }),
    someoneHere: new SomeoneHere(),
    viewWindows: new AskedWindows((...ask) => later().deviceLink.liveToView(...ask)),
  };
}
