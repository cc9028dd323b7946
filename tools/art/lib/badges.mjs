// The marks in a token's corners, which tell its families and its rank without the help of colour.
import { drawEmblem } from './families.mjs';
import { colour, darker, lighter, palette } from './palette.mjs';

// The columns of the lowest row that hold a cell.
function bottomCells(shape) {
  return Array.from({ length: shape.width }, (_, x) => x).filter((x) => shape.isFilled(x, shape.height - 1));
}

function drawBadge(family, x, y) {
  return `<circle cx="${x}" cy="${y}" r="18" fill="${darker(colour(family), 0.4)}" stroke="${palette.plum}" stroke-width="3"/>`
    + `<g transform="translate(${x} ${y}) scale(1.1)">${drawEmblem(family, palette.cream)}</g>`;
}

// Families stand in the lower right corner. Ranks above the first are pips in the lower left one; Unique is one wide pip.
export function drawBadges(shape, tile, rank, families) {
  const cells = bottomCells(shape);
  const y = shape.height * tile - 18;
  // On a single cell a second badge would cover the pips, so it stands above the first.
  const [left, up] = cells.length > 1 ? [34, 0] : [0, 34];
  const emblems = families.map((family, i) => drawBadge(family, (cells.at(-1) + 1) * tile - 21 - left * i, y - 2 - up * i)).reverse();
  const [count, reach] = rank === 6 ? [1, 20] : [rank > 1 ? rank : 0, 8];
  const pips = Array.from({ length: count }, (_, i) => `<path d="M${cells[0] * tile + 10 + 15 * i} ${y + 1}l${reach} -11 ${reach} 11 ${-reach} 11Z" `
    + `fill="${lighter(colour(`rank${rank}`), 0.3)}" stroke="${palette.plum}" stroke-width="3" stroke-linejoin="round"/>`);
  return [...pips, ...emblems].join('');
}
