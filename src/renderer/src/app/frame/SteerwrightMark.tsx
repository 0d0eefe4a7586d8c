/** The steerwright's mark: the app's hexagon, with the needle that finds the way. Takes its size from where it stands. */
export function SteerwrightMark() {
  return (
    <svg className="steerwright-mark" viewBox="-50 -50 100 100" aria-hidden="true">
      <path className="mark-far" d={hexagon(34, 30)} />
      {CORNERS.map((angle) => (
        <path
          key={angle}
          className="mark-far"
          d={`M${at(46, angle)}L${at(34, angle + 30)}M${at(46, angle)}L${at(34, angle - 30)}`}
        />
      ))}
      <path className="mark-edge" d={hexagon(46)} />
      <path className="mark-needle" d="M0-21 8 15 0 10.5-8 15z" />
      <circle className="mark-star" cx={point(46, 60).x} cy={point(46, 60).y} r="4" />
    </svg>
  );
}

const CORNERS = [0, 60, 120, 180, 240, 300];

function hexagon(radius: number, turn = 0): string {
  return `M${CORNERS.map((angle) => at(radius, angle + turn)).join('L')}z`;
}

function at(radius: number, angle: number): string {
  const { x, y } = point(radius, angle);
  return `${x.toFixed(2)} ${y.toFixed(2)}`;
}

/** On a circle round the middle; the angle is in degrees, clockwise from the top. */
function point(radius: number, angle: number): { readonly x: number; readonly y: number } {
  const turn = (angle * Math.PI) / 180;
  return { x: radius * Math.sin(turn), y: -radius * Math.cos(turn) };
}
