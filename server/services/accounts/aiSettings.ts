/*
 * Keeps each user's choice of AI provider, model and keys in columns of the users table. Keys are
 * encrypted on saving; reading goes through one row, then either masks the keys for display or
 * decrypts the single key of the chosen provider. Two providers have key columns of their own,
 * while the others share one JSON column, which is therefore read, merged and written back whole.
 * An empty provider is read as anthropic.
 */
import type { AiKey, AiProvider, AiSettings, FurtherAiProvider } from '../../../contract/account.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { changeAccount } from './accounts.ts';
import { encryptSecret, readableSecret } from '../../base/secrets.ts';

/** Which AI provider answers a user, with which model and key. Keys leave the server only masked. */

/** Each has a column of its own; the further providers share one. */
const keyColumns = { anthropic: 'ai_api_key', openai: 'openai_api_key' } as const;
/**
 * `satisfies` checks the names against the contract, while the wider string type lets `includes`
 * take any text from a request.
 */
const furtherProviders: readonly string[] = [
  'glm',
  'minimax',
  'deepseek',
  'gemini',
] satisfies FurtherAiProvider[];

/** As a request names them; what is undefined stays as it is. */
export interface AiChange {
  provider?: unknown;
  model?: unknown;
  anthropicKey?: unknown;
  openaiKey?: unknown;
  /** Of the further provider that `provider` names. */
  key?: unknown;
}

export async function readAiSettings(userId: number): Promise<AiSettings> {
  const row = await readRow(userId);
  const extra = furtherKeys(row.ai_extra_keys);
  return {
    provider: row.ai_provider || 'anthropic',
    model: row.ai_model,
    anthropic: shown(row.ai_api_key),
    openai: shown(row.openai_api_key),
    extra: {
      glm: shown(extra.glm),
      minimax: shown(extra.minimax),
      deepseek: shown(extra.deepseek),
      gemini: shown(extra.gemini),
    },
    serverKeys: (['anthropic', 'openai'] as const).filter((provider) => settings.aiKeys[provider]),
  };
}

/** Who answers the user, with the key to them in clear; it goes to that provider and nowhere else. */
export async function readAiAccount(userId: number) {
  const row = await readRow(userId);
  const provider = row.ai_provider || 'anthropic';
  // The chosen provider decides where the key lies: a column of its own, or an entry in the shared
  // JSON, which is undefined when none was saved.
  const stored =
    provider === 'anthropic' || provider === 'openai'
      ? row[keyColumns[provider]]
      : furtherKeys(row.ai_extra_keys)[provider];
  return { provider, model: row.ai_model || null, userApiKey: readableKey(stored) };
}

/** All of the change or, when one value is refused, nothing. */
export async function saveAiSettings(userId: number, change: AiChange): Promise<void> {
  // Null counts as an empty provider, which passes the check below.
  const provider = change.provider ?? '';
  const isFurther = furtherProviders.includes(textOf(provider));
  // hasOwn and not `in`, since inherited names such as toString would otherwise pass for
  // providers.
  if (provider !== '' && !isFurther && !Object.hasOwn(keyColumns, textOf(provider))) {
    throw new Refusal(400, 'Provider invalid');
  }
  // All three keys are checked before anything is written, so a refusal leaves the row as it was.
  const anthropicKey = trimmedKey(change.anthropicKey, 'Cheie API Anthropic invalidă');
  const openaiKey = trimmedKey(change.openaiKey, 'Cheie API OpenAI invalidă');
  // This key needs a further provider in the same change: sent with `openai`, or with no provider,
  // it is refused even if its length is right.
  const key = trimmedKey(change.key, 'Cheie API invalidă pentru provider.', isFurther);

  const columns: Record<string, Value> = {};
  if (change.provider !== undefined) columns.ai_provider = textOf(provider);
  // An empty model is stored as null, which clears the choice; an undefined one leaves the column
  // out of the update.
  if (change.model !== undefined) columns.ai_model = textOf(change.model) || null;
  if (anthropicKey) columns.ai_api_key = encryptSecret(anthropicKey);
  if (openaiKey) columns.openai_api_key = encryptSecret(openaiKey);
  if (key) {
    // The other entries are carried over still encrypted; only the one of this provider is
    // replaced or added.
    const stored = furtherKeys((await readRow(userId)).ai_extra_keys);
    columns.ai_extra_keys = JSON.stringify({ ...stored, [textOf(provider)]: encryptSecret(key) });
  }
  // With no columns, the update would have an empty SET list, which is not valid SQL.
  if (Object.keys(columns).length > 0) await changeAccount(userId, columns);
}

/** The choice of provider and model stays. */
export async function clearAiKey(userId: number, provider: string): Promise<void> {
  if (provider === 'anthropic' || provider === 'openai') {
    await changeAccount(userId, { [keyColumns[provider]]: null });
  } else if (furtherProviders.includes(provider)) {
    // Drops the one entry and keeps the rest. Removing the last one stores `{}`, which reads as no
    // keys.
    const { [provider]: _, ...others } = furtherKeys((await readRow(userId)).ai_extra_keys);
    await changeAccount(userId, { ai_extra_keys: JSON.stringify(others) });
  } else throw new Refusal(400, 'Provider invalid');
}

/**
 * Undefined means unchanged and gives null. Any other value must have 10 to 500 characters after
 * trimming, so an empty string is refused and does not remove a key; clearAiKey does that.
 */
function trimmedKey(value: unknown, refusal: string, isExpected = true): string | null {
  if (value === undefined) return null;
  const key = textOf(value).trim();
  if (!isExpected || key.length < 10 || key.length > 500) throw new Refusal(400, refusal);
  return key;
}

function shown(encrypted: string | null | undefined): AiKey {
  // hasKey looks at the stored value, the mask at the decrypted one: a stored key that readableKey
  // answers with null shows as present with an empty mask.
  return { hasKey: Boolean(encrypted), masked: maskKey(readableKey(encrypted)) };
}

function readableKey(encrypted: string | null | undefined): string | null {
  return readableSecret(encrypted, '[AI] Failed to decrypt key:');
}

/**
 * A key of 40 characters shows its first 10 and last 4. The dots are sixteen whatever the length,
 * so the mask does not tell how long the key is.
 */
function maskKey(key: string | null): string {
  return key ? `${key.slice(0, 10)}${'•'.repeat(16)}${key.slice(-4)}` : '';
}

interface AiRow {
  ai_provider: AiProvider | '' | null;
  ai_model: string | null;
  ai_api_key: string | null;
  openai_api_key: string | null;
  ai_extra_keys: string | null;
}

async function readRow(userId: number): Promise<AiRow> {
  const row = await getDatabase().get<AiRow>(
    'SELECT ai_provider, ai_model, ai_api_key, openai_api_key, ai_extra_keys FROM users WHERE id = ?',
    [userId],
  );
  // A missing user is refused here, so callers can rely on having a row.
  if (!row) throw new Refusal(404, 'Utilizator negăsit');
  return row;
}

/** From provider to its encrypted key. */
function furtherKeys(json: string | null): Partial<Record<string, string>> {
  try {
    // A null or empty column is parsed as `{}` and gives no keys.
    const stored = Object.entries(recordOf(JSON.parse(json || '{}')));
    return Object.fromEntries(stored.map(([provider, key]) => [provider, textOf(key)]));
  } catch {
    // Text that is not valid JSON counts as no keys, so the settings can still be read.
    return {};
  }
}
