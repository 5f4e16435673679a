/**
 * What the operator has set to nothing: whoever needs it hears that each time, the log once per start. Such a failure says
 * of itself that the log has it.
 */
export function ofUnset<Failure extends Error>(failure: Failure): Failure {
  noteUnset(`[Setări] ${failure.message}`);
  return Object.assign(failure, { isLogged: true });
}

export function noteUnset(line: string): void {
  if (noted.has(line)) return;
  noted.add(line);
  console.warn(line);
}

const noted = new Set<string>();
