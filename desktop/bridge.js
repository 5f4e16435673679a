// Runs in the window's page before the page's own code: what a page may ask of the computer, how links leave the
// window, and what the program itself does in the page. `askShell` is the way out, and the program checks who asks.
(() => {
  // The program adds this script to frames too, such as the one `save` makes, and there it stops
  // here; the program refuses `askShell` from anything but the main frame anyway.
  if (globalThis !== globalThis.top) return;

  // For the program, on its splash page too.
  const tools = { ask, chooseFile, save };
  // Defined without flags, the property is neither writable nor configurable, so page code cannot
  // replace what the program calls by this name.
  Object.defineProperty(globalThis, 'shellTools', { value: tools });
  // The splash page has a file: address and so gets the tools but no bridge.
  if (!location.protocol.startsWith('http')) return;

  const request = (channel) => (argument) => globalThis.askShell(channel, argument);
  // The program's `tell` dispatches these events on the window: 'updater:progress' arrives as
  // 'shell:updater:progress'. Each call adds a listener that stays as long as the page, so a
  // callback given twice runs twice.
  const subscription = (channel) => (callback) =>
    addEventListener(`shell:${channel}`, ({ detail }) => callback(detail));

  globalThis.isDesktopShell = true;
  globalThis.desktopBridge = {
    openFileDialog: request('dialog:openFile'),
    openFolderDialog: request('dialog:openFolder'),
    getVersion: request('get-version'),
    getUserDataPath: request('get-user-data-path'),
    getChangelog: request('get-changelog'),
    createBackup: request('backup:create'),
    restoreBackup: request('backup:restore'),
    efacturaOauthGetCode: request('efactura:oauth-get-code'),
    checkForUpdates: request('updater:check'),
    downloadUpdate: request('updater:download'),
    installUpdate: request('updater:install'),
    onUpdateAvailable: subscription('updater:available'),
    onUpdateNotAvailable: subscription('updater:not-available'),
    onUpdateProgress: subscription('updater:progress'),
    onUpdateDownloaded: subscription('updater:downloaded'),
    onUpdateError: subscription('updater:error'),
    onNotice: subscription('notice'),
  };

  /** The program has one window: documents are saved, its own pages open here, everything else outside. */
  globalThis.open = (address) => {
    if (address) follow(address);
    return null;
  };

  const followClick = (event) => {
    // The page has followed it already.
    if (event.defaultPrevented) return;
    // The click may land on an icon or text inside the link, so the search goes from the innermost
    // element outwards. An anchor without an address has an empty `href` and is passed over.
    const link = event.composedPath().find((part) => part instanceof HTMLAnchorElement && part.href);
    if (!link || link.hasAttribute('download')) return;
    const { origin, pathname } = new URL(link.href);
    const newWindow =
      link.target === '_blank' || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    // '/app' and '/app/x' match, '/apple' does not.
    const isOwnPage = origin === location.origin && /^\/app(\/|$)/.test(pathname);
    if (isOwnPage && !newWindow) return;
    // Cancelled even for an own page wanted in a new window, which `follow` then loads in this
    // one.
    event.preventDefault();
    follow(link.href);
  };
  // A middle click fires auxclick, not click. Listening on the window, in the bubbling phase, lets
  // the page's handlers run first, which the check of `defaultPrevented` needs.
  for (const kind of ['click', 'auxclick']) addEventListener(kind, followClick);

  function follow(target) {
    const address = new URL(target, location.href);
    // A mailto: link ends here, and as `followClick` has cancelled the click, nothing happens.
    if (!/^https?:$/.test(address.protocol)) return;
    if (address.origin !== location.origin) void request('open')(address.href);
    else if (address.pathname.startsWith('/api/')) {
      // The `download` attribute makes the browser save the answer instead of leaving the page.
      Object.assign(document.createElement('a'), { href: address.href, download: '' }).click();
    } else if (/^\/app(\/|$)/.test(address.pathname)) location.assign(address.href);
    else void request('open')(address.href);
  }

  function ask({ title, message, detail, action }) {
    const dialog = document.createElement('dialog');
    dialog.setAttribute('aria-label', title);
    const style = 'font: 14px/1.5 var(--font, sans-serif); color: var(--text, #161c28);';
    dialog.style.cssText = `${style} background: var(--surface-raised, #fff); max-width: 30rem; margin: auto;
      padding: 24px; border: 1px solid var(--line, #e4e7ed); border-radius: 12px;
      box-shadow: 0 16px 48px rgb(16 22 35 / 0.3)`;
    const part = (name, text, css) => {
      // Set as text, never as markup: `detail` can carry values read from a chosen archive.
      const element = Object.assign(document.createElement(name), { textContent: text });
      element.style.cssText = css;
      return element;
    };
    const button = (text, css) =>
      part(
        'button',
        text,
        `${style} padding: 8px 16px; border-radius: 8px; border: 1px solid var(--line-strong, #c5cbd6);
         background: var(--surface, #fff); cursor: pointer; ${css}`,
      );
    const cancel = button('Anulează', '');
    const goAhead = button(action, 'background: #b3261e; border-color: #b3261e; color: #fff');
    const buttons = part('div', '', 'display: flex; justify-content: flex-end; gap: 8px; margin-top: 24px');
    buttons.append(cancel, goAhead);
    dialog.append(
      part('h2', title, 'font-size: 16px; margin: 0 0 8px'),
      part('p', message, 'font-weight: 600; margin: 0 0 8px'),
      part('p', detail, 'white-space: pre-line; margin: 0'),
      buttons,
    );
    document.body.append(dialog);
    return new Promise((resolve) => {
      cancel.onclick = () => dialog.close();
      goAhead.onclick = () => dialog.close('yes');
      // Every way out ends in this event. Only `goAhead` sets 'yes'; Escape and `cancel` leave the
      // return value empty, which counts as a no.
      dialog.onclose = () => {
        dialog.remove();
        resolve(dialog.returnValue === 'yes');
      };
      dialog.showModal();
      cancel.focus();
    });
  }

  /** A file has its path only for the program. */
  function chooseFile(accept) {
    return new Promise((resolve) => {
      const input = Object.assign(document.createElement('input'), { type: 'file', accept });
      // The program takes the path from a handle to this File object; null has no handle and means
      // that nothing was chosen.
      input.onchange = () => resolve(input.files[0] ?? null);
      // Without this, a cancelled dialog would leave the caller waiting forever.
      input.oncancel = () => resolve(null);
      // Browsers open the file dialog only on a user's gesture, which the caller claims with
      // `userGesture`.
      input.click();
    });
  }

  /** In a frame, since the page itself may have work under way that it would not leave. */
  function save(address) {
    // Nothing is returned: the program learns the outcome from the browser's download events,
    // matched by this address.
    const frame = Object.assign(document.createElement('iframe'), { src: address, hidden: true });
    document.body.append(frame);
    setTimeout(() => frame.remove(), 60_000);
  }
})();
