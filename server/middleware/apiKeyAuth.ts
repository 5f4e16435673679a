/*
 * Finds the account of an API key, puts it on the request as `user` and goes on in the name of
 * that caller. A key that is missing, short or unknown gets 401, an inactive account 403 and a
 * failed lookup 500; none of them reaches `next`.
 */
import type { NextFunction, Request, Response } from 'express';
import { asCaller } from '../base/work/caller.ts';
import { findAccountByApiKey } from '../services/accounts/apiKeys.ts';
import { messageOf } from '../utils/errors.ts';

/** An account API key, in the header `X-Api-Key` or the query parameter `api_key`. */
export async function apiKeyAuth(request: Request, response: Response, next: NextFunction): Promise<void> {
  // With `||` an empty header also falls back to the query. A parameter given twice arrives as an
  // array, which the type check below refuses.
  const key = request.get('X-Api-Key') || request.query.api_key;
  if (typeof key !== 'string' || key.length < 20) {
    response.status(401).json({ error: 'API key lipsă sau invalidă. Trimiteți headerul X-Api-Key.' });
    return;
  }
  let account: Awaited<ReturnType<typeof findAccountByApiKey>>;
  try {
    account = await findAccountByApiKey(key);
    if (!account) {
      response.status(401).json({ error: 'API key invalidă.' });
      return;
    }
    if (!account.is_active) {
      response.status(403).json({ error: 'Contul este dezactivat.' });
      return;
    }
  } catch (error) {
    // The reason goes to the log, and the caller hears only a general message.
    console.error('[API Key Auth Error]', messageOf(error));
    response.status(500).json({ error: 'Eroare internă' });
    return;
  }
  request.user = { id: account.id, email: account.email };
  asCaller(account.id, next);
}
