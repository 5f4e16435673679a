/*
 * Serves a company's preview picture as PNG, and answers in plain text when the code is invalid,
 * the picture is refused or making it fails.
 */
import { typedCui } from '../../../contract/companyCodes.ts';
import type { PreviewRoutes } from '../../../contract/serviceApis.ts';
import { companyPreview } from '../../services/registries/preview/index.ts';
import { messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';

/** The pictures that other sites show beside a link to a company's page. */
export const ogImage = routesOf<PreviewRoutes>({ 'GET /firma/:cui.png': showPreview });

async function showPreview({ params }: RequestTo<'GET /firma/:cui.png'>): Promise<ReplyWriter<Blob>> {
  const cui = typedCui(params.cui);
  if (cui === null) return refuse(400, 'CUI invalid');
  try {
    const { png, keptSeconds } = await companyPreview(cui);
    // 0 seconds gives `no-store`, 600 gives `public, max-age=600`, and from 3600 on a stale
    // picture may also be shown for a day while a new one is fetched.
    const kept =
      keptSeconds === 0
        ? 'no-store'
        : `public, max-age=${keptSeconds}${keptSeconds < 3600 ? '' : ', stale-while-revalidate=86400'}`;
    return (response) => response.set('Cache-Control', kept).type('png').end(png);
  } catch (error) {
    // A refusal keeps its own status and text; other errors are logged, and the caller learns only
    // the fixed message.
    if (error instanceof Refusal) return refuse(error.status, error.message);
    console.error('[og/firma]', messageOf(error));
    return refuse(500, 'OG image error');
  }
}

function refuse(status: number, text: string): ReplyWriter<Blob> {
  return (response) => response.status(status).type('text').end(text);
}
