import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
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
  if (existsSync(folders.client)) serveClient(app);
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

const packedForms = [
  { encoding: 'br', ending: '.br' },
  { encoding: 'gzip', ending: '.gz' },
];

/** A new build reaches browsers at their next page load: only files with a hash in their name are kept. */
function serveClient(app: Express): void {
  const entryPage = join(folders.client, 'index.html');
  const assets = join(folders.client, 'assets') + sep;
  app.get('/app', (request, response, next) => {
    // With the query: mails link to "/app?tour=1".
    if (request.path === '/app') response.redirect(301, request.url.replace('/app', '/app/'));
    else next();
  });
  const files = express.static(folders.client, {
    index: false,
    redirect: false,
    // The headers below are the whole rule.
    cacheControl: false,
    setHeaders(response, path) {
      if (path === entryPage) response.set(neverCached);
      else if (path.startsWith(assets)) response.set('Cache-Control', 'public, max-age=31536000, immutable');
      else response.set('Cache-Control', 'public, max-age=3600');
      response.vary('Accept-Encoding');
      const packed = packedForms.find(({ ending }) => path.endsWith(ending));
      if (!packed) return;
      response.set('Content-Encoding', packed.encoding);
      response.type(extname(path.slice(0, -packed.ending.length)));
    },
  });
  app.use('/app', sendPacked);
  // A pattern, because a named part would refuse addresses with a lone "%".
  app.get(/^\/app\//i, sendEntryPage);

  /** The build has packed its files once: doing so for each request takes memory and time from all others. */
  function sendPacked(request: Request, response: Response, next: NextFunction): void {
    const { url } = request;
    // Parts are asked for by their place in the file itself.
    const packed = packedForms.find(
      ({ encoding }) => !request.headers.range && request.acceptsEncodings(encoding),
    );
    if (!packed) return files(request, response, next);
    request.url = url.replace(/(?=\?|$)/, packed.ending);
    files(request, response, () => {
      request.url = url;
      files(request, response, next);
    });
  }

  function sendEntryPage(_request: Request, response: Response): void {
    response.set({ ...neverCached, 'Surrogate-Control': 'no-store' });
    response.sendFile('index.html', { root: folders.client, cacheControl: false });
  }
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
