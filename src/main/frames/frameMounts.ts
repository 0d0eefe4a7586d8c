import { randomUUID } from 'node:crypto';
import { APP_FRAME_SCHEME } from '../../shared/cardMarkup/servedFiles.ts';
import type { FrameMount, FrameMountRequest, PanelFiles } from '../../shared/channels/panels.ts';
import type { PanelFrameConfig } from '../../shared/panels/frameConfig.ts';
import { hostModuleImports } from '../../shared/panels/hostModules.ts';
import { panelStylesheet } from '../../shared/panels/panelStylesheet.ts';
import { FRAME_LIB_BOOT, FRAME_LIB_HOST, frameLibUrl } from '../../shared/plugins/frameAddresses.ts';
import {
  buildFrameDocument,
  buildPanelDocument,
  type FrameTheme,
  panelFrameCsp,
} from '../../shared/plugins/frameDocument.ts';
import type { FrameLibPins } from '../../shared/records/frameLib.ts';
import type { WebWindow } from '../webview/webview.ts';
import { FRAME_CSP, frameCsp } from './frameCsp.ts';
import { inlineScriptHashes, scriptHash } from './scriptHashes.ts';

export const CARD_MOUNT_CAP = 8;
const TEMPLATE_MOUNT_CAP = 16;

export const CARD_MOUNT_HOST_PREFIX = 'card-';
export const TEMPLATE_MOUNT_HOST_PREFIX = 'template-';
export const PANEL_MOUNT_HOST_PREFIX = 'panel-';
/** A panel built for another version of the app loads that version's library, at this and the version. */
export const FRAME_LIB_VERSION_HOST_PREFIX = 'lib-';

export type MarkupRequest = Extract<FrameMountRequest, { readonly kind: 'card' | 'template' }>;
export type PanelRequest = Extract<FrameMountRequest, { readonly kind: 'panel' }>;

/** A document as it is served: its policy and its markup. */
export interface ServedFrameDocument {
  readonly csp: string;
  readonly body: string;
}

/** Where panels come from. */
export interface PanelSources {
  /** The version of this app and its library. */
  readonly version: string;
  readonly pins: FrameLibPins;
  /** The files of an installed or personal panel; nothing for one of the app's own, which the library holds. */
  readonly files: (request: PanelRequest) => Promise<PanelFiles | undefined>;
  /** The pins of another version's library. */
  readonly pinsOf: (version: string) => Promise<FrameLibPins | undefined>;
}

export interface FrameMountOptions {
  readonly look: () => { readonly theme: FrameTheme; readonly language: string };
  /** The most templates at once. */
  readonly cap?: number;
  readonly cardCap?: number;
  readonly newId?: () => string;
  /** Absent in a build that draws no panels in frames. */
  readonly panels?: PanelSources;
}

interface Mount {
  readonly kind: FrameMountRequest['kind'];
  readonly document: ServedFrameDocument;
  readonly files: ReadonlyMap<string, Uint8Array>;
}

export class FrameMountCapError extends Error {
  override readonly name = 'FrameMountCapError';

  constructor(cap: number, kind: MarkupRequest['kind']) {
    const mounts = kind === 'template' ? 'mounts' : `${kind} mounts`;
    super(`the frame host already serves ${cap} ${mounts}; unmount one first`);
  }
}

/** The documents that frames show now. Each has a host of its own, and so an origin that nothing else shares. */
export class FrameMountRegistry {
  readonly #options: FrameMountOptions;
  readonly #newId: () => string;
  readonly #mounts = new Map<string, Mount>();
  readonly #heldBy = new Map<WebWindow, Set<string>>();

  constructor(options: FrameMountOptions) {
    this.#options = options;
    this.#newId = options.newId ?? randomUUID;
  }

  get size(): number {
    return this.#mounts.size;
  }

  /**
   * Serves markup as a document. Cards and templates have a cap each, so that neither takes the other's room. A card's
   * own scripts run, each by its hash; those of a template don't.
   */
  mount({ kind, html }: MarkupRequest): FrameMount {
    const { cap = TEMPLATE_MOUNT_CAP, cardCap = CARD_MOUNT_CAP, look } = this.#options;
    const most = kind === 'card' ? cardCap : cap;
    const held = this.#mounts.values().filter((mount) => mount.kind === kind);
    if (held.toArray().length >= most) throw new FrameMountCapError(most, kind);
    const csp = kind === 'card' ? frameCsp(inlineScriptHashes(html)) : FRAME_CSP;
    const body = buildFrameDocument({ ...look(), csp, html, held: false, style: '' });
    const prefix = kind === 'card' ? CARD_MOUNT_HOST_PREFIX : TEMPLATE_MOUNT_HOST_PREFIX;
    return this.#keep(this.#newId(), prefix, { kind, document: { csp, body }, files: new Map() });
  }

  /** Serves a panel: a document that loads the panel's module, and the panel's own files beside it. */
  async mountPanel(request: PanelRequest): Promise<FrameMount> {
    const { panels } = this.#options;
    if (panels === undefined) throw new Error('this build draws no panels in frames');
    if (!(FRAME_LIB_BOOT in panels.pins)) throw new Error('panel library is missing');
    const found = await panels.files(request);
    const isOlder = found !== undefined && found.builtFor !== panels.version;
    const pins = isOlder ? await panels.pinsOf(found.builtFor) : panels.pins;
    const bootIntegrity = pins?.[FRAME_LIB_BOOT];
    if (pins === undefined || bootIntegrity === undefined) throw new Error('panel library is missing');

    const mountId = this.#newId();
    const host = `${PANEL_MOUNT_HOST_PREFIX}${mountId}`;
    const libHost = isOlder ? `${FRAME_LIB_VERSION_HOST_PREFIX}${found.builtFor}` : FRAME_LIB_HOST;
    const files = new Map(found?.files.map(({ path, data }) => [path, Buffer.from(data, 'base64')]));
    const importMap = JSON.stringify({
      imports: hostModuleImports(libHost),
      integrity: Object.fromEntries([
        ...Object.entries(pins).map(([path, pin]) => [frameLibUrl(libHost, path), pin]),
        ...files.entries().map(([path, bytes]) => [frameLibUrl(host, path), scriptHash(bytes)]),
      ]),
    });
    const csp = panelFrameCsp([scriptHash(importMap)], host, libHost);
    const { id, view, fill = false, reads = [], sql = [] } = request;
    const file = view === undefined ? 'panel.mjs' : `cards/${view}.mjs`;
    const config: PanelFrameConfig = {
      id,
      module: found ? frameLibUrl(host, file) : frameLibUrl(libHost, `builtin/${id}/${file}`),
      reads,
      sql,
    };
    const body = buildPanelDocument({
      ...this.#options.look(),
      csp,
      title: id,
      style: panelStylesheet(!fill),
      importMap,
      config,
      libHost,
      bootIntegrity,
    });
    return this.#keep(mountId, PANEL_MOUNT_HOST_PREFIX, { kind: 'panel', document: { csp, body }, files });
  }

  /** The document of a template mount. */
  document(mountId: string): ServedFrameDocument | undefined {
    return this.#at(mountId, 'template')?.document;
  }

  cardDocument(mountId: string): ServedFrameDocument | undefined {
    return this.#at(mountId, 'card')?.document;
  }

  panelDocument(mountId: string): ServedFrameDocument | undefined {
    return this.#at(mountId, 'panel')?.document;
  }

  /** One of a panel's own files. */
  panelFile(mountId: string, path: string): Uint8Array | undefined {
    return this.#at(mountId, 'panel')?.files.get(path);
  }

  unmount(mountId: string): boolean {
    return this.#mounts.delete(mountId);
  }

  clear(): void {
    this.#mounts.clear();
  }

  /** Notes which window's page a mount belongs to: it goes with that page. */
  heldBy(window: WebWindow, mountId: string): void {
    this.#heldBy.get(window)?.add(mountId);
  }

  /** Takes away what a window's page mounted, once the window has closed or another page has begun in it. */
  followPage(window: WebWindow): void {
    const held = new Set<string>();
    this.#heldBy.set(window, held);
    const letGo = () => {
      for (const mountId of held) this.unmount(mountId);
      held.clear();
    };
    window.on('document', ({ frame }) => frame === null && letGo());
    window.on('closed', () => {
      letGo();
      this.#heldBy.delete(window);
    });
  }

  #keep(mountId: string, prefix: string, mount: Mount): FrameMount {
    this.#mounts.set(mountId, mount);
    return { mountId, url: `${APP_FRAME_SCHEME}://${prefix}${mountId}/` };
  }

  #at(mountId: string, kind: Mount['kind']): Mount | undefined {
    const mount = this.#mounts.get(mountId);
    return mount?.kind === kind ? mount : undefined;
  }
}
