/** Keys that an accountant issues for a client's AI service: each opens one firm of the account and nothing else. */
export interface ClientKeyRoutes {
  'GET /mcp-chei': { chei: ClientKey[] };
  /** `cui` and `label`. */
  'POST /mcp-chei': Pick<ClientKey, 'cui' | 'label' | 'api_key'>;
  'DELETE /mcp-chei/:id': { ok: true };
}

export interface ClientKey {
  id: number;
  /** Digits alone. */
  cui: string;
  label: string | null;
  api_key: string;
  created_at: string;
  /** Null once the account holds no books of the firm. */
  denumire: string | null;
}
