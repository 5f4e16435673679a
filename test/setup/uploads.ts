/*
 * Uploads files over HTTP with a user's token and collects the progress events of the import that
 * results. `run` joins the two steps: `send` gives the import's id, and `follow` reads that
 * import's stream until the server ends it.
 */
import type { ProgressEvent, UploadStarted } from '../../contract/uploads.ts';

export interface UploadedFile {
  name: string;
  content: string | Uint8Array<ArrayBuffer>;
}

/** Uploads files as the page does, and follows the run on its progress stream. */
export function uploadsTo(base: string, token: string) {
  async function send(path: string, field: string, ...files: UploadedFile[]) {
    const form = new FormData();
    for (const { name, content } of files) form.append(field, new Blob([content]), name);
    const reply = await fetch(base + path, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}` },
      body: form,
    });
    // Refusals are returned, not thrown, so that a test can look at them; `run` is the one that
    // throws.
    return { status: reply.status, body: (await reply.json()) as unknown };
  }

  /** Every event up to the end of the stream; `onEvent` hears them as they come. */
  async function follow(
    importId: number,
    onEvent?: (event: ProgressEvent) => void,
  ): Promise<ProgressEvent[]> {
    const reply = await fetch(`${base}/api/upload/progress/${importId}?token=${token}`);
    if (!reply.ok || !reply.body) throw new Error(`The progress stream answered ${reply.status}`);
    const events: ProgressEvent[] = [];
    let text = '';
    for await (const piece of reply.body.pipeThrough(new TextDecoderStream())) {
      // A piece may end in the middle of an event. From `data: 1`, a blank line and `da`, the
      // first part is a whole frame, while `da` waits in `text` for the next piece.
      const frames = (text + piece).split('\n\n');
      text = frames.pop() ?? '';
      // Frames without this prefix, such as a stream's comments, are skipped.
      for (const frame of frames.filter((one) => one.startsWith('data: '))) {
        const event = JSON.parse(frame.slice('data: '.length)) as ProgressEvent;
        events.push(event);
        onEvent?.(event);
      }
    }
    return events;
  }

  /** Sends the files and answers the run's last event. */
  async function run(path: string, field: string, ...files: UploadedFile[]): Promise<ProgressEvent> {
    const { status, body } = await send(path, field, ...files);
    if (status !== 200) throw new Error(`Refused with ${status}: ${JSON.stringify(body)}`);
    const events = await follow((body as UploadStarted).importId);
    // Undefined when the stream ended without a single event.
    const last = events.at(-1);
    if (!last) throw new Error('The run told nothing');
    return last;
  }

  return { send, follow, run };
}
