/** Where an AI service finds the data that a key opens. */
export function connectorAddress(key: string): string {
  return `${location.origin}/api/mcp?api_key=${key}`;
}

/** The page that tells a client how to connect, with the address in it. */
export function clientConnectorLink(key: string): string {
  const code = btoa(connectorAddress(key)).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
  return `${location.origin}/conector-ai.html?c=${code}`;
}
