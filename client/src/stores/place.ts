const key = 'cv_place';

/** The sign-in was ended by the server or in another window: the next one leads back to the page that is open now. */
export function rememberPlace(): void {
  const { pathname, search } = window.location;
  sessionStorage.setItem(key, pathname.replace(/^\/app/, '') + search);
}

/** The remembered address inside the client, once. */
export function takePlace(): string | null {
  const place = sessionStorage.getItem(key);
  sessionStorage.removeItem(key);
  return place;
}

/** Whether the sign-in page was reached because one has ended. */
export const hasLeftPlace = (): boolean => sessionStorage.getItem(key) !== null;
