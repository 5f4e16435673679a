import type { Request, Response } from 'express';
import { confirmEmail } from '../../services/accounts/authService.ts';
import { messageOf } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';

const outcomes = {
  malformed: { status: 400, success: false, message: 'Token invalid.' },
  unknown: {
    status: 404,
    success: false,
    message: 'Link-ul de verificare este invalid sau a expirat.',
  },
  already: {
    status: 200,
    success: true,
    message: 'Emailul a fost deja verificat! Te poți autentifica.',
  },
  confirmed: {
    status: 200,
    success: true,
    message: 'Emailul a fost confirmat cu succes! Acum te poți autentifica.',
  },
  failed: {
    status: 500,
    success: false,
    message: 'Eroare internă. Te rugăm să încerci din nou.',
  },
};

/** Where the link of the confirmation mail leads. */
export async function showEmailConfirmation(request: Request, response: Response): Promise<void> {
  const { status, message, success } = outcomes[await outcomeOf(textOf(request.query.token))];
  response.status(status).type('html').send(verifyPage(message, success));
}

async function outcomeOf(token: string): Promise<keyof typeof outcomes> {
  if (token.length < 10) return 'malformed';
  try {
    return await confirmEmail(token);
  } catch (error) {
    console.error('[Verify Email Error]', messageOf(error));
    return 'failed';
  }
}

function verifyPage(message: string, success: boolean): string {
  return `<!doctype html>
<html lang="ro">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>Verificare Email — Corvanta</title>
  <style>
    body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f5f5f5;
      font-family: system-ui, -apple-system, 'Segoe UI', Roboto, sans-serif; }
    main { box-sizing: border-box; width: calc(100% - 32px); max-width: 440px; padding: 40px 32px; text-align: center;
      background: #fff; border-radius: 12px; box-shadow: 0 4px 24px rgb(0 0 0 / 8%); }
    .icon { font-size: 56px; line-height: 1; }
    h1 { margin: 20px 0 28px; font-size: 20px; line-height: 1.4; text-wrap: balance; color: ${success ? '#059669' : '#DC2626'}; }
    a { display: inline-block; padding: 12px 28px; border-radius: 8px; background: #2563EB; color: #fff;
      font-weight: 600; text-decoration: none; }
  </style>
</head>
<body>
  <main>
    <div class="icon" aria-hidden="true">${success ? '✅' : '❌'}</div>
    <h1>${message}</h1>
    <a href="/app/login">Mergi la autentificare</a>
  </main>
</body>
</html>`;
}
