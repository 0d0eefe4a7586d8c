import { LAYOUT_RADIUS, type Point } from './layoutGraph.ts';

/** From where the graph is looked at: turned around it, raised over it, and how near. */
export interface Camera {
  readonly orbit: number;
  readonly pitch: number;
  readonly zoom: number;
}

export const HOME_CAMERA: Camera = { orbit: 0.4, pitch: 0.3, zoom: 1 };
/** Past this the graph would stand on its head. */
export const PITCH_LIMIT = 1.35;
export const ZOOM_MIN = 0.5;
export const ZOOM_MAX = 5;
export const ORBIT_KEY_STEP = Math.PI / 24;
export const TILT_KEY_STEP = Math.PI / 24;
export const ORBIT_BUTTON_STEP = Math.PI / 6;
export const ZOOM_STEP = 1.25;
/** So far the camera goes for each pixel of a drag. */
const ORBIT_PER_PX = 0.008;

/** The camera after it went to the right by `orbit` and up by `pitch`. */
export function orbited(camera: Camera, { orbit = 0, pitch = 0 }: Partial<Camera>): Camera {
  return {
    ...camera,
    orbit: (camera.orbit + orbit) % (2 * Math.PI),
    pitch: clamped(camera.pitch + pitch, -PITCH_LIMIT, PITCH_LIMIT),
  };
}

/** The camera goes along with the pointer. */
export function dragged(camera: Camera, x: number, y: number): Camera {
  return orbited(camera, { orbit: x * ORBIT_PER_PX, pitch: -y * ORBIT_PER_PX });
}

export function zoomed(camera: Camera, by: number): Camera {
  return { ...camera, zoom: clamped(camera.zoom * by, ZOOM_MIN, ZOOM_MAX) };
}

/** A place as it is drawn. Depth goes from 1 in front to -1 at the back. */
export interface DrawnPoint {
  readonly x: number;
  readonly y: number;
  readonly depth: number;
}

/** How far the camera is from the middle. */
const DISTANCE = 4 * LAYOUT_RADIUS;
/** Left free at the edges for names. */
const MARGIN = 34;
const SIDE_MARGIN = 90;
/** A wide place is filled by drawing everything wider, up to this. */
const STRETCH_MAX = 1.8;

export function projector(
  { orbit, pitch, zoom }: Camera,
  { width, height }: { readonly width: number; readonly height: number },
): (point: Point) => DrawnPoint {
  const room = Math.max(1, Math.min(width, height) / 2 - MARGIN);
  const stretch = clamped((width / 2 - SIDE_MARGIN) / room, 1, STRETCH_MAX);
  const reach = (room / LAYOUT_RADIUS) * zoom;
  const [sinOrbit, cosOrbit, sinPitch, cosPitch] = [
    Math.sin(orbit),
    Math.cos(orbit),
    Math.sin(pitch),
    Math.cos(pitch),
  ];
  return ({ x, y, z }) => {
    const aside = x * cosOrbit - z * sinOrbit;
    const ahead = x * sinOrbit + z * cosOrbit;
    const up = y * cosPitch - ahead * sinPitch;
    const near = y * sinPitch + ahead * cosPitch;
    const scale = (reach * DISTANCE) / (DISTANCE - near);
    return {
      x: width / 2 + aside * scale * stretch,
      y: height / 2 - up * scale,
      depth: near / LAYOUT_RADIUS,
    };
  };
}

function clamped(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}
