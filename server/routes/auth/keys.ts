import { Router, type Request, type Response } from 'express';
import { signedInUser } from '../../middleware/auth.ts';
import { clearAiKey, readAiSettings, saveAiSettings } from '../../services/accounts/aiSettings.ts';
import { clearApiKey, makeApiKey, readApiKey } from '../../services/accounts/apiKeys.ts';
import { fieldsOf, limitedText } from '../frame/fields.ts';

/** The key that opens this system to the user's programs, and the keys that open AI providers to the user. */
export const keyRoutes = Router();
keyRoutes.post('/generate-api-key', replaceApiKey);
keyRoutes.delete('/api-key', revokeApiKey);
keyRoutes.get('/api-key', showApiKey);
keyRoutes.get('/ai-settings', showAiSettings);
keyRoutes.put('/ai-settings', changeAiSettings);
keyRoutes.delete('/ai-settings/:provider', forgetAiKey);

async function replaceApiKey(request: Request, response: Response) {
  response.json({ api_key: await makeApiKey(signedInUser(request).id) });
}

async function revokeApiKey(request: Request, response: Response) {
  await clearApiKey(signedInUser(request).id);
  response.json({ success: true });
}

async function showApiKey(request: Request, response: Response) {
  response.json({ api_key: await readApiKey(signedInUser(request).id) });
}

async function showAiSettings(request: Request, response: Response) {
  response.json(await readAiSettings(signedInUser(request).id));
}

async function changeAiSettings(request: Request, response: Response) {
  const { model, ...rest } = fieldsOf(request);
  const change = model === undefined ? rest : { ...rest, model: limitedText(model, 'Model', 100) };
  await saveAiSettings(signedInUser(request).id, change);
  response.json({ success: true });
}

async function forgetAiKey(request: Request<{ provider: string }>, response: Response) {
  await clearAiKey(signedInUser(request).id, request.params.provider);
  response.json({ success: true });
}
