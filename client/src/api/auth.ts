import type {
  NotificationRoutes,
  ProfileRoutes,
  SignInRoutes,
  TwoStepRoutes,
} from '../../../contract/account.ts';
import { authHttp } from './http.ts';
import { requestsTo } from './requests.ts';

/** The account routes; whoever is signed in sends the `headers` of the sign-in store along. */
export const { request: authRequest } = requestsTo<
  SignInRoutes & ProfileRoutes & TwoStepRoutes & NotificationRoutes
>({ http: authHttp });
