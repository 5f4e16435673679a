interface LookupReply {
  error?: string;
  found?: boolean;
  date_generale?: { denumire?: string };
}

/** The name under which the tax authority knows a company code, or why there is none. */
export async function lookUpCompany(code: string): Promise<{ name: string } | { error: string }> {
  let reply: Response;
  try {
    reply = await fetch(`/api/public/anaf/lookup/${code}`);
  } catch {
    return { error: 'Eroare la conexiunea cu ANAF' };
  }
  const body = (await reply.json().catch(() => ({}))) as LookupReply;
  if (!reply.ok) return { error: body.error || 'Eroare la interogarea ANAF' };
  const name = body.found && body.date_generale?.denumire;
  return name ? { name } : { error: 'CUI-ul nu a fost găsit pe ANAF' };
}

/** The digits of what was typed as a company code; empty when they cannot be one. */
export function companyCodeOf(text: string): string {
  const digits = text.replace(/\D/g, '');
  return digits.length >= 2 && digits.length <= 10 ? digits : '';
}
