// The marks in a token's corners, which tell its families and its rank without the help of colour.
import { findDrawing } from './icons.mjs';
import { colour, darker, palette } from './palette.mjs';

// The same emblems as on the tokens that unlock the families.
export const kEmblems = {
  bullet: 'bullets', poison: 'poison-bottle', frost: 'snowflake-2', explosive: 'mine-explosion', defend: 'shield',
  connect: 'linked-rings', blood: 'bleeding-heart', wealth: 'cash', nature: 'oak-leaf', heavy: 'weight', mana: 'crystal-wand',
  energy: 'power-lightning', laser: 'laser-precision', guard: 'guards',
};

// The columns of the lowest row that hold a cell.
function bottomCells(shape) {
  return Array.from({ length: shape.width }, (_, x) => x).filter((x) => shape.isFilled(x, shape.height - 1));
}

function drawEmblem(family, x, y) {
  const { body, side } = findDrawing('icon', kEmblems[family]);
  return `<circle cx="${x}" cy="${y}" r="14" fill="${darker(colour(family), 0.15)}" stroke="${palette.plum}" stroke-width="3"/>`
    + `<g transform="translate(${x - 10} ${y - 10}) scale(${20 / side})">${body.replaceAll('currentColor', palette.cream)}</g>`;
}

// Families stand in the lower right corner. Ranks above the first are pips in the lower left one; Unique is one wide pip.
export function drawBadges(shape, tile, rank, families) {
  const cells = bottomCells(shape);
  const y = shape.height * tile - 18;
  const emblems = families.map((family, i) => drawEmblem(family, (cells.at(-1) + 1) * tile - 19 - 24 * i, y - 2)).reverse();
  const [count, reach] = rank === 6 ? [1, 16] : [rank > 1 ? rank : 0, 7];
  const pips = Array.from({ length: count }, (_, i) => `<path d="M${cells[0] * tile + 12 + 12 * i} ${y + 1}l${reach} -9 ${reach} 9 ${-reach} 9Z" `
    + `fill="${colour(`rank${rank}`)}" stroke="${palette.plum}" stroke-width="3" stroke-linejoin="round"/>`);
  return [...pips, ...emblems].join('');
}
