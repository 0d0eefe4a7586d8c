import type { Box } from '../common/bringIntoSight.ts';
import type { FramePlace } from './messages.ts';

/** Where a place of a frame's document is in the window, whatever size the window is drawn at. Never outside the frame. */
export function placeInWindow(frame: Element, { top, right, bottom, left, width }: FramePlace): Box {
  const box = frame.getBoundingClientRect();
  const scale = box.width / width;
  const across = (place: number) => Math.max(box.left, Math.min(box.left + place * scale, box.right));
  const down = (place: number) => Math.max(box.top, box.top + place * scale);
  return { top: down(top), right: across(right), bottom: down(bottom), left: across(left) };
}
