import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { late, useLate } from '../../common/late.ts';
import type { CrewRoom } from '../../crew/fitCrew.ts';
import { SteerwrightMark } from './SteerwrightMark.tsx';
import { useHasPainted } from './useHasPainted.ts';
import { measureRoom, watchRoom } from './watchRoom.ts';

const HOME_FIGURE = late(async () => (await import('../../character/HomeFigure.tsx')).HomeFigure);
const HOME_CREW = late(async () => (await import('../../crew/HomeCrew.tsx')).HomeCrew);

/** The steerwright on the home stage, with its crew around it, in the middle of the room that the window's other parts leave it. */
export function HomeSteerwright({ children }: { readonly children?: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const figure = useRef<HTMLDivElement>(null);
  const crewRoom = useRef<CrewRoom>({ across: 0, up: 0, down: 0 });
  const hasPainted = useHasPainted();
  const HomeFigure = useLate(HOME_FIGURE, hasPainted);
  const HomeCrew = useLate(HOME_CREW, hasPainted);
  // A window that is drawn anew, as for another language, has its steerwright at once.
  const [isAlive, setIsAlive] = useState(HOME_FIGURE.part !== undefined);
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
      const y = (top + bottom) / 2 / zoom + (isLow ? words / 2 : 0);
      element.style.setProperty('--home-x', `${(left + right) / 2 / zoom}px`);
      element.style.setProperty('--home-y', `${y}px`);
      // Where it will stand: it may still be on its way there.
      const middle = y - words / 2;
      crewRoom.current = {
        across: (right - left) / 2 / zoom,
        up: middle - top / zoom,
        down: bottom / zoom - middle,
      };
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
      <div ref={figure} className="home-steerwright-figure" data-alive={isAlive}>
        <SteerwrightMark />
        {HomeCrew && <HomeCrew room={crewRoom} />}
        {HomeFigure && <HomeFigure onDrawn={() => setIsAlive(true)} />}
      </div>
      {children}
    </div>
  );
}
