// Footprints of units: from a shape's name to its cells, and from cells to a rounded outline.

const kShape = /^s(\d)x(\d)(?:_([01]+))?$/;

// "s3x2_011110" is 3 wide, 2 high; the digits mark its cells row by row from the top.
export function parseShape(name) {
  const match = kShape.exec(name);
  const [width, height] = match ? [Number(match[1]), Number(match[2])] : [0, 0];
  const mask = match?.[3] ?? '1'.repeat(width * height);
  if (width * height === 0 || mask.length !== width * height || !mask.includes('1')) {
    throw new Error(`"${name}" is no shape (s2x1, or s2x2_1011 with one digit for each cell)`);
  }
  const isFilled = (x, y) => x >= 0 && y >= 0 && x < width && y < height && mask[y * width + x] === '1';
  return { width, height, isFilled };
}

// Corners of the cells' outline, clockwise, one list for each closed line.
function traceCorners({ width, height, isFilled }) {
  const next = new Map(); // from "x,y" to the ends of the edges that leave there
  const edge = (x1, y1, x2, y2) => {
    const key = `${x1},${y1}`;
    next.set(key, [...(next.get(key) ?? []), [x2, y2]]);
  };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!isFilled(x, y)) continue;
      if (!isFilled(x, y - 1)) edge(x, y, x + 1, y);
      if (!isFilled(x + 1, y)) edge(x + 1, y, x + 1, y + 1);
      if (!isFilled(x, y + 1)) edge(x + 1, y + 1, x, y + 1);
      if (!isFilled(x - 1, y)) edge(x, y + 1, x, y);
    }
  }
  const loops = [];
  while (next.size > 0) {
    const points = [];
    let at = [...next.keys()][0].split(',').map(Number);
    let heading = [0, 0];
    while (next.has(at.join())) {
      const ends = next.get(at.join());
      // Where two cells touch only by a corner, turn right, so that each keeps its own outline.
      const turnsRight = ([x, y]) => heading[0] * (y - at[1]) - heading[1] * (x - at[0]) > 0;
      const end = ends.find(turnsRight) ?? ends[0];
      const rest = ends.filter((e) => e !== end);
      if (rest.length) next.set(at.join(), rest);
      else next.delete(at.join());
      const direction = [end[0] - at[0], end[1] - at[1]];
      if (direction[0] !== heading[0] || direction[1] !== heading[1]) points.push(at);
      heading = direction;
      at = end;
    }
    const [first, second] = points;
    const last = points.at(-1);
    if ((last[0] === first[0] && first[0] === second[0]) || (last[1] === first[1] && first[1] === second[1])) {
      points.shift(); // the walk began in the middle of a side
    }
    loops.push(points);
  }
  return loops;
}

// The outline as an SVG path. `inset` keeps it off the cells' borders: {top, bottom, side} in pixels.
export function outlinePath(shape, tile, inset, radius) {
  return traceCorners(shape).map((loop) => {
    const count = loop.length;
    const points = loop.map((point, i) => {
      const before = loop[(i + count - 1) % count];
      const after = loop[(i + 1) % count];
      const horizontal = before[1] === point[1] ? [before, point] : [point, after];
      const vertical = before[1] === point[1] ? [point, after] : [before, point];
      const isTop = horizontal[1][0] > horizontal[0][0];
      const isRight = vertical[1][1] > vertical[0][1];
      return [
        point[0] * tile + (isRight ? -inset.side : inset.side),
        point[1] * tile + (isTop ? inset.top : -inset.bottom),
      ];
    });
    return points.map((point, i) => {
      const toward = (other) => {
        const length = Math.hypot(other[0] - point[0], other[1] - point[1]);
        const share = Math.min(radius, length / 2) / length;
        return `${point[0] + (other[0] - point[0]) * share} ${point[1] + (other[1] - point[1]) * share}`;
      };
      const start = toward(points[(i + count - 1) % count]);
      const end = toward(points[(i + 1) % count]);
      return `${i === 0 ? 'M' : 'L'}${start}Q${point[0]} ${point[1]} ${end}`;
    }).join('') + 'Z';
  }).join('');
}
