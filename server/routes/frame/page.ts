import type { HtmlPage } from '../../../contract/replies.ts';
import type { ReplyWriter } from './routes.ts';

/** A page that the server writes itself, such as `cardPage` and `outcomePage` of `base/html/`. */
export function page(html: string, status = 200): ReplyWriter<HtmlPage> {
  return (response) => void response.status(status).type('html').send(html);
}
