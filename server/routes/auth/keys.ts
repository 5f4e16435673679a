/*
 * Maps the key routes to the account services, passing the signed-in user's id with each call. The
 * handlers hold no state; storing, masking and checking the keys is left to those services.
 */
import type { KeyRoutes } from '../../../contract/account.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { clearAiKey, readAiSettings, saveAiSettings } from '../../services/accounts/aiSettings.ts';
import { clearApiKey, makeApiKey, readApiKey } from '../../services/accounts/apiKeys.ts';
import { fieldsOf, limitedText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The key that opens this system to the user's programs, and the keys that open AI providers to the user. */
export const keyRoutes = routesOf<KeyRoutes>({
  'POST /generate-api-key': replaceApiKey,
  'DELETE /api-key': revokeApiKey,
  'GET /api-key': showApiKey,
  'GET /ai-settings': showAiSettings,
  'PUT /ai-settings': changeAiSettings,
  'DELETE /ai-settings/:provider': forgetAiKey,
});

/**
 * The new key is returned in the reply to the request that made it.
 */
async function replaceApiKey(request: RequestTo<'POST /generate-api-key'>) {
  return { api_key: await makeApiKey(signedInUser(request).id) };
}

async function revokeApiKey(request: RequestTo<'DELETE /api-key'>) {
  await clearApiKey(signedInUser(request).id);
  return done;
}

async function showApiKey(request: RequestTo<'GET /api-key'>) {
  return { api_key: await readApiKey(signedInUser(request).id) };
}

function showAiSettings(request: RequestTo<'GET /ai-settings'>) {
  return readAiSettings(signedInUser(request).id);
}

async function changeAiSettings(request: RequestTo<'PUT /ai-settings'>) {
  const { model, ...rest } = fieldsOf(request);
  // A missing model is left out of the change altogether, while an empty one is passed on and
  // clears the stored choice. A model name longer than 100 characters is refused.
  const change = model === undefined ? rest : { ...rest, model: limitedText(model, 'Model', 100) };
  await saveAiSettings(signedInUser(request).id, change);
  return done;
}

/**
 * The provider is passed on as it stands in the path; an unknown name such as toString ends in a
 * 400.
 */
async function forgetAiKey(request: RequestTo<'DELETE /ai-settings/:provider'>) {
  await clearAiKey(signedInUser(request).id, request.params.provider);
  return done;
}
