// The journeys' hand in an application that runs on Electron, loaded before it: by nothing but Electron's own API.
const { app, BrowserWindow, clipboard, ClipboardItem, dialog, Menu, Notification, shell, Tray } = require('electron');
const { playNames } = require('../../stand-ins/electron/playedNames.cjs');

// The application itself looks sites up too.
playNames(process.argv);

const pages = new Map();
app.on('web-contents-created', (_event, page) => {
  pages.set(page.id, page);
  page.once('destroyed', () => pages.delete(page.id));
});
const pageOf = id => {
  if (!pages.has(id)) throw new Error(`The page ${id} has gone.`);
  return pages.get(id);
};
/** The window that the person looks at. */
const front = () => BrowserWindow.getAllWindows().find(one => one.isVisible() && !one.getParentWindow());
const pause = ms => new Promise(resolve => setTimeout(resolve, ms));

/** What was asked of the system, in order. */
const calls = [];
const plain = value => JSON.parse(JSON.stringify(value ?? null, (_key, one) => (one?.webContents ? {} : one)));
const record = (member, args) => void calls.push({ number: calls.length + 1, member, args: args.map(plain) });

/** Answers of the person that wait for their question. Without one it closes at once, since nobody sits here. */
const answers = [];
const answer = (kind, given, afterMs = 0) => void answers.push({ kind, given, afterMs });
async function ask(kind) {
  const at = answers.findIndex(one => one.kind === kind);
  const [found] = at < 0 ? [] : answers.splice(at, 1);
  await pause(found?.afterMs ?? 0);
  return found?.given ?? null;
}

const play = (member, answered) => {
  dialog[member] = async (...args) => {
    const options = args.pop();
    record(`dialog.${member}`, [args[0] ?? null, options]);
    return answered(options);
  };
};
play('showMessageBox', async ({ buttons = ['OK'], cancelId, checkboxChecked = false }) => {
  const given = await ask('messageBox');
  const named = typeof given?.button === 'string' ? buttons.indexOf(given.button) : given?.button;
  const response = named ?? cancelId ?? 0;
  if (response < 0) throw new Error(`There is no button ${given.button} among ${buttons.join(', ')}.`);
  return { response, checkboxChecked: given?.checked ?? checkboxChecked };
});
play('showOpenDialog', async () => {
  const filePaths = await ask('openDialog');
  return { canceled: filePaths === null, filePaths: filePaths ?? [] };
});
play('showSaveDialog', async () => {
  const filePath = await ask('saveDialog');
  return { canceled: filePath === null, filePath: filePath ?? '' };
});
for (const member of ['openExternal', 'openPath', 'showItemInFolder']) {
  shell[member] = async (...args) => {
    record(`shell.${member}`, args);
    return '';
  };
}

/** Whoever plays the journey starts it again. */
app.relaunch = options => record('app.relaunch', [options]);

function click(menu, pick) {
  const [step, ...way] = typeof pick === 'string' ? [pick] : pick;
  const items = menu?.items ?? [];
  const found = typeof step === 'number' ? items[step] : items.find(({ id, label }) => id === step || label === step);
  // One name may lie anywhere in the menu.
  if (!found && typeof pick === 'string') return items.some(({ submenu }) => submenu && click(submenu, pick));
  if (!found?.enabled || !found.visible) return false;
  if (way.length > 0) return click(found.submenu, way);
  found.click();
  return true;
}
Menu.prototype.popup = async function ({ callback } = {}) {
  const pick = await ask('menu');
  if (pick !== null) click(this, pick);
  callback?.();
};

const shown = new Set();
Notification.prototype.show = function () {
  const { title, body } = this;
  record('notification.show', [{ title, body }]);
  shown.add(this);
  this.emit('show', {});
};
Notification.prototype.close = function () {
  if (shown.delete(this)) this.emit('close', {});
};

let trayMenu = null;
const { setContextMenu } = Tray.prototype;
Tray.prototype.setContextMenu = function (menu) {
  trayMenu = menu;
  return setContextMenu.call(this, menu);
};

const commands = {
  pages: () => [...pages.values()].map(page => ({ id: page.id, url: page.getURL(), title: page.getTitle() })),
  async loadedPage(inAddress = '', withinMs = 60_000) {
    for (const until = Date.now() + withinMs; ; await pause(20)) {
      const found = [...pages.values()].find(
        page => !page.isDestroyed() && !page.isLoading() && page.getURL() !== '' && page.getURL().includes(inAddress),
      );
      if (found) return found.id;
      if (Date.now() > until) throw new Error(`No page ${inAddress} was loaded within ${withinMs} ms.`);
    }
  },
  /** The application may have the page's one line already; then both speak over it. */
  async protocol(id, method, params) {
    const line = pageOf(id).debugger;
    if (!line.isAttached()) line.attach('1.3');
    try {
      return await line.sendCommand(method, params ?? {});
    } catch (error) {
      // At a person's press the application lets go of the page, and nobody hears any more that the press went well.
      if (method.startsWith('Input.') && !line.isAttached()) return {};
      throw error;
    }
  },
  /** What lies on top at this place of the window, and where that begins. */
  pageUnder({ x, y }) {
    const window = front();
    const isThere = view => {
      const { x: left, y: top, width, height } = view.getBounds();
      return view.webContents && view.getVisible() && x >= left && y >= top && x < left + width && y < top + height;
    };
    const view = window.contentView.children.findLast(isThere);
    const { x: left, y: top } = view?.getBounds() ?? { x: 0, y: 0 };
    return { id: (view ?? window).webContents.id, left, top };
  },
  leaveWindow: () => front().blur(),
  comeBack: () => front().focus(),

  /** Windows shuts down. True when it waits for the application, as it does for none without a window in sight. */
  endSession() {
    const windows = BrowserWindow.getAllWindows();
    const events = windows.map(window => {
      const event = { defaultPrevented: false, preventDefault: () => Object.assign(event, { defaultPrevented: true }) };
      window.emit('query-session-end', event);
      return event;
    });
    return events.some(event => event.defaultPrevented) && windows.some(window => window.isVisible());
  },

  /** The page's site asks who the person is, and the computer holds this certificate. Gives what the site learns. */
  askForCertificate: (id, subjectName) =>
    new Promise(resolve => {
      const page = pageOf(id);
      const held = { subjectName };
      const event = { defaultPrevented: false, preventDefault: () => Object.assign(event, { defaultPrevented: true }) };
      const answer = chosen => resolve(chosen?.subjectName ?? null);
      app.emit('select-client-certificate', event, page, page.getURL(), [held], answer);
      if (!event.defaultPrevented) answer(held);
    }),
  crash: id => pageOf(id).forcefullyCrashRenderer(),
  quit: () => app.quit(),

  answerMessageBox: (button, { checked, afterMs } = {}) =>
    answer('messageBox', button === null ? null : { button, checked }, afterMs),
  answerOpenDialog: paths => answer('openDialog', paths),
  answerSaveDialog: path => answer('saveDialog', path),
  answerMenu: (pick, afterMs) => answer('menu', pick, afterMs),
  clickApplicationMenu: pick => click(Menu.getApplicationMenu(), pick),
  applicationMenu: () => Menu.getApplicationMenu()?.items.map(({ id, label }) => ({ id, label })) ?? null,
  clickTray: pick => click(trayMenu, pick),
  notifications: () => [...shown].map(({ title, body }) => ({ title, body })),
  clickNotification(title) {
    const found = [...shown].findLast(one => one.title === title);
    if (!found) return false;
    shown.delete(found);
    return found.emit('click', {});
  },
  readClipboard: () => clipboard.readText(),
  fillClipboard(formats) {
    const items = Object.entries(formats).map(([type, data]) => [type, new Blob([data], { type })]);
    return clipboard.write([new ClipboardItem(Object.fromEntries(items))]);
  },

  calls: member => calls.filter(call => !member || call.member === member),
  async nextCall(member, after = 0, withinMs = 30_000) {
    for (const until = Date.now() + withinMs; ; await pause(20)) {
      const found = calls.find(call => call.member === member && call.number > after);
      if (found) return found;
      if (Date.now() > until) throw new Error(`${member} was not called within ${withinMs} ms.`);
    }
  },
};

process.on('message', async ({ surfaceRequest }) => {
  if (!surfaceRequest) return;
  const { id, name, args } = surfaceRequest;
  const respond = outcome => process.send?.({ surfaceResponse: { id, ...outcome } }, () => {});
  try {
    if (!Object.hasOwn(commands, name)) throw new Error(`Left out: Electron itself offers no ${name}.`);
    respond({ value: await commands[name](...args) });
  } catch (error) {
    respond({ error: error.message });
  }
});
process.channel?.unref();
process.once('disconnect', () => app.quit());
