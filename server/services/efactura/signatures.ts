import { reconnectText, type Signature } from '../../../contract/efactura.ts';
import { decryptToken, encryptToken } from '../../base/secrets.ts';
import { singleRuns } from '../../base/work/singleRuns.ts';
import { tryLater } from '../../base/work/laterTries.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { cutText } from '../../utils/cutText.ts';
import { messageOf } from '../../utils/errors.ts';
import { placeholders } from '../../utils/lists.ts';
import { asRecord } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { RefusedToken } from './anafMessages.ts';
import { exchangeCode, RefusedGrant, renewTokens, type TokenAnswer } from './authorisation.ts';
import { decodeJwtPayload, extractCertInfo, type CertificateIdentity } from './certificate.ts';

/**
 * The signatures of a user: each holds the tokens that the tax authority issued to one certificate, and opens the
 * companies on which its holder has rights.
 */

/** By age: the first one serves companies that have none of their own. */
export async function getConturi(userId: number): Promise<Signature[]> {
  const rows = await signaturesOf(userId);
  return Promise.all(rows.map(shown));
}

/** `contId` names the signature to authorise again, `label` a new one. */
export interface Wanted {
  contId?: number | null;
  label?: string | null;
}

/** Stores what the tax authority gives for the code of a sign-in; gives the signature's id. */
export async function exchangeCodeAndSave(
  userId: number,
  code: string,
  wanted: Wanted = {},
): Promise<number> {
  return saveTokens(userId, await exchangeCode(code), wanted);
}

/** Gives a request the signature's token, and a new one where the tax authority has ended that before its time. */
export type Access = <T>(request: (token: string) => Promise<T>) => Promise<T>;

/** For one run, in which a token is renewed once: one that is refused again says nothing about the signature. */
export async function accessOf(userId: number, contId: number | null): Promise<Access> {
  let token = await getValidToken(userId, contId);
  let isRenewed = false;
  return async (request) => {
    try {
      return await request(token);
    } catch (error) {
      if (!(error instanceof RefusedToken) || isRenewed) throw error;
      token = await getValidToken(userId, contId, token);
      isRenewed = true;
      return request(token);
    }
  };
}

/**
 * An access token that holds for another day at least, of this signature or of the user's first; another than the one
 * that was `refused`.
 */
export async function getValidToken(
  userId: number,
  contId: number | null,
  refused?: string,
): Promise<string> {
  const signature = await findSignature(userId, contId);
  // Each renewal ends the tokens before it: two at once would lose the signature.
  return (
    storedToken(signature, refused) ??
    renewals.run(signature.id, () => renewed(userId, signature.id, refused))
  );
}

/** Only its certificate opens the signature again. What it has fetched stays, and so do its companies. */
export class LostSignature extends Error {
  constructor({ label }: SignatureRow) {
    super(`${reconnectText} „${label}” din Setări → Semnături SPV.`);
  }
}

export async function ownSignature(userId: number, id: number | null): Promise<number> {
  const row = await getDatabase().get('SELECT id FROM efactura_conturi WHERE id = ? AND user_id = ?', [
    id,
    userId,
  ]);
  if (id === null || !row) throw new Refusal(404, 'Semnătura nu există');
  return id;
}

export async function renameSignature(userId: number, id: number, label: string): Promise<void> {
  await getDatabase().run('UPDATE efactura_conturi SET label = ? WHERE id = ? AND user_id = ?', [
    cutText(label, 100),
    id,
    userId,
  ]);
}

/** Its companies stay, and go on with the user's first signature. */
export async function removeSignature(userId: number, id: number): Promise<void> {
  await getDatabase().runTransaction(async (db) => {
    await db.run('UPDATE efactura_firms SET cont_id = NULL WHERE user_id = ? AND cont_id = ?', [userId, id]);
    await db.run('DELETE FROM efactura_conturi WHERE id = ? AND user_id = ?', [id, userId]);
  });
}

/** Names the signatures of the certificate with this serial number after its holder; gives how many there are. */
export async function nameByCertificate(userId: number, serial: string, holder: string): Promise<number> {
  let named = 0;
  for (const { id, cert_info } of await signaturesOf(userId)) {
    if (hexSerial(claimsIn(cert_info)?.serial) !== serial) continue;
    await renameSignature(userId, id, holder);
    named += 1;
  }
  return named;
}

/** Its digits, however they are written. */
export function hexSerial(text: unknown): string {
  return String(text ?? '')
    .toLowerCase()
    .replace(/[^\da-f]/g, '');
}

interface SignatureRow {
  id: number;
  label: string | null;
  access_token_enc: string | null;
  refresh_token_enc: string | null;
  access_expires_at: string | null;
  refresh_expires_at: string | null;
  connected_at: string | null;
  cert_info: string | null;
  refused_at: string | null;
}

const renewals = singleRuns<string>();
const day = 86_400;
const hour = 3_600_000;

function signaturesOf(userId: number): Promise<SignatureRow[]> {
  return Promise.resolve(
    getDatabase().all<SignatureRow>('SELECT * FROM efactura_conturi WHERE user_id = ? ORDER BY id', [userId]),
  );
}

async function findSignature(userId: number, contId: number | null): Promise<SignatureRow> {
  const signatures = await signaturesOf(userId);
  const signature = contId === null ? signatures[0] : signatures.find(({ id }) => id === contId);
  if (!signature) {
    throw new Error('Semnătura SPV nu există sau contul nu este conectat. Folosește „Conectează-te la SPV".');
  }
  return signature;
}

function isFresh({ access_expires_at }: SignatureRow): boolean {
  return (Date.parse(access_expires_at ?? '') || 0) - Date.now() > day * 1000;
}

/** Null where it has to be renewed. */
function storedToken(signature: SignatureRow, refused?: string): string | null {
  if (!isFresh(signature) || signature.refused_at) return null;
  const token = readableToken(signature.access_token_enc);
  return token === refused ? null : token;
}

/** Null for one that was encrypted under another key: the database comes from another computer. */
function readableToken(stored: string | null): string | null {
  try {
    return decryptToken(stored);
  } catch {
    return null;
  }
}

function isLost(signature: SignatureRow): boolean {
  const refreshToken = readableToken(signature.refresh_token_enc);
  return (
    signature.refused_at !== null || refreshToken === null || (refreshToken === '' && !isFresh(signature))
  );
}

async function renewed(userId: number, contId: number, refused?: string): Promise<string> {
  // Another caller may have renewed it since.
  const signature = await findSignature(userId, contId);
  const token = storedToken(signature, refused);
  if (token !== null) return token;
  const refreshToken = readableToken(signature.refresh_token_enc);
  if (!refreshToken) throw await lost(userId, signature);
  // The other companies of the same run need not ask again.
  if (Date.now() - Date.parse(signature.refused_at ?? '') < hour) throw new LostSignature(signature);
  const answer = await renewTokens(refreshToken).catch(async (error: unknown) => {
    if (!(error instanceof RefusedGrant)) throw error;
    console.error(`[eFactura] signature ${contId}:`, error.message);
    throw await lost(userId, signature);
  });
  const save = () => saveTokens(userId, answer, { contId }, signature);
  try {
    await save();
  } catch (error) {
    // Only these tokens still open the signature.
    console.error('[eFactura] Tokens not stored yet:', messageOf(error));
    tryLater(`e-Factura signature ${contId}`, () => save().catch(unlessRemoved));
  }
  return answer.access_token;
}

/** Notes it, and tells the user once. */
async function lost(userId: number, signature: SignatureRow): Promise<LostSignature> {
  const told = new LostSignature(signature);
  await getDatabase().runTransaction(async (db) => {
    const { changes } = await db.run(
      // Unless the certificate has brought new tokens meanwhile.
      "UPDATE efactura_conturi SET refused_at = ? WHERE id = ? AND COALESCE(refresh_token_enc, '') = ?",
      [isoTime(), signature.id, signature.refresh_token_enc ?? ''],
    );
    if (changes === 0 || signature.refused_at) return;
    await db.run(
      "INSERT INTO notifications (user_id, type, title, message, link) VALUES (?, 'efactura', ?, ?, '/setari')",
      [userId, reconnectText, `Prin semnătura „${signature.label}” nu se mai pot prelua facturi din SPV.`],
    );
  });
  return told;
}

function unlessRemoved(error: unknown): void {
  if (!(error instanceof Refusal)) throw error;
}

/** Those of a renewal take the place of the ones `renewed`: newer ones, which a certificate brought meanwhile, stay. */
async function saveTokens(
  userId: number,
  answer: TokenAnswer,
  { contId, label }: Wanted,
  renewed?: SignatureRow,
): Promise<number> {
  const now = Date.now();
  const inSeconds = (seconds: number) => isoTime(new Date(now + seconds * 1000));
  const claims = decodeJwtPayload(answer.access_token);
  const identity = extractCertInfo(claims);
  const signatures = await signaturesOf(userId);
  const tokens = {
    access_token_enc: encryptToken(answer.access_token),
    refresh_token_enc: encryptToken(answer.refresh_token ?? ''),
    access_expires_at: inSeconds(answer.expires_in ?? 90 * day),
    refresh_expires_at: inSeconds(365 * day),
    cert_info: JSON.stringify(claims ?? {}),
    refused_at: null,
    updated_at: isoTime(new Date(now)),
  };

  const id = contId ?? signatures.find((one) => isOfCertificate(one, identity))?.id;
  if (id) {
    const known = signatures.find((one) => one.id === id);
    if (!known) throw new Refusal(404, 'Semnătura nu există');
    if (!answer.refresh_token) {
      tokens.refresh_token_enc = known.refresh_token_enc ?? tokens.refresh_token_enc;
      tokens.refresh_expires_at = known.refresh_expires_at ?? tokens.refresh_expires_at;
    }
    const changes = Object.keys(tokens).map((column) => `${column} = ?`);
    await getDatabase().run(
      `UPDATE efactura_conturi SET ${changes.join(', ')}
       WHERE id = ? AND user_id = ? ${renewed ? 'AND refresh_token_enc = ?' : ''}`,
      [...Object.values(tokens), id, userId, ...(renewed ? [renewed.refresh_token_enc] : [])],
    );
    await getDatabase().run(
      'UPDATE efactura_firms SET last_sync_error = NULL WHERE user_id = ? AND last_sync_error LIKE ?',
      [userId, `${reconnectText}%`],
    );
    return id;
  }
  const row = {
    user_id: userId,
    label: cutText(label?.trim() || labelOf(identity) || `Semnătura ${signatures.length + 1}`, 100),
    connected_at: tokens.updated_at,
    ...tokens,
  };
  const { lastInsertRowid } = await getDatabase().run(
    `INSERT INTO efactura_conturi (${Object.keys(row).join(', ')}) VALUES (${placeholders(Object.keys(row))})`,
    Object.values(row),
  );
  return lastInsertRowid;
}

function isOfCertificate({ cert_info }: SignatureRow, identity: CertificateIdentity | null): boolean {
  const serial = identity?.serie;
  return Boolean(serial) && extractCertInfo(claimsIn(cert_info))?.serie === serial;
}

function labelOf(identity: CertificateIdentity | null): string | null {
  if (!identity) return null;
  const { nume, emitent, serie } = identity;
  return nume || (emitent && serie ? `${emitent} …${serie.slice(-8)}` : serie);
}

/** Null for text that holds no claims. */
function claimsIn(cert_info: string | null): Record<string, unknown> | null {
  try {
    const claims = asRecord(JSON.parse(cert_info ?? ''));
    return claims && Object.keys(claims).length > 0 ? claims : null;
  } catch {
    return null;
  }
}

async function shown(row: SignatureRow): Promise<Signature> {
  const { id, connected_at, access_expires_at, refresh_expires_at } = row;
  const label = row.label ?? '';
  const identity = extractCertInfo(claimsIn(row.cert_info) ?? (await claimsOfToken(row)));
  const serial = identity?.serie;
  const label_auto =
    /^Semnătura( principală| \d+)?$/.test(label) || Boolean(serial && label.endsWith(serial.slice(-8)));
  return {
    id,
    label,
    label_auto,
    connected_at,
    access_expires_at,
    refresh_expires_at,
    lost: isLost(row),
    cert_nume: identity?.nume ?? null,
    cert_serie: serial ?? null,
    cert_emitent: identity?.emitent ?? null,
  };
}

/** Signatures of older versions have no claims of their own yet. */
async function claimsOfToken({
  id,
  access_token_enc,
}: SignatureRow): Promise<Record<string, unknown> | null> {
  try {
    const claims = decodeJwtPayload(decryptToken(access_token_enc));
    if (claims) {
      const text = JSON.stringify(claims);
      await getDatabase().run('UPDATE efactura_conturi SET cert_info = ? WHERE id = ?', [text, id]);
    }
    return claims;
  } catch {
    // It is listed all the same; whoever uses it hears what is wrong.
    return null;
  }
}
