import type { Opening } from '../types/index.ts';

interface Cut {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  /** Of its corners, clockwise from the top left. */
  readonly radii: readonly [number, number, number, number];
}

/** The style that leaves everything of a view but the openings, which are as round as what is seen through them. */
export function clipAround(openings: readonly Opening[]): string {
  if (openings.length === 0) return '';
  // Each edge that is crossed turns inside and outside round. What several openings share must count an odd time, too.
  const cuts: Cut[] = [];
  for (const { x, y, width, height, radius } of openings) {
    const radii = [radius, radius, radius, radius] as const;
    const cut: Cut = { left: x, top: y, right: x + width, bottom: y + height, radii };
    cuts.push(cut, ...cuts.map((other) => shared(cut, other)).filter((part) => part !== undefined));
  }
  return `path(evenodd, "M0 0H99999V99999H0z${cuts.map(outline).join('')}")`;
}

function shared(one: Cut, other: Cut): Cut | undefined {
  const left = Math.max(one.left, other.left);
  const top = Math.max(one.top, other.top);
  const right = Math.min(one.right, other.right);
  const bottom = Math.min(one.bottom, other.bottom);
  if (left >= right || top >= bottom) return undefined;
  // Where the edge of one crosses that of the other, the corner is sharp.
  const radiusAt = (corner: number, x: 'left' | 'right', y: 'top' | 'bottom') => {
    const at = { left, top, right, bottom };
    const owners = [one, other].filter((cut) => cut[x] === at[x] && cut[y] === at[y]);
    return Math.max(0, ...owners.map(({ radii }) => radii[corner] ?? 0));
  };
  const radii = [
    radiusAt(0, 'left', 'top'),
    radiusAt(1, 'right', 'top'),
    radiusAt(2, 'right', 'bottom'),
    radiusAt(3, 'left', 'bottom'),
  ] as const;
  return { left, top, right, bottom, radii };
}

function outline({ left, top, right, bottom, radii: [a, b, c, d] }: Cut): string {
  const corner = (radius: number, x: number, y: number) =>
    `a${radius} ${radius} 0 0 1 ${x * radius} ${y * radius}`;
  return `M${left + a} ${top}H${right - b}${corner(b, 1, 1)}V${bottom - c}${corner(c, -1, 1)}H${left + d}${corner(d, -1, -1)}V${top + a}${corner(a, 1, -1)}z`;
}
