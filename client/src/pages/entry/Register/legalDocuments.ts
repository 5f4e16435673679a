/** What an account is opened under: pages of the public site, each accepted on its own. */
export const legalDocuments = [
  { key: 'termeni', title: 'Termenii și Condițiile', address: '/termeni-si-conditii' },
  {
    key: 'confidentialitate',
    title: 'Politica de Confidențialitate',
    address: '/politica-confidentialitate',
  },
  { key: 'cookies', title: 'Politica de Cookies', address: '/politica-cookies' },
] as const;

export type LegalDocument = (typeof legalDocuments)[number];

/** The document's text as HTML, without the site around it. */
export async function readLegalDocument({ address }: LegalDocument): Promise<string> {
  const reply = await fetch(address);
  if (!reply.ok) throw new Error(`${address}: ${reply.status}`);
  const page = new DOMParser().parseFromString(await reply.text(), 'text/html');
  return (page.querySelector('.legal-content') ?? page.querySelector('main') ?? page.body).innerHTML;
}
