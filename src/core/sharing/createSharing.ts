/*
 * Builds the sharing service from its surroundings. The telemetry configuration is resolved once,
 * from the process environment and the app's build data, and goes to both the service and its
 * client, so the two agree on whether there is an endpoint. Missing terms become null, which keeps
 * contribution off.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostApp } from '../host.ts';
import { SharingService, type SharingServiceOptions } from './sharingService.ts';
import { resolveTelemetryConfig, telemetryClient } from './telemetryClient.ts';

export interface SharingGround {
  readonly host: { readonly app: Pick<HostApp, 'sharing' | 'version'> };
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly settings: SharingServiceOptions['settings'];
}

/** What the person lets the app tell about itself. */
export function createSharing({ host: { app }, events: { emit }, ticker, settings }: SharingGround) {
  const config = resolveTelemetryConfig(process.env, app.sharing);
  const sharing = new SharingService({
    ...{ settings, emit, config, version: app.version, now: ticker.now },
    client: telemetryClient(config, app.version),
    terms: app.sharing?.terms ?? null,
  });
  return { sharing };
}
