import { asRecord } from '../../utils/records.ts';

/** What a token tells of the certificate it was issued for. */
export interface CertificateIdentity {
  nume: string | null;
  serie: string | null;
  emitent: string | null;
}

/** The claims of a token; null when it has none. They only name a certificate, so nobody checks who signed them. */
export function decodeJwtPayload(token: string): Record<string, unknown> | null {
  try {
    const [, payload = ''] = token.split('.');
    return asRecord(JSON.parse(Buffer.from(payload, 'base64url').toString('utf8')));
  } catch {
    return null;
  }
}

/**
 * Holder, serial number and issuer, from claims that the tax authority documents nowhere: every text in them is
 * looked at. Null when there is nothing of the kind.
 */
export function extractCertInfo(claims: unknown): CertificateIdentity | null {
  const found: CertificateIdentity = { nume: null, serie: null, emitent: null };
  const names: { path: string; name: DistinguishedName }[] = [];
  for (const [path, text] of textsIn(claims)) {
    const key = path.split('.').at(-1) ?? '';
    if (/(?:^|[,/+\s])CN\s*=/i.test(text)) names.push({ path, name: parseDn(text) });
    else if (key.includes('serial') && !found.serie) found.serie = text;
    else if (/^(issuer|emitent|idp)$/.test(key) && !/^https?:/.test(text) && !found.emitent) {
      found.emitent = text;
    } else if (/^(name|nume|fullname|full_name|cn)$/.test(key) && !found.nume) found.nume = text;
  }

  const issuers = names.filter(
    ({ path, name }) => /issuer|emitent|ca\b/.test(path) || isAuthority(name.CN) || isAuthority(name.O),
  );
  const subject = names.find((candidate) => !issuers.includes(candidate)) ?? names[0];
  const issuer =
    issuers.find((candidate) => candidate !== subject) ?? names.find((candidate) => candidate !== subject);
  if (subject) {
    const { name } = subject;
    found.nume = name.CN || found.nume;
    found.serie = name.SERIALNUMBER || name['2.5.4.5'] || name.SN || found.serie;
    const organisation = name.O || name.OU;
    if (!issuer && organisation && isAuthority(organisation)) found.emitent = organisation;
  }
  if (issuer) found.emitent = issuer.name.CN || issuer.name.O || found.emitent;
  return found.nume || found.serie || found.emitent ? found : null;
}

type DistinguishedName = Partial<Record<string, string>>;

/** "CN=Ana Pop, O=Firma, S.R.L." by its attributes: a comma cuts only where the next attribute begins. */
function parseDn(text: string): DistinguishedName {
  const attributes = text.split(/[,+]\s*(?=[a-z\d.]+\s*=)/i).map((piece) => {
    const [, name, value] = /^\s*([^=]*?)\s*=(.*)$/s.exec(piece) ?? [];
    return name === undefined ? [] : [[name.toUpperCase(), value?.trim()]];
  });
  return Object.fromEntries(attributes.flat()) as DistinguishedName;
}

function* textsIn(claims: unknown, path = ''): Generator<[path: string, text: string]> {
  for (const [name, value] of Object.entries(asRecord(claims) ?? {})) {
    const here = path + name.toLowerCase();
    if (typeof value === 'string') yield [here, value];
    else yield* textsIn(value, `${here}.`);
  }
}

function isAuthority(name: string | undefined): boolean {
  return name !== undefined && CA_CUNOSCUTE.test(name);
}

const CA_CUNOSCUTE =
  /certsign|digisign|trans\s*sped|transsped|alfatrust|alfasign|certdigital|decesoft|infocert|infonotary/i;
