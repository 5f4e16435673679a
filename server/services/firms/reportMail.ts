/*
 * Mails the PDF report of an imported ledger file to the company it is about. The address is found
 * first, then room is taken in the quotas of sender and recipient, and only then is the PDF made
 * and sent; when that fails, the room is handed back. A missing address, a full quota and a failed
 * delivery reach the caller as a Refusal with an HTTP status and a Romanian text. The quotas also
 * serve mail that goes out through a connector's key, with narrower limits for the sender.
 */
import { buffer } from 'node:stream/consumers';
import { firmCode } from '../../../contract/companyCodes.ts';
import type { ReportSent } from '../../../contract/companyReport.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { withWholeFile } from '../../base/documents/wholeFile.ts';
import { safeEmail } from '../../base/mail/address.ts';
import { sendEmail } from '../../base/mail/emailService.ts';
import { quota } from '../../base/mail/quota.ts';
import { publicPage, wrapTemplate, type Mail } from '../../base/mail/frame.ts';
import { getDatabase } from '../../config/database.ts';
import { escHtml } from '../../utils/html.ts';
import { Refusal } from '../../utils/refusal.ts';
import { getUserSmtpConfig, reachedSmtpConfig } from '../accounts/smtpConfig.ts';
import { importRecord } from '../books/record.ts';
import { firmsByCode } from './firms.ts';
import {
  generateSaftPdf,
  periodLabel,
  reportFilename,
  type Language,
} from '../statements/saftPdfGenerator.ts';

/** Sends the company's report to the company, through the user's own mail server when there is one. */
export async function emailSaftReport(importId: number, userId: number, lang: Language): Promise<ReportSent> {
  const record = await importRecord(importId, 'ledger');
  const to = await reportAddress(record, userId);
  // Room is taken before the PDF is made, so a sender over the limit costs no rendering. It stands
  // outside the try because a refusal here leaves nothing to hand back.
  const giveBack = takeRoom(to, { userId });
  try {
    return await sendReport(record, to, userId, lang);
  } catch (error) {
    // A failed attempt does not count against sender or recipient, whether the PDF or the delivery
    // failed.
    giveBack();
    throw error;
  }
}

/** Where it goes: what the user has noted for the firm goes before what its file says. */
export async function reportAddress(record: ImportRow, userId: number): Promise<string> {
  const noted = (await firmsByCode(userId)).get(firmCode(record.cui))?.email;
  // A noted address that safeEmail turns down does not end the search: the one from the file is
  // tried next.
  const to = safeEmail(noted) ?? safeEmail(record.company_email);
  if (to === null) throw new Refusal(400, noAddress);
  return to;
}

/**
 * In milliseconds, so the daily windows below last 86,400,000.
 */
const hour = 3600_000;
/** An accountant may send some sixty reports on one day. */
const ofAccounts = { sends: quota(100, 24 * hour), receives: quota(5, hour), most: '100 de' };
/** A client sends an invoice now and then, in the accountant's name, who must be able to send his own meanwhile. */
const ofConnectors = { sends: quota(10, 24 * hour), receives: quota(5, hour), most: '10' };

interface Sender {
  userId: number;
  /** The client's key through which it is sent. */
  connector?: number | undefined;
}

/** Whoever wants to bother a stranger could write the address and the text into a file. */
export function takeRoom(to: string, { userId, connector }: Sender, what = 'rapoarte'): () => void {
  // Each set has its own recipient quota too, so what accounts send does not use up the five an
  // hour that connectors have for the same address.
  const { sends, receives, most } = connector ? ofConnectors : ofAccounts;
  const own = sends.take(connector ?? userId);
  if (!own) {
    const who = connector ? 'Prin acest conector s-au trimis' : 'Ați trimis';
    throw new Refusal(429, `${who} deja ${most} ${what} în ultimele 24 de ore. Încercați din nou mâine.`);
  }
  // Lower case makes different spellings of one address share a count.
  const recipient = receives.take(to.toLowerCase());
  if (!recipient) {
    // The sender's place was taken above and must go back, or a full recipient would eat into the
    // sender's daily number.
    own();
    throw new Refusal(
      429,
      `Au fost trimise deja 5 ${what} la ${to} în ultima oră. Încercați din nou peste o oră.`,
    );
  }
  return () => {
    own();
    recipient();
  };
}

async function sendReport(
  record: ImportRow,
  to: string,
  userId: number,
  lang: Language,
): Promise<ReportSent> {
  const content = await withWholeFile(
    () => generateSaftPdf(record.id, lang),
    ({ read }) => buffer(read()),
    { readsImport: true },
  );
  const report = { filename: reportFilename(record, lang), content, contentType: 'application/pdf' };
  const own = await getUserSmtpConfig(userId);
  // Falsy in two cases, which own tells apart below: he has no server of his own, or it could not
  // be reached.
  const smtpConfig = own && (await reachedSmtpConfig(own));
  const user = await getDatabase().get<Accountant>('SELECT email, name FROM users WHERE id = ?', [userId]);
  const { subject, html, replyTo } = reportMail(record, lang, user);
  const attachments = [report];
  // A server of his own that cannot be reached ends in a refusal; the default server does not step
  // in for it.
  const delivery =
    own && !smtpConfig
      ? null
      : // Through a server of his own, the accountant is the sender himself.
        await sendEmail(
          to,
          subject,
          html,
          smtpConfig ? { attachments, smtpConfig } : { attachments, replyTo },
        );
  if (!delivery) throw new Refusal(500, own ? ownServerFailed : defaultServerFailed);
  return { success: true, to, messageId: delivery.messageId, via: own ? 'own' : 'default' };
}

const noAddress =
  'Emailul firmei nu este disponibil — nu există nici în XML-ul SAF-T (Header > Company > Contact > Email), ' +
  'nici editat în Portofoliu clienți.';
const ownServerFailed = 'Trimiterea email-ului a eșuat. Verifică setările SMTP proprii în Setări.';
const defaultServerFailed =
  'Trimiterea email-ului a eșuat (SMTP neconfigurat sau eroare). Poți configura propriul server SMTP în Setări.';

interface Accountant {
  email: string;
  name: string | null;
}

/** The client knows the accountant, and answers to him. */
function reportMail(record: ImportRow, lang: Language, accountant: Accountant | null): Mail {
  const company = record.company_name || '—';
  const period = periodLabel(record);
  const { title, attached, during, sent, answer } = texts[lang];
  const site = `<a href="${escHtml(publicPage('/'))}">Corvanta</a>`;
  // Escaped here, because the sent texts put it into the HTML as it comes.
  const sender = escHtml(accountant?.name || accountant?.email || '—');
  return {
    replyTo: accountant?.email,
    subject: `${title} — ${company} (${period})`,
    html: wrapTemplate(
      `<h2>${title}</h2>
      <p>${attached} <strong>${escHtml(company)}</strong>, ${during} <strong>${escHtml(period)}</strong>.</p>
      <p>${sent(sender, site)}</p>`,
      { footer: answer, lang },
    ),
  };
}

/**
 * Both languages need the same keys, since reportMail picks the entry by lang and reads them all.
 */
const texts = {
  ro: {
    title: 'Raport financiar SAF-T',
    attached: 'Atașat găsiți raportul financiar pentru',
    during: 'perioada',
    sent: (sender: string, site: string) => `Raport trimis de ${sender} prin ${site}.`,
    answer: 'Puteți răspunde direct la acest email.',
  },
  en: {
    title: 'Financial report SAF-T',
    attached: 'Please find attached the financial report for',
    during: 'period',
    sent: (sender: string, site: string) => `Report sent by ${sender} through ${site}.`,
    answer: 'You can reply directly to this email.',
  },
};
