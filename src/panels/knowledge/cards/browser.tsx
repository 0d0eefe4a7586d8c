/*
 * Reads the collections and hands them to the browser along with the card's own props, or shows
 * why there are none to browse.
 */
import { knowledgePanelUnread, type PanelProps, useRead } from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { Browser } from './browser/Browser.tsx';

/** All that is known, as a card on the stage. */
export default function KnowledgeBrowserCard(props: PanelProps) {
  const { value: read, error } = useRead(props.reads, 'knowledge.collections', {});
  if (!read) return error && <Empty>{knowledgePanelUnread()}</Empty>;
  if (read.state === 'unavailable') return <Empty>{read.reason}</Empty>;
  return <Browser collections={read.collections} {...props} />;
}
