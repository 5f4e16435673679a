import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { extname, join, relative, sep } from 'node:path';
import express, { type Express, type NextFunction, type Request, type Response } from 'express';
import { withApiRoutes } from './apiDocumentation.ts';
import { companyPageLimiter, companyPages } from './companyPage.ts';
import { folders } from './config/folders.ts';
import { endWithCaller } from './middleware/caller.ts';
import { recordWidgetEvent } from './services/support/widgetTracker.ts';

/** Static content and public pages. */
export async function serveSites(app: Express): Promise<void> {
  app.get(['/', '/index.html'], showFrontPage);
  for (const page of publicPages) app.get([`/${page}`, `/${page}.html`], showPublicPage(page));
  app.get(
    '/cautare-firma/:slug',
    endWithCaller,
    companyPageLimiter,
    companyPages(() => landingPage('cautare-firma')),
  );
  if (existsSync(folders.landing)) serveLanding(app);
  // A running server gets its first release, too.
  app.use('/releases', express.static(folders.releases, { index: false }));
  if (existsSync(folders.client)) await serveClient(app);
  else await forwardToClientDevelopment(app);
  app.get(/^\/(?!api\/)/, pageNotFound);
}

/** Each is a file of the landing folder: its title and description, then its content from `<main>` on. */
const publicPages = [
  'termeni-si-conditii',
  'politica-confidentialitate',
  'politica-cookies',
  'cautare-firma',
  'widget-instalare',
  'documentatie-api',
  'conector-ai',
];

const neverCached = {
  'Cache-Control': 'no-cache, no-store, must-revalidate',
  Pragma: 'no-cache',
  Expires: '0',
};

function serveLanding(app: Express): void {
  app.get('/widget.js', (request, response) => {
    recordWidgetEvent(request, 'load');
    response.sendFile('widget.js', { root: folders.landing });
  });
  app.use(express.static(folders.landing, { index: false, redirect: false }));
}

/** A new build reaches browsers at their next page load: only files with a hash in their name are kept. */
function cachingOf(file: string): Record<string, string> {
  if (file === 'index.html') return neverCached;
  const time = /^assets[\\/]/.test(file) ? 'max-age=31536000, immutable' : 'max-age=3600';
  return { 'Cache-Control': `public, ${time}` };
}

async function serveClient(app: Express): Promise<void> {
  app.get('/app', (request, response, next) => {
    // With the query: mails link to "/app?tour=1".
    if (request.path === '/app') response.redirect(301, request.url.replace('/app', '/app/'));
    else next();
  });
  app.get(/^\/app\//i, sendPacked(await packedFiles()));
  app.use(
    '/app',
    express.static(folders.client, {
      index: false,
      redirect: false,
      // The headers below are the whole rule.
      cacheControl: false,
      setHeaders: (response, path) => void response.set(cachingOf(relative(folders.client, path))),
    }),
  );
  // A pattern, because a named part would refuse addresses with a lone "%".
  app.get(/^\/app\//i, sendEntryPage);

  function sendEntryPage(_request: Request, response: Response): void {
    response.set({ ...neverCached, 'Surrogate-Control': 'no-store' });
    response.sendFile('index.html', { root: folders.client, cacheControl: false });
  }
}

const packedForms = { br: '.br', gzip: '.gz' };

/** What the build has packed, two megabytes: to pack or read a file for each visitor takes time from all others. */
async function packedFiles(): Promise<Map<string, Buffer>> {
  const names = await readdir(folders.client, { recursive: true });
  const packed = names.filter((name) => Object.values(packedForms).includes(extname(name)));
  const contents = packed.map(async (name) => {
    return [name.replaceAll(sep, '/'), await readFile(join(folders.client, name))] as const;
  });
  return new Map(await Promise.all(contents));
}

function sendPacked(files: Map<string, Buffer>) {
  return (request: Request, response: Response, next: NextFunction): void => {
    response.vary('Accept-Encoding');
    const name = request.path.slice('/app/'.length);
    for (const [encoding, ending] of Object.entries(packedForms)) {
      const content = files.get(name + ending);
      // Parts are asked for by their place in the file itself.
      if (!content || request.headers.range || !request.acceptsEncodings(encoding)) continue;
      response
        .set({ ...cachingOf(name), 'Content-Encoding': encoding })
        .type(extname(name))
        .send(content);
      return;
    }
    next();
  };
}

async function forwardToClientDevelopment(app: Express): Promise<void> {
  const { createProxyMiddleware } = await import('http-proxy-middleware');
  app.use(
    createProxyMiddleware({
      target: 'http://localhost:5173',
      pathFilter: (path) => path === '/app' || path.startsWith('/app/'),
      changeOrigin: true,
      ws: true,
    }),
  );
}

async function showFrontPage(_request: Request, response: Response) {
  if (!(await sendLandingPage(response, 'index'))) response.redirect('/app');
}

function showPublicPage(page: string) {
  return async (request: Request, response: Response) => {
    if (!(await sendLandingPage(response, page))) await pageNotFound(request, response);
  };
}

/** Whoever reads pages gets one; a program that asked for a file gets a line. */
async function pageNotFound(request: Request, response: Response): Promise<void> {
  response.status(404);
  if (request.headers.accept?.includes('text/html') && (await sendLandingPage(response, '404'))) return;
  response.type('text').send('Pagina nu a fost găsită');
}

async function sendLandingPage(response: Response, name: string): Promise<boolean> {
  const page = await landingPage(name);
  if (page === null) return false;
  response.type('html').set('Cache-Control', 'public, max-age=0').send(page);
  return true;
}

/** Inside the frame that all public pages share; null when there is no such file. */
async function landingPage(name: string): Promise<string | null> {
  if (!existsSync(join(folders.landing, `${name}.html`))) return null;
  const [frame, page] = await Promise.all(
    ['frame', name].map((file) => readFile(join(folders.landing, `${file}.html`), 'utf8')),
  );
  const content = page!.search(/<main\b/);
  const whole = frame!
    .replace('<!-- head -->', () => page!.slice(0, content).trim())
    .replace('<!-- content -->', () => page!.slice(content).trim());
  return name === 'documentatie-api' ? withApiRoutes(whole) : whole;
}
