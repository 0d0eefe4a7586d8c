import { useRef, useState } from 'react';

/** The same functions for as long as a component is drawn, each doing what its newest one does. Memoized rows take them. */
export function useSteady<Acts extends object>(acts: Acts): Acts {
  const newest = useRef(acts);
  newest.current = acts;
  const [steady] = useState(() =>
    Object.fromEntries(
      Object.keys(acts).map((name) => [
        name,
        (...given: readonly unknown[]) =>
          Reflect.apply(Object(Reflect.get(newest.current, name)), undefined, given),
      ]),
    ),
  );
  // It has a function for each name.
  return steady as Acts;
}
