import type { Signature } from '../../../contract/efactura.ts';
import { decryptToken, encryptToken } from '../../base/secrets.ts';
import { singleRuns } from '../../base/work/background.ts';
import { tryLater } from '../../base/work/laterTries.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { cutText } from '../../utils/cutText.ts';
import { messageOf } from '../../utils/errors.ts';
import { placeholders } from '../../utils/lists.ts';
import { asRecord } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { exchangeCode, renewTokens, type TokenAnswer } from './authorisation.ts';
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

/** An access token that holds for another day at least, of this signature or of the user's first. */
export async function getValidToken(userId: number, contId: number | null): Promise<string> {
  const signature = await findSignature(userId, contId);
  if (isFresh(signature)) return decryptToken(signature.access_token_enc);
  // Each renewal ends the tokens before it: two at once would lose the signature.
  return renewals.run(signature.id, () => renewed(userId, signature.id));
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
}

const renewals = singleRuns<string>();
const day = 86_400;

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

async function renewed(userId: number, contId: number): Promise<string> {
  // Another caller may have renewed it since.
  const signature = await findSignature(userId, contId);
  if (isFresh(signature)) return decryptToken(signature.access_token_enc);
  const refreshToken = decryptToken(signature.refresh_token_enc);
  if (refreshToken === '') {
    throw new Error(`Tokenul semnăturii „${signature.label}" a expirat. Reconecteaz-o din pagina e-Factura.`);
  }
  const answer = await renewTokens(refreshToken);
  try {
    await saveTokens(userId, answer, { contId });
  } catch (error) {
    // Only these tokens still open the signature.
    console.error('[eFactura] Tokens not stored yet:', messageOf(error));
    tryLater(`e-Factura signature ${contId}`, () =>
      saveTokens(userId, answer, { contId }).catch(unlessRemoved),
    );
  }
  return answer.access_token;
}

function unlessRemoved(error: unknown): void {
  if (!(error instanceof Refusal)) throw error;
}

async function saveTokens(userId: number, answer: TokenAnswer, { contId, label }: Wanted): Promise<number> {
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
      `UPDATE efactura_conturi SET ${changes.join(', ')} WHERE id = ? AND user_id = ?`,
      [...Object.values(tokens), id, userId],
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
