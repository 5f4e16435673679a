import { isNoted, note } from './notedUntil.ts';

/*
 * From which addresses of the network the owner of an account comes. Strangers who guess its password must not shut the owner out there.
 */

const year = 365 * 86_400_000;

export async function hasSignedInFrom(email: string, address: string): Promise<boolean> {
  return isNoted(placeOf(email, address));
}

export async function noteAddress(email: string, address: string): Promise<void> {
  await note(placeOf(email, address), Date.now() + year);
}

function placeOf(email: string, address: string): string {
  return `${email.toLowerCase()} ${address}`;
}
