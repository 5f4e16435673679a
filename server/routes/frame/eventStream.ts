/*
 * Turns work into a reply writer that sends the headers first, passes each event on as JSON, and
 * ends the reply once the work is done.
 */
import type { EventStream } from '../../../contract/replies.ts';
import { isNoPage } from '../../utils/eventLoop.ts';
import { replyValue } from '../../utils/replies.ts';
import type { ReplyWriter } from './routes.ts';

/** Sends server-sent events for as long as the work lasts; `left` tells it that the reader has gone. */
export function eventStream<Event>(
  work: (send: (event: Event) => void, left: AbortSignal) => void | Promise<void>,
): ReplyWriter<EventStream<Event>> {
  return async (response) => {
    // No idle timeout, since the stream may be quiet for long.
    response.req.socket.setTimeout(0);
    response.req.socket.setKeepAlive(true);
    response.writeHead(200, {
      'Content-Type': 'text/event-stream',
      Connection: 'keep-alive',
      'X-Accel-Buffering': 'no',
    });
    response.flushHeaders();
    isNoPage(response.req);

    const reader = new AbortController();
    response.on('close', () => reader.abort());
    const write = (text: string) => {
      // Events sent after the reader has gone are dropped.
      if (!reader.signal.aborted) response.write(`${text}\n\n`);
    };
    // A line that begins with a colon is a comment to event-stream readers, so it only keeps the
    // connection busy.
    const heartbeat = setInterval(() => write(': heartbeat'), 15_000);
    try {
      await work((event) => write(`data: ${JSON.stringify(event, replyValue)}`), reader.signal);
    } finally {
      clearInterval(heartbeat);
    }
    response.end();
  };
}
