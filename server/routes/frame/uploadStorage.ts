import { randomUUID } from 'node:crypto';
import { createWriteStream, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream';
import type { StorageEngine } from 'multer';

/**
 * Writes each uploaded file under a UUID into the folder. The usual write buffer takes one piece from
 * the network per turn of the event loop, and beside a running import an upload would crawl.
 */
export function uploadStorage(folder: string): StorageEngine {
  /** Files that are still open; an upload may be given up before its file is even created. */
  const open = new Map<string, Promise<void>>();
  return {
    _handleFile(_request, file, done) {
      try {
        // Somebody may have cleared it away.
        mkdirSync(folder, { recursive: true });
      } catch (error) {
        return done(error);
      }
      const path = join(folder, randomUUID() + extname(file.originalname));
      const target = createWriteStream(path, { highWaterMark: writeBuffer });
      const closed = new Promise<void>((resolve) => target.once('close', resolve));
      open.set(path, closed);
      void closed.then(() => open.delete(path));
      file.path = path;
      pipeline(file.stream, target, (error) => done(error, { path, size: target.bytesWritten }));
    },
    _removeFile(_request, { path }, done) {
      Promise.resolve(open.get(path))
        .then(() => rm(path, { force: true }))
        .then(() => done(null), done);
    },
  };
}

const writeBuffer = 2 * 1024 * 1024;
