/** The steerwright's longer pieces, played alone while nobody asks for anything, and how long each lasts. */
export const FIDGET_DURATION_MS = {
  /** Looks about, and leans after what it sees. */
  wander: 4200,
  /** Unfolds inside out, once. */
  turnout: 5200,
  /** Plays with a spark that circles it. */
  juggle: 6400,
  /** Yawns, and shakes itself awake. */
  yawn: 4600,
  /** Its points stand as a figure of the night sky for a while. */
  orion: 9000,
  dipper: 9000,
  /** A few meteors pass, and light the crew. */
  shower: 7000,
  /** A single great one. */
  fireball: 5000,
  /** Its own points rain past as meteors, and come home. */
  storm: 8000,
  /** Light travel ahead: the stars draw out, and the crew rides along. */
  warp: 8000,
  /** The same, seen from the side. */
  cruise: 8000,
  /** It draws all together, and the crew rushes round it. */
  blackhole: 12_000,
  /** It bursts, flings the crew out, and everybody finds their seat again. */
  supernova: 9000,
} as const;
export type Fidget = keyof typeof FIDGET_DURATION_MS;

/** Every clip that the steerwright can play, with the time in which it takes over from the clip before it. */
export const CLIP_BLEND_MS = {
  /** Turns to the captain, who begins to speak. */
  attend: 260,
  /** Lets go of listening. */
  release: 420,
  /** Takes in what it was told. */
  intake: 180,
  /** The first moments of work. */
  engage: 240,
  /** Comes to rest after work. */
  settle: 620,
  /** Greets whoever comes back. */
  hail: 300,
  /** Cheers. */
  burst: 140,
  /** Rests, and lets itself drift. */
  drift: 900,
  /** Thinks something over that winds up. */
  tangle: 480,
  /** Ducks under a thought. */
  dip: 320,
  /** Has it. */
  snap: 120,
  /** Sends a crewmate out. */
  mark: 160,
  /** Takes in a crewmate that comes home. */
  stow: 200,
  /** Was looked at for long. */
  blush: 500,
  /** Comes back from a piece that reached beyond it. */
  return: 700,
  wander: 600,
  turnout: 500,
  juggle: 500,
  yawn: 600,
  orion: 900,
  dipper: 900,
  shower: 700,
  fireball: 700,
  storm: 700,
  warp: 600,
  cruise: 600,
  blackhole: 800,
  supernova: 400,
} as const satisfies Readonly<Record<string, number>> & Readonly<Record<Fidget, number>>;
export type Clip = keyof typeof CLIP_BLEND_MS;

export function isFidget(clip: Clip): clip is Fidget {
  return Object.hasOwn(FIDGET_DURATION_MS, clip);
}
