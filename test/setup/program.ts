/*
 * Lets a test use the HTTP API with a key made for one account. Requests from `send` and `follow`
 * go through `ask`, which adds the key, counts the calls to vary the sender's address and parses
 * the reply as JSON.
 */
import type { JobResult } from '../../contract/externalApi.ts';
import { makeApiKey } from '../../server/services/accounts/apiKeys.ts';
import type { UploadedFile } from './uploads.ts';

/** A program that asks the API with the key of an account. */
export async function programOf(userId: number, baseAddress: () => string) {
  const key = await makeApiKey(userId);
  let calls = 0;

  async function ask(path: string, options: RequestInit = {}) {
    calls += 1;
    const headers = {
      'X-Api-Key': key,
      // No rate limit adds the tests up.
      'X-Forwarded-For': `10.${userId}.0.${calls % 250}`,
      ...(options.headers as Record<string, string>),
    };
    const reply = await fetch(path.startsWith('http') ? path : baseAddress() + path, { ...options, headers });
    return { status: reply.status, body: (await reply.json()) as Record<string, unknown> };
  }

  return {
    key,
    ask,
    send(path: string, field: string, ...files: UploadedFile[]) {
      const body = new FormData();
      for (const { name, content } of files) body.append(field, new Blob([content]), name);
      // No content type is set here: fetch writes it itself, with the boundary that separates the
      // form's parts.
      return ask(path, { method: 'POST', body });
    },
    /** Asks until the job has ended. */
    async follow(jobId: unknown): Promise<JobResult> {
      // The loop has no limit of its own, so a job that never ends runs into the test's timeout.
      for (;;) {
        const { status, body } = await ask(`/api/v1/job/${String(jobId)}`);
        if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
        if (body.status === 'finalizat') return body as unknown as JobResult;
        await new Promise((resolve) => setTimeout(resolve, 200));
      }
    },
  };
}
