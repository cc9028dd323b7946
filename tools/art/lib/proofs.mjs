// Proofs: the pictures that a player must tell apart, at the size at which they are played, and again as
// somebody sees them who can't tell red from green.
const kWidth = 1600;
const kShrink = 0.5; // a tile of 128 pixels is about 64 on the screen
const kGap = 6;
const kCaption = 12;

const kProofs = {
  towers: { ground: '#d6c294', folders: ['Sprites/Towers'] },
  genes: { ground: '#d6c294', folders: ['Sprites/Genes'] },
  skills: { ground: '#46355a', folders: ['Sprites/Skills', 'Sprites/SkillBonds', 'Sprites/WeaponSkills'] },
  enemies: { ground: '#d6c294', folders: ['Sprites/Enemies', 'Sprites/People'] },
  obstacles: { ground: '#d6c294', folders: ['Sprites/Obstacles', 'Sprites/Scenery'] },
  bullets: { ground: '#d6c294', folders: ['Sprites/Bullets', 'Sprites/Hits'] },
};

// Full deuteranopia in linear light, after Machado, Oliveira and Fernandes (2009).
const kRedGreenBlind = '0.367322 0.860646 -0.227968 0 0  0.280085 0.672501 0.047413 0 0  -0.01182 0.04294 0.968881 0 0  0 0 0 1 0';

function layOut(pictures, pngOf, ink) {
  let [x, y, rowHeight] = [kGap, kGap, 0];
  let body = '';
  for (const picture of pictures) {
    const [width, height] = [picture.width * kShrink, picture.height * kShrink];
    const room = Math.max(width, 64);
    if (x + room > kWidth) [x, y, rowHeight] = [kGap, y + rowHeight + kCaption + kGap, 0];
    const title = picture.name.slice(picture.name.lastIndexOf('/') + 1).replace(/^[A-Z]+_/, '').slice(0, room / 5.8);
    body += `<image x="${x}" y="${y}" width="${width}" height="${height}" href="data:image/png;base64,${pngOf(picture).toString('base64')}"/>`
      + `<text x="${x}" y="${y + height + 9}" font-family="DejaVu Sans" font-size="9" fill="${ink}">${title}</text>`;
    x += room + kGap;
    rowHeight = Math.max(rowHeight, height);
  }
  return { body, height: Math.ceil(y + rowHeight + kCaption + kGap) };
}

// Pairs of a file's name and its drawing.
export function* drawProofs(pictures, pngOf) {
  for (const [name, { ground, folders }] of Object.entries(kProofs)) {
    const members = pictures
      .filter((picture) => folders.includes(picture.name.slice(0, picture.name.lastIndexOf('/'))))
      .sort((a, b) => Math.round(a.height / 128) - Math.round(b.height / 128));
    const { body, height } = layOut(members, pngOf, name === 'skills' ? '#fff8e7' : '#2a1f33');
    const page = (attributes) => `<svg xmlns="http://www.w3.org/2000/svg" width="${kWidth}" height="${height}">`
      + `<filter id="blind" x="0" y="0" width="1" height="1"><feColorMatrix values="${kRedGreenBlind}"/></filter>`
      + `<g ${attributes}><rect width="${kWidth}" height="${height}" fill="${ground}"/>${body}</g></svg>`;
    yield [`${name}.png`, page('')];
    yield [`${name}_red_green_blind.png`, page('filter="url(#blind)"')];
  }
}
