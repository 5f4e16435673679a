/*
 * Turns an authorization address into a code or an error text. The address is first checked
 * against the configured login, then visited in a private window. There a timer, the closing of
 * the window, each visited address and the page finally shown compete for one promise: the first
 * to settle it wins, and later calls do nothing.
 */
import { messageOf } from '../server/utils/errors.ts';
import type { PrivateWindow } from './shell.ts';

export type CodeAnswer = { ok: true; code: string } | { ok: false; error: string };

/**
 * Signs in at the tax authority with a certificate that the browser offers from this computer. Only addresses of
 * `loginAddress` are opened, and nobody but this program sees the code.
 */
export async function answerCode(
  argument: unknown,
  loginAddress: string,
  openWindow: () => Promise<PrivateWindow>,
): Promise<CodeAnswer> {
  try {
    const { authorizeUrl } = (argument ?? {}) as { authorizeUrl?: unknown };
    const address = new URL(typeof authorizeUrl === 'string' ? authorizeUrl : '');
    const login = new URL(loginAddress);
    // An origin is scheme, host and port together, so the same host over http or on another port
    // is refused too.
    if (address.origin !== login.origin) {
      throw new Error(`URL de autorizare invalid (se acceptă doar ${login.host}).`);
    }
    return { ok: true, code: await getAuthorizationCode(address.href, openWindow) };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

/** The time limit leaves room for typing the PIN of a token. */
export async function getAuthorizationCode(
  address: string,
  openWindow: () => Promise<PrivateWindow>,
  timeoutMs = 120_000,
): Promise<string> {
  const window = await openWindow();
  let timer: NodeJS.Timeout | undefined;
  try {
    return await new Promise<string>((resolve, reject) => {
      const fail = (text: string) => reject(new Error(text));
      timer = setTimeout(
        () => fail('Timeout la autorizarea ANAF (2 min). Verificați token-ul/PIN-ul.'),
        timeoutMs,
      );
      void window.closed.then(() => fail('Fereastra de autorizare a fost închisă.'));

      /** Whether an address brings the outcome; such a one is never asked. */
      const isOutcome = (visited: string): boolean => {
        const query = URL.canParse(visited) ? new URL(visited).searchParams : null;
        const code = query?.get('code');
        const error = query?.get('error');
        // A code wins over an error. An empty code counts as none, and without a description the
        // bare error, such as `access_denied`, is shown.
        if (code) resolve(code);
        else if (error) fail(`ANAF a refuzat autorizarea: ${query?.get('error_description') || error}`);
        return Boolean(code || error);
      };

      window
        .visit(address, (visited) => !isOutcome(visited))
        .then(
          async () => {
            const shown = await window.read();
            // The page that was finally shown may itself carry the outcome; only otherwise does
            // its text, or its address if it has none, explain the failure.
            if (isOutcome(shown.address)) return;
            const text = shown.text.replace(/\s+/g, ' ').trim().slice(0, 250) || shown.address;
            fail(
              'ANAF nu a returnat codul de autorizare. Cel mai probabil certificatul nu a fost prezentat sau nu e ' +
                `înrolat în SPV. Pagina: ${text}`,
            );
          },
          (error: unknown) => {
            // From `net::ERR_CONNECTION_RESET at …` this takes `ERR_CONNECTION_RESET`. An aborted
            // visit is no failure, since refusing the outcome's address can cause it; if nothing
            // is settled yet, the timer or the closed window decides.
            const reason = /net::(\w+)/.exec(messageOf(error))?.[1];
            if (reason !== 'ERR_ABORTED') fail(`Conexiune ANAF eșuată: ${reason ?? messageOf(error)}`);
          },
        );
    });
  } finally {
    clearTimeout(timer);
    // A failure to close is only logged, as throwing here would replace the code or the error
    // already found.
    await window.close().catch((error: unknown) => console.error('[e-Factura]', messageOf(error)));
  }
}
