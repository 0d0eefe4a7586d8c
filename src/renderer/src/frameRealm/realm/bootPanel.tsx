import { Component, type ComponentType, type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { createRoot } from 'react-dom/client';
import {
  FRAME_LOCALE_ATTRIBUTE,
  SOURCE_LANGUAGE,
  setComputerLocale,
} from '../../../../shared/i18n/language.ts';
import { panelFault } from '../../../../shared/i18n/messages.ts';
import { speakLanguage } from '../../../../shared/i18n/speakLanguage.ts';
import type { PanelProps } from '../../../../shared/panels/contract.ts';
import {
  PANEL_FAULT_MAX_CHARS,
  type PanelFrameConfig,
  type PanelViewState,
} from '../../../../shared/panels/frameConfig.ts';
import type { PanelActionId } from '../../../../shared/panels/panelActions.ts';
import { PANEL_CONFIG_ID, PANEL_ROOT_ID } from '../../../../shared/plugins/frameDocument.ts';
import { ignored } from '../../common/ignored.ts';
import { Empty } from '../../design/index.ts';
import type { FrameBridge, FrameNews } from '../frameBridge.ts';
import { firstState, frameBridge } from './bridge.ts';
import { type PanelMeans, panelLook, panelMeans } from './panelProps.ts';

/** Draws the panel that the document was made for, once its words, its module and its first state are there. */
export async function bootPanel(): Promise<void> {
  const bridge = frameBridge();
  // Before anything is awaited: the window speaks as soon as the document is there.
  const theme = followed(bridge, 'theme', 'dark');
  const state = followed(bridge, 'state', undefined);
  const begun = firstState(bridge);
  const { documentElement } = document;
  setComputerLocale(documentElement.getAttribute(FRAME_LOCALE_ATTRIBUTE));
  const config: PanelFrameConfig = JSON.parse(document.getElementById(PANEL_CONFIG_ID)?.textContent ?? '');
  const report = (fault: string | null) => {
    const value = { fault: fault?.slice(0, PANEL_FAULT_MAX_CHARS) ?? null };
    bridge.action('page.report' satisfies PanelActionId, value).catch(ignored);
  };
  const [panel] = await Promise.all([
    loadPanel(config.module),
    speakLanguage(documentElement.lang || SOURCE_LANGUAGE),
    begun,
  ]);
  const root = document.getElementById(PANEL_ROOT_ID);
  if (!root) throw new Error('the document has no place for its panel');
  createRoot(root).render(
    <FaultLine report={report}>
      <Drawn report={report} panel={panel} means={panelMeans(bridge, config)} theme={theme} state={state} />
    </FaultLine>,
  );
}

/** What the module draws. One that can't be loaded fails as if it did while it draws. */
async function loadPanel(address: string): Promise<ComponentType<PanelProps>> {
  try {
    const module: { readonly default?: ComponentType<PanelProps> } = await import(address);
    if (module.default) return module.default;
    throw new Error('the module has no default export');
  } catch (error) {
    return () => {
      throw error;
    };
  }
}

interface DrawnProps {
  readonly report: (fault: string | null) => void;
  readonly panel: ComponentType<PanelProps>;
  readonly means: PanelMeans;
  readonly theme: Followed<PanelProps['theme']>;
  readonly state: Followed<unknown>;
}

function Drawn({ panel: Panel, means, theme, state, report }: DrawnProps) {
  useEffect(() => report(null), [report]);
  // The window pushes nothing else to a panel's document.
  return <Panel {...means} {...panelLook(useFollowed(theme), useFollowed(state) as PanelViewState)} />;
}

interface Followed<Value> {
  readonly subscribe: (listener: () => void) => () => void;
  readonly get: () => Value;
}

/** The newest that the window told. */
function followed<Type extends keyof FrameNews>(
  bridge: Pick<FrameBridge, 'on'>,
  type: Type,
  first: FrameNews[Type],
): Followed<FrameNews[Type]> {
  let now = first;
  bridge.on(type, (news) => {
    now = news;
  });
  return { subscribe: (listener) => bridge.on(type, listener), get: () => now };
}

function useFollowed<Value>({ subscribe, get }: Followed<Value>): Value {
  return useSyncExternalStore(subscribe, get);
}

interface FaultLineProps extends Pick<DrawnProps, 'report'> {
  readonly children: ReactNode;
}

/** A panel that fails while it draws leaves one quiet line; what went wrong stands in the console. */
class FaultLine extends Component<FaultLineProps, { readonly hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown) {
    this.props.report(error instanceof Error ? `${error.name}: ${error.message}` : String(error));
  }

  override render() {
    return this.state.hasFailed ? <Empty>{panelFault()}</Empty> : this.props.children;
  }
}
