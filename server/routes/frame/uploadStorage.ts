import { randomUUID } from 'node:crypto';
import { createWriteStream, mkdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream';
import type { StorageEngine } from 'multer';
import { removeUploads } from '../../base/files/heldUploads.ts';

/**
 * Writes each uploaded file under a UUID into the folder. The usual write buffer takes one piece from
 * the network per turn of the event loop, and beside a running import an upload would crawl.
 */
export function uploadStorage(folder: string): StorageEngine {
  /** Files that are still open; an upload may be given up before its file is even created. */
  const open = new Map<string, Promise<void>>();
  const remove = async (path: string) => {
    await open.get(path);
    await removeUploads([{ path }]);
  };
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
      pipeline(file.stream, target, (error) => {
        if (!error) return done(null, { path, size: target.bytesWritten });
        // What a full disk has taken of it would be its last free bytes.
        void remove(path).then(() => done(error));
      });
    },
    _removeFile(_request, { path }, done) {
      void remove(path).then(() => done(null));
    },
  };
}

const writeBuffer = 2 * 1024 * 1024;
