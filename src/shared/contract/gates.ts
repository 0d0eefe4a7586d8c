import { listsChange } from './contractChanges.ts';
import { PROTOCOL_VERSION, readProtocolVersion, speaksSince, VIEW_FLOOR } from './version.ts';

/** A computer that runs work is updated over the connection; an older one by a command that is run on it. */
// Waits for updates of the app.
export const WORK_UPDATE_SINCE = '1.76.0';
/** It downloads its own update, checks it and says how far it got. */
// Waits for updates of the app.
export const WORK_DOWNLOAD_SINCE = '8.15.0';
/** It knows the names that refs of this app begin with; to an older one the home names those of the earlier edition. */
// Waits for crewmates on other computers.
export const AMBROVEX_NAMES_SINCE = '8.4.0';
/** It can hold the work that it is sent. */
export const PLACED_WORK_SINCE = '3.0.1';
/** The story of a change can be shared with it. */
export const CHANGE_PRESENTATIONS_SINCE = '8.13.0';
/** It answers readings of its resources. */
export const RESOURCES_SINCE = '16.0.0';
/** The changes that major 16 took in hold without being listed. */
export const FOLDED_INTO_16_SINCE = '16.0.0';

/** A view that may only read still sends the home the captain's plain messages. */
export const MESSAGES_WHILE_READING = 'messages-while-reading';

// Waits for crewmates on other computers.
export function speaksChangePresentations(version: string): boolean {
  return speaksSince(version, CHANGE_PRESENTATIONS_SINCE);
}

// Waits for crewmates on other computers.
export function speaksResources(version: string): boolean {
  return speaksSince(version, RESOURCES_SINCE);
}

/** Whether a peer speaks a change that major 16 took in: by its number, or by listing it before that. */
export function hasSince16(
  version: string | null | undefined,
  listed: readonly string[] | null | undefined,
  change: string,
): boolean {
  return listsChange(listed, change) || speaksSince(version, FOLDED_INTO_16_SINCE);
}

/** Whether a view that may only read can still send its plain messages to that home. */
export function homeHearsWhileReading(
  homeVersion?: string | null,
  homeChanges?: readonly string[] | null,
  viewVersion: string = PROTOCOL_VERSION,
): boolean {
  if (hasSince16(homeVersion, homeChanges, MESSAGES_WHILE_READING)) return true;
  const home = readProtocolVersion(homeVersion);
  const view = readProtocolVersion(viewVersion);
  return home !== undefined && view !== undefined && home.major > view.major;
}

/** Whether a computer can be sent new work: it speaks the home's own major, and can hold what it is sent. */
export function takesWork(deviceVersion: string, homeVersion: string = PROTOCOL_VERSION): boolean {
  const major = readProtocolVersion(deviceVersion)?.major;
  return (
    major !== undefined &&
    major === readProtocolVersion(homeVersion)?.major &&
    speaksSince(deviceVersion, PLACED_WORK_SINCE)
  );
}

/** Which of two computers runs the older major and is the one to update; nothing when they speak the same. */
export function sideToUpdate(here: string, there: string): 'here' | 'there' | undefined {
  const ours = readProtocolVersion(here)?.major;
  const theirs = readProtocolVersion(there)?.major;
  if (ours === undefined || theirs === undefined || ours === theirs) return undefined;
  return ours < theirs ? 'here' : 'there';
}

/** A client of the home, as its hello tells it; the local door is this computer's own. */
export interface ContractClient {
  readonly version?: string | null;
  readonly kind?: 'phone' | 'view' | 'mac' | 'work' | 'local';
}

export interface ContractHome {
  readonly version: string;
  readonly viewFloor: number;
}

/** Whether a client may change things on the home, or only read. */
export function contractAccess(
  client: ContractClient,
  home: ContractHome = { version: PROTOCOL_VERSION, viewFloor: VIEW_FLOOR },
): 'full' | 'read' {
  if (client.kind === 'local') return 'full';
  const theirs = readProtocolVersion(client.version)?.major;
  const ours = readProtocolVersion(home.version)?.major;
  if (theirs === undefined || ours === undefined) return 'read';
  if (theirs === ours) return 'full';
  return client.kind === 'phone' && theirs < ours && theirs >= home.viewFloor ? 'full' : 'read';
}
