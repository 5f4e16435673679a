import type { Router } from 'vue-router';
import { inDesktopShell } from '../api/desktop.ts';
import type { TourStep } from '../content/tour.ts';
import type { StoredUser } from '../stores/session.ts';

/** Some steps are about the desktop program alone. */
export function isTold({ desktopOnly }: Pick<TourStep, 'desktopOnly'>): boolean {
  return !desktopOnly || inDesktopShell();
}

/** For a user who has neither finished nor skipped the tour. */
export function startsByItself(user: StoredUser | null): boolean {
  return (
    user !== null &&
    Number(user.onboarding_completed) !== 1 &&
    localStorage.getItem(tourMarker(user)) !== 'done'
  );
}

export function tourMarker(user: StoredUser | null): string {
  return `cv-onboarding-${user?.id ?? 'guest'}`;
}

/** The tour's first steps point at the home page, so it starts there. */
export async function startTour(router: Router): Promise<void> {
  if (router.currentRoute.value.name !== 'Dashboard') {
    await router.push({ name: 'Dashboard' }).catch(() => undefined);
    await wait(250);
  }
  window.dispatchEvent(new Event('cv:start-onboarding'));
}

const requested = 'cv_pending_tour';

/** An address with "?tour=1" asks for the tour; the wish waits for a sign-in, the address loses it. */
export function keepTourRequest(): void {
  const address = new URL(window.location.href);
  if (address.searchParams.get('tour') !== '1') return;
  sessionStorage.setItem(requested, '1');
  address.searchParams.delete('tour');
  window.history.replaceState(window.history.state, '', address);
}

export async function startRequestedTour(router: Router): Promise<void> {
  if (sessionStorage.getItem(requested) !== '1') return;
  sessionStorage.removeItem(requested);
  await wait(800);
  await startTour(router);
}

function wait(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
