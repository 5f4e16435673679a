/*
 * Calls the storage engine's two methods directly, without multer or a request over HTTP, and
 * looks at what ends up in a real folder. It covers a fast upload, one abandoned at once and one
 * that the disk refuses. The last two compare the folder with its earlier listing, so files that
 * are already there do not matter.
 */
import { mkdirSync, readdirSync, statSync, WriteStream } from 'node:fs';
import { join } from 'node:path';
import { PassThrough, Readable } from 'node:stream';
import { setImmediate as turn } from 'node:timers/promises';
import type { Request } from 'express';
import { expect, it, vi } from 'vitest';
import { testFolder } from '../../../test/setup/environment.ts';
import { uploadStorage } from './uploadStorage.ts';

const folder = join(testFolder, 'stored');
const request = {} as Request;
const uploaded = (stream: Readable) => ({ originalname: 'd406.XML', stream }) as Express.Multer.File;

it('takes many pieces of an upload in one turn of the event loop, into a folder that was cleared away', async () => {
  const piece = Buffer.alloc(64 * 1024);
  let taken = 0;
  const network = new Readable({
    read() {
      // A hundred pieces of 64 KiB make 6,553,600 bytes; the null after them ends the stream.
      this.push(taken < 100 ? piece : null);
      taken += 1;
    },
  });
  const file = uploaded(network);
  const stored = new Promise((resolve) => {
    uploadStorage(folder)._handleFile(request, file, (error, info) => resolve(error ?? info));
  });
  await turn();
  // The write buffer of 2 MiB has room for 32 such pieces, so more than 20 fit before the disk has
  // to keep up.
  expect(taken).toBeGreaterThan(20);
  expect(await stored).toEqual({ path: file.path, size: 100 * piece.length });
  expect(file.path).toMatch(/[0-9a-f-]{36}\.XML$/);
  expect(statSync(file.path).size).toBe(100 * piece.length);
});

it('leaves nothing of an upload that was given up at once', async () => {
  mkdirSync(folder, { recursive: true });
  const storage = uploadStorage(folder);
  const before = readdirSync(folder);
  const file = uploaded(new PassThrough());
  storage._handleFile(request, file, () => undefined);
  // The write stream opens its file asynchronously, so removal has to wait until that stream has
  // closed; otherwise the file could appear after it was removed.
  file.stream.destroy();
  await new Promise((resolve) => storage._removeFile(request, file, resolve));
  expect(readdirSync(folder)).toEqual(before);
});

it('has removed what a full disk refuses before it tells so', async () => {
  mkdirSync(folder, { recursive: true });
  const before = readdirSync(folder);
  const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  const write = vi.spyOn(WriteStream.prototype, '_write').mockImplementation((_piece, _encoding, done) => {
    // Proves that the file existed when the write failed, so the final listing shows a removal.
    expect(readdirSync(folder)).toHaveLength(before.length + 1);
    done(full);
  });
  const left = await new Promise((resolve) => {
    const file = uploaded(Readable.from(['a small file']));
    // Listed inside the callback, because the file must be gone by then and not some time later.
    uploadStorage(folder)._handleFile(request, file, (error) => resolve([error, readdirSync(folder)]));
  });
  write.mockRestore();
  expect(left).toEqual([full, before]);
});
