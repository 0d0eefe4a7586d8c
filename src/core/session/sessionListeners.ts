import { Listeners } from '../common/listeners.ts';
import type { SessionEvent } from './contract.ts';

/** Who hears a session's events. */
export class SessionListeners extends Listeners<[event: SessionEvent]> {}
