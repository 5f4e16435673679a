/*
 * Turns screenshots into raw pixels, compares two of them, and writes one as a small PNG with a
 * palette. The browser does the decoding in `pixelsOf`; its result feeds both `lookAlike` and
 * `smallPng`. The writer groups similar colours, picks up to 256 of them, replaces each pixel by
 * the number of its nearest entry and wraps the rows in PNG chunks.
 */
import { crc32, deflateSync } from 'node:zlib';
import type { Browser } from 'playwright-core';

interface Pixels {
  width: number;
  height: number;
  /** Four bytes each: red, green, blue and the one that says how solid it is. */
  data: Buffer;
}

/** What a browser makes of a picture. */
export async function pixelsOf(browser: Browser, picture: Buffer): Promise<Pixels> {
  const page = await browser.newPage();
  // The code goes to the page as a string, and the bytes come back as base64 because the result
  // must be serializable. They are turned into characters 32768 at a time, since spreading a whole
  // picture into one call would exceed the limit on arguments.
  const { width, height, data } = await page.evaluate<{
    width: number;
    height: number;
    data: string;
  }>(`(async () => {
    const reply = await fetch('data:image/png;base64,${picture.toString('base64')}');
    const image = await createImageBitmap(await reply.blob());
    const { width, height } = image;
    const context = new OffscreenCanvas(width, height).getContext('2d');
    context.drawImage(image, 0, 0);
    const bytes = new Uint8Array(context.getImageData(0, 0, width, height).data.buffer);
    const parts = [];
    for (let at = 0; at < bytes.length; at += 32768) parts.push(String.fromCharCode(...bytes.subarray(at, at + 32768)));
    return { width, height, data: btoa(parts.join('')) };
  })()`);
  await page.close();
  return { width, height, data: Buffer.from(data, 'base64') };
}

/** Of what is seen much, and of what nothing similar stands for yet: the one blue sign of a page stays blue. */
function choosePalette(colours: { count: number; colour: Buffer }[]): Buffer {
  const open = colours.map((one) => ({ ...one, distance: Infinity }));
  const chosen: Buffer[] = [];
  while (chosen.length < 256) {
    // The cap of 262144 lies above the largest possible distance, 3 × 255² = 195075. It matters in
    // the first round, when all distances are Infinity: uncapped, all weights would be equal, but
    // so the most frequent colour wins.
    const weigh = ({ count, distance }: (typeof open)[number]) => count * Math.min(distance, 2 ** 18);
    const next = open.reduce((best, one) => (weigh(one) > weigh(best) ? one : best));
    // The heaviest weight is then 0, so each colour is already in the palette, which may end up
    // shorter than 256.
    if (next.distance === 0) break;
    chosen.push(next.colour);
    // A colour's distance is that to its closest chosen one, so it can only shrink, and a chosen
    // colour drops to 0 and is not taken twice.
    for (const one of open) one.distance = Math.min(one.distance, distanceOf(one.colour, next.colour));
  }
  return Buffer.concat(chosen);
}

/**
 * Squared, which is enough for comparing; `at` is where the other colour starts in a longer
 * buffer. (10, 0, 0) and (13, 4, 0) are 9 + 16 = 25 apart.
 */
function distanceOf(one: Uint8Array, other: Uint8Array, at = 0): number {
  return (one[0]! - other[at]!) ** 2 + (one[1]! - other[at + 1]!) ** 2 + (one[2]! - other[at + 2]!) ** 2;
}

/** Whether nobody could tell them apart. */
export function lookAlike(one: Pixels, other: Pixels): boolean {
  if (one.width !== other.width || one.height !== other.height) return false;
  let different = 0;
  // Counts bytes, not pixels: one that goes from black to white counts three times, so ten of
  // these make 30 and the pictures differ.
  for (let at = 0; at < one.data.length; at += 1) {
    if (Math.abs(one.data[at]! - other.data[at]!) > 40) different += 1;
  }
  return different < 30;
}

/** As a PNG of at most 256 colours, half as large as the browser's: pages have few. */
export function smallPng({ width, height, data }: Pixels): Buffer {
  // Keeps the upper six bits of red, green and blue as one number and ignores solidity. (255, 128,
  // 3) becomes 63, 32 and 0, hence 63 × 4096 + 32 × 64 = 260096, the same as for (252, 130, 0).
  const coarse = (at: number) =>
    ((data[at]! >> 2) << 12) | ((data[at + 1]! >> 2) << 6) | (data[at + 2]! >> 2);
  // `first` is where a group's first pixel lies; its exact colour stands for the whole group.
  const uses = new Map<number, { count: number; first: number }>();
  for (let at = 0; at < data.length; at += 4) {
    const colour = uses.get(coarse(at));
    if (colour) colour.count += 1;
    else uses.set(coarse(at), { count: 1, first: at });
  }
  const palette = choosePalette(
    [...uses.values()].map(({ count, first }) => ({ count, colour: data.subarray(first, first + 3) })),
  );
  const nearest = (at: number) => {
    const colour = data.subarray(at, at + 3);
    let best = 0;
    let least = Infinity;
    for (let entry = 0; entry < palette.length; entry += 3) {
      const distance = distanceOf(colour, palette, entry);
      if (distance < least) [best, least] = [entry / 3, distance];
    }
    return best;
  };
  // The search through the palette runs once for each group, not for each pixel.
  const known = new Map<number, number>();
  // Each row starts with one byte for its filter, left at 0 for none, hence `width + 1`. With a
  // width of 3, the pixel x = 2 of row y = 1 goes to 4 + 1 + 2 = 7.
  const rows = Buffer.alloc((width + 1) * height);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const at = (y * width + x) * 4;
      const colour = coarse(at);
      if (!known.has(colour)) known.set(colour, nearest(at));
      rows[y * (width + 1) + 1 + x] = known.get(colour)!;
    }
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Eight bits a pixel and colour type 3, which means numbers into a palette. The last three bytes
  // stay 0: usual compression and filtering, no interlacing.
  header.set([8, 3], 8);
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    ...[chunk('IHDR', header), chunk('PLTE', palette), chunk('IDAT', deflateSync(rows, { level: 9 }))],
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(name: string, content: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(name, 'latin1'), content]);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(content.length);
  const sum = Buffer.alloc(4);
  // The checksum covers name and content, while the length counts the content alone.
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, sum]);
}
