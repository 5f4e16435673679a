import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { apiLimits, apiRoutes, type ApiRoute } from '../contract/apiReference.ts';
import { folders } from './config/folders.ts';
import { escHtml } from './utils/html.ts';

/** The replies that the documentation shows, by method and path; a test holds them against real ones. */
export const repliesFile = 'documentatie-api.json';

/** Completes the public documentation with the routes that the application lists as well. */
export async function withApiRoutes(page: string): Promise<string> {
  const text = await readFile(join(folders.landing, repliesFile), 'utf8');
  const replies = JSON.parse(text) as Record<string, unknown>;
  const limits = apiLimits.map((limit) => `<li>${escHtml(limit)}</li>`).join('');
  return page
    .replace('<!-- limits -->', () => `<ul>${limits}</ul>`)
    .replace('<!-- routes -->', () => apiRoutes.map((route) => sectionOf(route, replies)).join('\n'));
}

function sectionOf(route: ApiRoute, replies: Record<string, unknown>): string {
  const { method, path, alias, text } = route;
  const reply = JSON.stringify(replies[nameOf(route)], null, 2);
  return `<section>
    <h3>${method} ${escHtml(path)}${alias ? `<br>${method} ${escHtml(alias)}` : ''}</h3>
    <p>${escHtml(text)}</p>
    <details><summary>Răspuns</summary><pre tabindex="0">${escHtml(reply)}</pre></details>
  </section>`;
}

/** "GET /api/v1/raport-firma", without its query. */
export const nameOf = ({ method, path }: ApiRoute) => `${method} ${path.replace(/\?.*/, '')}`;
