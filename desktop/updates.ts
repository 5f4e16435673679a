import { createHash, verify } from 'node:crypto';
import { createReadStream, createWriteStream, rmSync } from 'node:fs';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { messageOf } from '../server/utils/errors.ts';

/** What `latest.json` tells of the newest version, beside the signature. */
export interface Release {
  version: string;
  /** Such as "2026-04-30". */
  date: string;
  notes: string;
  /** The installer's name, beside `latest.json`. */
  file: string;
  sha512: string;
}

export interface UpdaterOptions {
  /** The folder of `latest.json`. */
  feed: string;
  /** The public key that releases are signed for. */
  key: string;
  /** The version that runs. */
  version: string;
  /** Where the installer is kept until the program ends. */
  installer: string;
  tell: (channel: string, detail?: unknown) => void;
}

export type Updater = ReturnType<typeof openUpdater>;

/** Finds, fetches and hands over newer versions: whoever answers for the feed can offer only what was signed. */
export function openUpdater({ feed, key, version, installer, tell }: UpdaterOptions) {
  let offered: Release | null = null;
  let fetched: Release | null = null;
  let fetching = false;
  discard();

  return {
    /** A program that starts without the internet is no failure: only who has asked hears of one. */
    async check(isAsked = true): Promise<void> {
      if (fetching) return;
      try {
        const release = readRelease(await (await ask('latest.json', 30_000)).text(), key);
        offered = isNewer(release.version, version) ? release : null;
        if (!offered) tell('updater:not-available');
        else if (fetched?.sha512 === offered.sha512) tell('updater:downloaded', { version: offered.version });
        else {
          const { date, notes } = offered;
          tell('updater:available', { version: offered.version, releaseDate: date, releaseNotes: notes });
        }
      } catch (error) {
        if (isAsked) tell('updater:error', messageOf(error));
        else console.error('[Actualizare]', messageOf(error));
      }
    },

    async download(): Promise<void> {
      const release = offered;
      if (!release || fetching) return;
      fetching = true;
      fetched = null;
      try {
        await fetchInstaller(release);
        fetched = release;
        tell('updater:downloaded', { version: release.version });
      } catch (error) {
        discard();
        tell('updater:error', messageOf(error));
      } finally {
        fetching = false;
      }
    },

    /** The installer to run now that the program ends; null when there is none, or no longer the signed one. */
    async ready(): Promise<string | null> {
      if (!fetched) return null;
      const digest = createHash('sha512');
      try {
        await pipeline(createReadStream(installer), digest);
      } catch (error) {
        console.error('[Actualizare]', messageOf(error));
        return null;
      }
      return digest.digest('hex') === fetched.sha512 ? installer : null;
    },
  };

  async function fetchInstaller({ file, sha512 }: Release): Promise<void> {
    const reply = await ask(file, 3_600_000);
    const total = Number(reply.headers.get('content-length') ?? 0);
    const digest = createHash('sha512');
    let transferred = 0;
    let told = -1;
    const count = new Transform({
      transform(part: Buffer, _encoding, done) {
        digest.update(part);
        transferred += part.length;
        const percent = total ? Math.min(100, Math.round((transferred / total) * 100)) : 0;
        if (percent !== told) tell('updater:progress', { percent, transferred, total });
        told = percent;
        done(null, part);
      },
    });
    await pipeline(
      Readable.fromWeb(reply.body as Parameters<typeof Readable.fromWeb>[0]),
      count,
      createWriteStream(installer, { mode: 0o600 }),
    );
    if (digest.digest('hex') !== sha512) throw new Error('Actualizarea descărcată nu este cea semnată.');
  }

  async function ask(file: string, patience: number): Promise<Response> {
    const reply = await fetch(`${feed}/${file}`, { signal: AbortSignal.timeout(patience) });
    if (!reply.ok || !reply.body) throw new Error(`Serverul de actualizări a răspuns cu ${reply.status}.`);
    return reply;
  }

  /** An installer that has just started this version may still be open: the next start removes it. */
  function discard(): void {
    try {
      rmSync(installer, { force: true });
    } catch (error) {
      console.error('[Actualizare]', messageOf(error));
    }
  }
}

/** The release that `latest.json` describes, when the holder of the private key has signed all of it. */
export function readRelease(text: string, key: string): Release {
  const { signature, ...release } = JSON.parse(text) as Release & { signature?: unknown };
  const isSigned =
    typeof signature === 'string' &&
    verify(null, signedContent(release), key, Buffer.from(signature, 'base64'));
  if (!isSigned) throw new Error('Actualizarea nu are o semnătură valabilă.');
  if (!/^[\w-][\w.-]*$/.test(release.file)) throw new Error('Actualizarea are un nume de fișier nepermis.');
  return release;
}

/** What the signature covers. */
export function signedContent({ version, date, notes, file, sha512 }: Release): Buffer {
  return Buffer.from(JSON.stringify([version, date, notes, file, sha512]));
}

/** Versions have three numbers; anything else is never newer. */
export function isNewer(version: string, than: string): boolean {
  const [ours, theirs] = [than, version].map((text) =>
    /^(\d+)\.(\d+)\.(\d+)$/.exec(text)?.slice(1).map(Number),
  );
  if (!ours || !theirs) return false;
  const differs = theirs.findIndex((number, place) => number !== ours[place]);
  return differs >= 0 && theirs[differs]! > ours[differs]!;
}
