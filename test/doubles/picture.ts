// The picture that the stand-in for the model returns for every prompt: an evening sky, as PNG.

import { crc32, deflateSync } from 'node:zlib';

const WIDTH = 480;
const HEIGHT = 270;

function chunk(name: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(name), data]);
  const [size, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  size.writeUInt32BE(data.length);
  sum.writeUInt32BE(crc32(body));
  return Buffer.concat([size, body, sum]);
}

function draw(): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(WIDTH);
  header.writeUInt32BE(HEIGHT, 4);
  // Eight bits each for red, green and blue.
  header.set([8, 2], 8);
  const rows = Array.from({ length: HEIGHT }, (_, y) => {
    const height = y / HEIGHT;
    const pixels = Array.from({ length: WIDTH }, (_, x) => {
      const isSun = Math.hypot(x - WIDTH * 0.7, y - HEIGHT * 0.62) < 34;
      return isSun ? [255, 236, 190] : [40 + 200 * height, 60 + 90 * height, 130 - 20 * height];
    });
    return [0, ...pixels.flat()];
  });
  return Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.from(rows.flat()))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

export const PICTURE = draw();
