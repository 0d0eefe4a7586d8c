import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { SteerwrightMark } from './SteerwrightMark.tsx';
import { measureRoom, watchRoom } from './watchRoom.ts';

/** The steerwright on the home stage, in the middle of the room that the window's other parts leave it. */
export function HomeSteerwright({ children }: { readonly children?: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const put = () => {
      const { left, top, right, bottom } = measureRoom();
      // Boxes are told in the window's pixels, which the size of the whole window multiplies.
      const zoom = place.current?.currentCSSZoom ?? 1;
      place.current?.style.setProperty('--home-x', `${(left + right) / 2 / zoom}px`);
      place.current?.style.setProperty('--home-y', `${(top + bottom) / 2 / zoom}px`);
    };
    put();
    return watchRoom(put);
  }, []);
  return (
    <div ref={place} className="home-steerwright" data-home-steerwright>
      <div className="home-steerwright-figure">
        <SteerwrightMark />
      </div>
      {children}
    </div>
  );
}
