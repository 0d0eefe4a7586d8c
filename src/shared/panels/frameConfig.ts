import type { PanelProps } from './contract.ts';

/** The most that a panel's document tells of what is wrong with it. */
export const PANEL_FAULT_MAX_CHARS = 1_500;

/** What a panel's document holds of its mount. */
export interface PanelFrameConfig {
  readonly id: string;
  /** The address of the module that draws. */
  readonly module: string;
  readonly reads: readonly string[];
  readonly sql: readonly string[];
}

/**
 * What the window pushes to a panel's document: it draws once the first has come, and is drawn again with each next one. The
 * document of a card has `card`, a panel on its rail has the others.
 */
export interface PanelViewState extends Pick<PanelProps, 'view' | 'keys' | 'card'> {
  readonly asks?: PanelProps['asks'];
  readonly askedBy?: PanelProps['askedBy'];
  readonly focus?: number;
  readonly collapsed?: boolean;
}

/** Where the store of a panel holds the newest items of an integration's event. */
export function panelEventKey(integration: string, event: string): string {
  return `event:${integration}:${event}`;
}

/* What a panel's author reads in the console: each names what `manifest.json` lacks. */

export function undeclaredReadMessage(read: string): string {
  return `this panel reads "${read}", which its manifest.json doesn't list under "reads"`;
}

export function undeclaredViewsMessage(views: readonly string[]): string {
  return `this panel queries ${views.join(', ')}, which its manifest.json doesn't list under "sql"`;
}

export function pointNeedsBoardMessage(): string {
  return 'this panel points the window at tasks, so its manifest.json has to list "tasks.board" under "reads"';
}
