/*
 * Lets signed-in users read their own audit log. The account id comes from the authenticated
 * request, not from the query, and the page size is kept between 1 and 200.
 */
import type { ActivityRoutes } from '../../../contract/activity.ts';
import { isDate } from '../../../contract/calendar.ts';
import { pageWanted } from '../../base/paging.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { getAuditLog } from '../../services/accounts/auditService.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** What the signed-in user did. */
export const activityRoutes = routesOf<ActivityRoutes>({
  'GET /audit-log': showJournal,
});

function showJournal(request: RequestTo<'GET /audit-log'>) {
  const { action, startDate, endDate, page, limit } = request.query;
  return getAuditLog(signedInUser(request).id, {
    action: textOf(action),
    startDate: dayOf(startDate),
    endDate: dayOf(endDate),
    ...pageWanted(page, limit, { usual: 50, least: 1, most: 200 }),
  });
}

/**
 * Empty text passes unchecked, while other text must satisfy isDate or the request ends with 400
 * before the log is read.
 */
function dayOf(value: unknown): string {
  const day = textOf(value);
  if (day !== '' && !isDate(day)) throw new Refusal(400, 'Dată invalidă');
  return day;
}
