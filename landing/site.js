// Notes once where a visitor came from; the registration form sends it along.
(() => {
  const key = 'cv_src';
  try {
    if (localStorage.getItem(key)) return;
    const campaign = [...new URLSearchParams(location.search)].filter(([name]) => name.startsWith('utm_'));
    const fromOutside = document.referrer && new URL(document.referrer).host !== location.host;
    localStorage.setItem(
      key,
      JSON.stringify({
        r: fromOutside ? document.referrer : '',
        l: location.origin + location.pathname,
        u: new URLSearchParams(campaign).toString(),
      }),
    );
  } catch {
    // Without storage the visit goes on all the same.
  }
})();
