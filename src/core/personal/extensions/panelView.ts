/*
 * Joins a built panel with how it stands right now into the one view that windows draw, keeping no
 * state of its own. The manifest gives what the panel says of itself, the build gives versions and
 * mistakes, and the standing adds what changes while it runs. Optional keys are spread in only
 * when they have something to tell, so otherwise they are absent from the view.
 */
import { PANEL_API } from '../../../shared/panels/manifest.ts';
import type { PanelStatus, PersonalExtensionView } from '../../../shared/panels/snapshot.ts';
import type { CompiledModule } from '../compiler/compilePersonalModule.ts';
import type { BuiltPanel } from './builtPanel.ts';
import type { PanelServerState } from './panelServers.ts';

export interface PanelStanding {
  readonly draft: boolean;
  /** A crewmate works on it. */
  readonly running: boolean;
  /** The captain asked to have its server module brought up to date. */
  readonly updateAsked: boolean;
  readonly server: PanelServerState;
  /** What its calls of integrations come to. */
  readonly outside: Pick<PanelStatus, 'failing' | 'integrationAsks'>;
}

/** A panel as windows draw it. */
export function panelView(
  built: BuiltPanel,
  { draft, running, updateAsked, server, outside }: PanelStanding,
): PersonalExtensionView {
  const { id, source, runbook, by, manifest, panel, olderApi } = built;
  // A mistake of the build wins over a server module that could not start: `serverError` is shown
  // only where `built.error` is null.
  const { error: serverError, stopped } = server;
  // Background jobs come first, then calls of integrations, which may be undefined.
  const failing = [...server.failing, ...(outside.failing ?? [])];
  return {
    ...{ id, source, by, title: manifest.title ?? id },
    ...(runbook !== undefined && { runbook }),
    ...{ placement: manifest.placement, order: manifest.order, size: manifest.size },
    ...{ present: !draft, ownPresence: manifest.presence === 'own', moves: manifest.moves, running },
    ...{ reads: manifest.reads, sql: manifest.sql, changes: manifest.changes },
    integrations: Object.keys(manifest.integrations),
    ...{ panel: versionOf(panel), server: versionOf(built.server), frame: versionOf(panel) },
    cardViews: [...(panel?.cardViews ?? [])],
    ...{ header: manifest.header ?? [], commands: manifest.commands ?? [] },
    error: built.error ?? (serverError === null ? null : { stage: 'server', message: serverError }),
    ...(stopped && { stopped }),
    ...(failing.length > 0 && { failing }),
    ...(outside.integrationAsks && { integrationAsks: outside.integrationAsks }),
    ...(olderApi !== undefined && { paused: { api: olderApi, serves: [PANEL_API], asked: updateAsked } }),
  };
}

/**
 * The hash of a compiled module is its version; null stays null, so a panel without a page has no
 * `frame`.
 */
function versionOf(module: CompiledModule | null): { readonly version: string } | null {
  return module && { version: module.hash };
}
