(() => {
  const campaign = new URLSearchParams(
    [...new URLSearchParams(location.search)].filter(([name]) => /^(utm_.*|gclid|fbclid)$/.test(name)),
  ).toString();
  noteSource('cv_src');
  countVisit('cv_vizite');

  /** Notes once where a visitor came from; the registration form sends it along. */
  function noteSource(key) {
    try {
      if (localStorage.getItem(key)) return;
      const fromOutside = document.referrer && new URL(document.referrer).host !== location.host;
      localStorage.setItem(
        key,
        JSON.stringify({
          r: fromOutside ? document.referrer : '',
          l: location.origin + location.pathname,
          u: campaign,
        }),
      );
    } catch {
      // Without storage the visit goes on all the same.
    }
  }

  /** Tells the server of every page once, as long as the window is open. */
  function countVisit(key) {
    try {
      const counted = JSON.parse(sessionStorage.getItem(key) ?? '[]');
      if (counted.includes(location.pathname)) return;
      sessionStorage.setItem(key, JSON.stringify([...counted, location.pathname]));
      const visit = { path: location.pathname, referrer: document.referrer, utm: campaign };
      fetch('/api/public/pageview', {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        // The visitor may already be on the way to the next page.
        keepalive: true,
        body: JSON.stringify(visit),
      }).catch(() => undefined);
    } catch {
      // Without storage nothing is counted.
    }
  }
})();
