import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { SteerwrightMark } from './SteerwrightMark.tsx';
import { measureRoom, watchRoom } from './watchRoom.ts';

/** The steerwright on the home stage, in the middle of the room that the window's other parts leave it. */
export function HomeSteerwright({ children }: { readonly children?: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const figure = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const put = () => {
      const element = place.current;
      if (!element) return;
      const { left, top, right, bottom } = measureRoom();
      // Boxes are told in the window's pixels, which the size of the whole window multiplies.
      const zoom = element.currentCSSZoom;
      const room = (bottom - top) / zoom;
      element.style.setProperty('--home-room', `${room}px`);
      // Where the room is too low for the words as well, the steerwright stands there without them.
      const words = element.offsetHeight - (figure.current?.offsetHeight ?? 0);
      const isLow = room < element.offsetHeight;
      element.toggleAttribute('data-low-room', isLow);
      element.style.setProperty('--home-x', `${(left + right) / 2 / zoom}px`);
      element.style.setProperty('--home-y', `${(top + bottom) / 2 / zoom + (isLow ? words / 2 : 0)}px`);
    };
    put();
    const end = watchRoom(put);
    const sizes = new ResizeObserver(put);
    if (place.current) sizes.observe(place.current);
    return () => {
      sizes.disconnect();
      end();
    };
  }, []);
  return (
    <div ref={place} className="home-steerwright" data-home-steerwright>
      <div ref={figure} className="home-steerwright-figure">
        <SteerwrightMark />
      </div>
      {children}
    </div>
  );
}
