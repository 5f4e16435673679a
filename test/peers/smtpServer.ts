import type { AddressInfo } from 'node:net';
import { simpleParser, type ParsedMail } from 'mailparser';
import { SMTPServer } from 'smtp-server';

export interface SmtpServerFaults {
  /** Answers every login with "535", whatever the password. */
  refuseLogin?: boolean;
  /** Takes the connection and never says a word. */
  neverGreet?: boolean;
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

  const server = new SMTPServer({
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    disableReverseLookup: true,
    closeTimeout: 100,
    onConnect(_session, greet) {
      if (!faults.neverGreet) greet();
    },
    onAuth(login, _session, answer) {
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
      simpleParser(stream).then((mail) => {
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
    close: () => new Promise<void>((resolve) => server.close(() => resolve())),
  };
}
