import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { simpleParser, type ParsedMail } from 'mailparser';
import { SMTPServer } from 'smtp-server';

export interface SmtpServerFaults {
  /** Answers every login with "535", whatever the password. */
  refuseLogin?: boolean;
  /** Takes the connection and never says a word. */
  neverGreet?: boolean;
  /** Takes a mail only after so many milliseconds. */
  slow?: number;
  /** Takes a mail only when this has come. */
  until?: Promise<void>;
  /** Refuses this recipient with "550". */
  refuseRecipient?: string;
}

/** A received mail: its content, and the addresses that the envelope named. */
export type ReceivedMail = ParsedMail & { recipients: string[] };

/** A mail server on loopback. A mail stands in `mails` before its sender hears that it was taken. */
export async function startSmtpServer(faults: SmtpServerFaults = {}) {
  const user = 'expeditor@corvanta.test';
  const password = 'parola serverului de probă';
  const mails: ReceivedMail[] = [];
  const answered = new Set<ReceivedMail>();
  /** The passwords that were heard. */
  const logins: string[] = [];

  const server = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    disableReverseLookup: true,
    closeTimeout: 100,
    onConnect(_session, greet) {
      if (!faults.neverGreet) greet();
    },
    onAuth(login, _session, answer) {
      logins.push(login.password ?? '');
      const known = login.username === user && login.password === password;
      if (known && !faults.refuseLogin) answer(null, { user });
      else answer(new Error('Invalid username or password'));
    },
    onRcptTo({ address }, _session, answer) {
      if (address === faults.refuseRecipient) answer(new Error('No such user here'));
      else answer();
    },
    onData(stream, session, taken) {
      const recipients = session.envelope.rcptTo.map(({ address }) => address);
      simpleParser(stream).then(async (mail) => {
        await delay(faults.slow);
        await faults.until;
        mails.push({ ...mail, recipients });
        taken();
      }, taken);
    },
  });
  // A client that gives up is what some tests want to see.
  server.on('error', () => undefined);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  return {
    host: '127.0.0.1',
    port: (server.server.address() as AddressInfo).port,
    user,
    password,
    mails,
    logins,
    /** The next mail to an address in small letters, each answered once. Replies of the account routes do not wait for their mails. */
    async mailTo(address: string): Promise<ReceivedMail> {
      const isTo = ({ recipients }: ReceivedMail) => recipients.some((one) => one.toLowerCase() === address);
      for (;;) {
        const mail = mails.find((one) => !answered.has(one) && isTo(one));
        if (mail) {
          answered.add(mail);
          return mail;
        }
        await delay(5);
      }
    },
    close: () => new Promise<void>((resolve) => server.close(() => resolve())),
  };
}
