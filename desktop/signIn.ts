import { messageOf } from '../server/utils/errors.ts';
import type { Shell } from './shell.ts';

/**
 * Takes the sign-in out of the window while its data are replaced: in those of another computer, the account with the
 * same number may be somebody else's. The returned function gives it back where it still belongs.
 */
export async function suspendSignIn(shell: Shell, origin: () => string, windowKey: string) {
  const { token, email } = await shell.run<{ token: string | null; email?: string }>(`(() => {
    const token = localStorage.getItem('token');
    localStorage.removeItem('token');
    return { token, email: JSON.parse(localStorage.getItem('user') ?? '{}').email };
  })()`);
  return async (isSameData: boolean) => {
    if (!token || !(isSameData || (await isAccountOf()))) return;
    await shell
      .run(`localStorage.setItem('token', ${JSON.stringify(token)})`)
      // The window was closed meanwhile: its user signs in again.
      .catch((error: unknown) => console.error('[Restore]', messageOf(error)));
  };

  async function isAccountOf(): Promise<boolean> {
    const headers = { Authorization: `Bearer ${token}`, Cookie: `corvanta_window=${windowKey}` };
    const reply = await fetch(`${origin()}/api/auth/me`, { headers }).catch(() => null);
    return reply?.ok === true && ((await reply.json()) as { email?: string }).email === email;
  }
}
