import { turnOfEventLoop } from '../../utils/eventLoop.ts';

/** The text of many bytes: others have their turn while it is decoded. */
export async function decodedInTurns(bytes: Uint8Array, decoder = new TextDecoder()): Promise<string> {
  let text = '';
  for (let start = 0; start < bytes.length; start += bytesInOneGo) {
    text += decoder.decode(bytes.subarray(start, start + bytesInOneGo), { stream: true });
    await turnOfEventLoop();
  }
  return text + decoder.decode();
}

const bytesInOneGo = 500_000;
