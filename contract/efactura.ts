/** Below /api. */
export interface EfacturaRoutes {
  /** Takes a company out of the synchronisation. */
  'DELETE /efactura/firms/:id': { ok: true };
}
