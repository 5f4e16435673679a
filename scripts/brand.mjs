// The look that the pages, mails and reports share: every picture from its SVG, and the report fonts.
import { Resvg } from '@resvg/resvg-js';
import { createFont } from 'fonteditor-core';
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const home = dirname(import.meta.dirname);

/** `ink` colours the word, `ground` fills what the drawing leaves open, `view` is the part of the plane that is shown. */
const pictures = [
  { from: 'logo.svg', to: 'server/templates/brand/logo-onlight.png', width: 1140 },
  { from: 'logo.svg', to: 'server/templates/brand/logo-ondark-og.png', width: 1140, ink: '#f8fafc' },
  { from: 'logo-white.svg', to: 'server/templates/brand/logo-white.png', width: 1140 },
  { from: 'logo-white.svg', to: 'landing/logo-email.png', width: 600 },
  // What networks show of a shared link: 1200 × 630, on a ground of its own.
  {
    from: 'logo-white.svg',
    to: 'landing/share.png',
    width: 1200,
    ground: '#2563eb',
    view: '-36.6 -32.07 183.1 96.13',
  },
  ...['landing', 'client/public'].flatMap((site) => [
    { from: 'sign.svg', to: `${site}/favicon-32.png`, width: 32 },
    // Phones round the corners themselves.
    { from: 'sign.svg', to: `${site}/apple-touch-icon.png`, width: 180, ground: '#2563eb' },
  ]),
];

const copies = [
  { from: 'brand/logo.svg', to: 'landing/logo.svg' },
  { from: 'brand/sign.svg', to: 'landing/favicon.svg' },
  { from: 'brand/sign.svg', to: 'client/public/favicon-cv.svg' },
  // The fonts go with the installers, and their licences with them.
  { from: 'node_modules/@expo-google-fonts/arimo/LICENSE_FONT', to: 'server/fonts/LICENSE-Arimo' },
  { from: 'node_modules/dejavu-fonts-ttf/LICENSE', to: 'server/fonts/LICENSE-DejaVu' },
];

const fonts = [
  { face: '400Regular/Arimo_400Regular', signs: 'DejaVuSans', to: 'arial' },
  { face: '700Bold/Arimo_700Bold', signs: 'DejaVuSans-Bold', to: 'arialbd' },
  { face: '400Regular_Italic/Arimo_400Regular_Italic', signs: 'DejaVuSans', to: 'ariali' },
];

/** The signs that reports print and the text face lacks, each with the sign whose drawing it takes. */
const signs = { ...same('✓✗✕✔✖⚠☰↻★▾▸'), '✅': '✔', '❌': '✖', '✨': '✦' };

for (const { from, to, width, ink, ground, view } of pictures) {
  const whole = readFileSync(join(home, 'brand', from), 'utf8');
  const drawing = view ? whole.replace(/viewBox="[^"]*"/, `viewBox="${view}"`) : whole;
  const picture = new Resvg(ink ? drawing.replaceAll('currentColor', ink) : drawing, {
    fitTo: { mode: 'width', value: width },
    background: ground,
    font: { loadSystemFonts: false },
  });
  writeFileSync(placeFor(to), picture.render().asPng());
}
for (const { from, to } of copies) copyFileSync(join(home, from), placeFor(to));
for (const { face, signs: source, to } of fonts) {
  const text = readFont(`@expo-google-fonts/arimo/${face}.ttf`);
  addSigns(text.get(), readFont(`dejavu-fonts-ttf/ttf/${source}.ttf`).get());
  writeFileSync(
    placeFor(`server/fonts/${to}.ttf`),
    text.write({ type: 'ttf', kerning: true, toBuffer: true }),
  );
}

function same(drawn) {
  return Object.fromEntries([...drawn].map((sign) => [sign, sign]));
}

/** Both faces have 2048 units to the em, so an outline fits as it is. */
function addSigns(text, source) {
  for (const [sign, drawnAs] of Object.entries(signs)) {
    const glyph = source.glyf[source.cmap[drawnAs.codePointAt(0)]];
    text.glyf.push({ ...glyph, unicode: [sign.codePointAt(0)] });
  }
}

function readFont(path) {
  return createFont(readFileSync(join(home, 'node_modules', path)), { type: 'ttf', kerning: true });
}

function placeFor(path) {
  const place = join(home, path);
  mkdirSync(dirname(place), { recursive: true });
  return place;
}
