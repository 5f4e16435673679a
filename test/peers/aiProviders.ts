import { startPeer, type Answer, type Asked } from './peer.ts';

/** The six AI providers: the first with an interface of its own, the others with one in common. */
export async function startAiProviders(port?: number) {
  const peer = await startPeer(
    { 'POST /v1/messages': answerMessages, 'POST /chat/completions': answerCompletions },
    port,
  );
  const providers = Object.assign(peer, {
    /** The answer, piece by piece. */
    says: ['Soldul contului 401 este ', '**creditor**, cum trebuie să fie.'],
    /** How many requests the first provider only begins to answer. */
    pauses: 0,
    /** An orderly end of the connection in the middle of the answer. */
    breaksOff: false,
    /** Stops at the limit of length. */
    isCut: false,
    /** An error takes the place of the answer's end. */
    fails: '',
  });
  return providers;

  function answerMessages({ headers, json }: Asked): Answer {
    if (isRefused(headers)) {
      const error = { type: 'authentication_error', message: 'invalid x-api-key' };
      return { status: 401, json: { type: 'error', error } };
    }
    const pauses = providers.pauses > 0;
    if (pauses) providers.pauses -= 1;
    const stop_reason = pauses ? 'pause_turn' : providers.isCut ? 'max_tokens' : 'end_turn';
    const message = {
      id: 'msg_1',
      type: 'message',
      role: 'assistant',
      model: json.model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: { input_tokens: 10, output_tokens: 1 },
    };
    const written = [
      { type: 'message_start', message },
      { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '', citations: null } },
      ...providers.says.map((text) => ({
        type: 'content_block_delta',
        index: 0,
        delta: { type: 'text_delta', text },
      })),
    ];
    const end = providers.fails
      ? [{ type: 'error', error: { type: 'overloaded_error', message: providers.fails } }]
      : [
          { type: 'content_block_stop', index: 0 },
          {
            type: 'message_delta',
            delta: { stop_reason, stop_sequence: null },
            usage: { output_tokens: 20 },
          },
          { type: 'message_stop' },
        ];
    const events = providers.breaksOff ? written : [...written, ...end];
    return stream(events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}`));
  }

  function answerCompletions({ headers }: Asked): Answer {
    if (isRefused(headers)) {
      return { status: 401, json: { error: { message: 'Incorrect API key provided', type: 'invalid' } } };
    }
    const written = providers.says.map((content) => ({ choices: [{ index: 0, delta: { content } }] }));
    const finish_reason = providers.isCut ? 'length' : 'stop';
    const end = providers.fails
      ? { error: { message: providers.fails } }
      : {
          choices: [{ index: 0, delta: {}, finish_reason }],
          usage: { prompt_tokens: 10, completion_tokens: 20 },
        };
    const chunks = providers.breaksOff ? written : [...written, end];
    return stream([...chunks.map((chunk) => `data: ${JSON.stringify(chunk)}`), 'data: [DONE]']);
  }
}

/** Keys that begin like this are not known. */
function isRefused({ authorization }: Asked['headers']): boolean {
  return String(authorization).startsWith('Bearer refused');
}

function stream(events: string[]): Answer {
  return {
    headers: { 'Content-Type': 'text/event-stream' },
    text: events.map((event) => `${event}\n\n`).join(''),
  };
}
