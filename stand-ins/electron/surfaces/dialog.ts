import { record } from './calls.ts';
import { host } from './host.ts';
import { openDialogPage, saveDialogPage } from './pages/filePage.ts';
import { errorBoxPage, messageBoxPage } from './pages/messageBoxPage.ts';
import { type Answers, ask } from './questions.ts';

type WithParent<Options, Result> = {
  (window: object, options: Options): Promise<Result>;
  (options: Options): Promise<Result>;
};

/** A box on a window that is disabled never shows and never settles, as on the real platforms. */
const isBlocked = (window: object | null) =>
  window !== null && 'isEnabled' in window && typeof window.isEnabled === 'function' && !window.isEnabled();

function withParent<Options, Result>(
  member: string,
  show: (options: Options) => Promise<Result>,
): WithParent<Options, Result> {
  return (first: object | Options, second?: Options) => {
    const [window, options] = second === undefined ? [null, first as Options] : [first as object, second];
    record(member, window, options);
    return isBlocked(window) ? new Promise(() => {}) : show(options);
  };
}

const showMessageBox = withParent<Electron.MessageBoxOptions, Electron.MessageBoxReturnValue>(
  'dialog.showMessageBox',
  async options => {
    const buttons = options.buttons?.length ? options.buttons : ['OK'];
    const box = { ...options, buttons, cancelId: options.cancelId ?? cancelButton(buttons) };
    const given = await ask('messageBox', () => messageBoxPage(box), options.signal);
    return {
      response: given ? buttonOf(buttons, given, box.cancelId) : box.cancelId,
      checkboxChecked: Boolean(options.checkboxLabel && (given?.checked ?? options.checkboxChecked)),
    };
  },
);

function cancelButton(buttons: string[]) {
  return Math.max(
    0,
    buttons.findIndex(label => /^(cancel|no)$/i.test(label)),
  );
}

function buttonOf(buttons: string[], { button }: Answers['messageBox'], cancelId: number) {
  const index = typeof button === 'number' ? button : buttons.indexOf(button);
  if (index in buttons) return index;
  process.emitWarning(`The message box has no button ${JSON.stringify(button)}, only ${JSON.stringify(buttons)}.`);
  return cancelId;
}

const showOpenDialog = withParent<Electron.OpenDialogOptions, Electron.OpenDialogReturnValue>(
  'dialog.showOpenDialog',
  async options => {
    const filePaths = (await ask('openDialog', () => openDialogPage(options))) ?? [];
    return { canceled: filePaths.length === 0, filePaths };
  },
);

const showSaveDialog = withParent<Electron.SaveDialogOptions, Electron.SaveDialogReturnValue>(
  'dialog.showSaveDialog',
  async options => {
    const filePath = (await ask('saveDialog', () => saveDialogPage(options))) ?? '';
    return { canceled: filePath === '', filePath };
  },
);

function showErrorBox(title: string, content: string) {
  record('dialog.showErrorBox', title, content);
  if (!host.isReady()) process.stderr.write(`${title}\n${content}\n`);
  else host.person?.ask(errorBoxPage(title, content), new AbortController().signal).catch(() => {});
}

export const dialog = { showMessageBox, showOpenDialog, showSaveDialog, showErrorBox };
