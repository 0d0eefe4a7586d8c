import type { ComponentPropsWithoutRef } from 'react';
import './NoticeStrip.css';

export interface NoticeStripProps extends Omit<ComponentPropsWithoutRef<'div'>, 'className'> {
  /** The main message's own width, so that the edges line up. */
  readonly width: number | string;
}

/** The one quiet look of the window's notices: a line of plain words, and at most two small buttons. */
export function NoticeStrip({ width, style, ...rest }: NoticeStripProps) {
  return <div {...rest} className="notice-strip" style={{ ...style, width }} />;
}
