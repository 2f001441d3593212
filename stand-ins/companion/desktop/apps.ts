import type { Acts, App, Display, Element, MenuItem, Rect, Role, Window } from './parts.ts';

export const DISPLAYS: readonly Display[] = [
  { id: 1, bounds: { x: 0, y: 0, width: 1440, height: 900 }, scaleFactor: 2 },
  { id: 2, bounds: { x: 1440, y: 0, width: 1280, height: 800 }, scaleFactor: 1 },
];

/** Folders that an open panel can go to. */
export const FOLDERS = ['~', '~/Desktop', '~/Documents', '~/Documents/Letters', '~/Downloads', '/Applications', '/tmp'];

const at = (x: number, y: number, width: number, height: number): Rect => ({ x, y, width, height });
const element = (role: Role, title: string, frame: Rect, more: Partial<Element> = {}): Element => ({
  role,
  title,
  frame,
  ...more,
});
const named = (window: Window, title: string) => window.elements.find(one => one.title === title)!;
const quits: MenuItem = { title: 'Quit', disabled: true };

const editorWindow = (title: string, x: number, y: number): Omit<Window, 'id'> => ({
  title,
  frame: at(x, y, 560, 380),
  elements: [
    element('AXTextArea', 'Text', at(16, 44, 528, 264), { value: '' }),
    element('AXButton', 'Save', at(16, 324, 96, 36), {
      press: (_, window) => {
        const { value = '' } = named(window, 'Text');
        named(window, 'Status').value = `Saved, ${[...value].length} characters`;
      },
    }),
    element('AXButton', 'Open...', at(128, 324, 110, 36), { press: (desktop, window) => desktop.openDialog(window) }),
    element('AXStaticText', 'Status', at(256, 332, 288, 20), { value: 'Not saved' }),
  ],
});

type Installed = Omit<App, 'pid' | 'windows'> & { path: string; opens: () => Omit<Window, 'id'>[] };

export const INSTALLED: readonly Installed[] = [
  {
    bundleId: 'com.apple.finder',
    name: 'Finder',
    path: '/System/Library/CoreServices/Finder.app',
    menus: [{ title: 'File', items: [{ title: 'New Finder Window', disabled: true }] }],
    opens: () => [],
  },
  {
    bundleId: 'com.apple.reminders',
    name: 'Reminders',
    path: '/System/Applications/Reminders.app',
    menus: [{ title: 'Reminders', items: [quits] }],
    opens: () => [
      {
        title: 'Reminders',
        frame: at(800, 380, 460, 400),
        elements: [
          element('AXTextField', 'New reminder', at(16, 56, 320, 32), { value: '' }),
          element('AXButton', 'Add', at(352, 56, 92, 32), { press: addReminder }),
          element('AXCheckBox', 'Buy milk', at(16, 96, 428, 28), { value: '0' }),
          element('AXCheckBox', 'Call the ferry office', at(16, 128, 428, 28), { value: '0' }),
        ],
      },
    ],
  },
  {
    bundleId: 'com.example.accounts',
    name: 'Accounts',
    path: '/Applications/Accounts.app',
    menus: [{ title: 'Accounts', items: [quits] }],
    opens: () => [
      {
        title: 'Sign in to Harbour Mail',
        frame: at(1560, 120, 520, 320),
        elements: [
          element('AXTextField', 'Email', at(24, 60, 472, 32), { value: 'person@example.com' }),
          element('AXSecureTextField', 'Password', at(24, 124, 472, 32), { value: 'correct horse' }),
          element('AXButton', 'Sign in', at(24, 188, 120, 36), {
            press: (_, window) => (named(window, 'Status').value = `Signed in as ${named(window, 'Email').value}`),
          }),
          element('AXStaticText', 'Status', at(24, 248, 472, 20), { value: 'Not signed in' }),
        ],
      },
    ],
  },
  {
    bundleId: 'com.apple.TextEdit',
    name: 'TextEdit',
    path: '/System/Applications/TextEdit.app',
    menus: [
      {
        title: 'File',
        items: [
          { title: 'New', choose: (desktop, app) => desktop.newWindow(app, editorWindow('Untitled 2', 160, 130)) },
          { title: 'Open...', choose: (desktop, app) => desktop.openDialog(app.windows.at(-1)!) },
          { title: 'Print...', disabled: true },
        ],
      },
      {
        title: 'Format',
        items: [{ title: 'Make Upper Case', choose: (_, app) => changeText(app, text => text.toUpperCase()) }],
      },
    ],
    opens: () => [editorWindow('Untitled', 100, 90)],
  },
  {
    bundleId: 'com.apple.calculator',
    name: 'Calculator',
    path: '/System/Applications/Calculator.app',
    menus: [{ title: 'Calculator', items: [quits] }],
    opens: () => [
      {
        title: 'Calculator',
        frame: at(520, 240, 240, 200),
        elements: [
          element('AXStaticText', 'Sum', at(16, 44, 208, 20), { value: '0' }),
          element('AXButton', 'Add one', at(16, 84, 208, 40), {
            press: (_, window) => (named(window, 'Sum').value = `${Number(named(window, 'Sum').value) + 1}`),
          }),
        ],
      },
    ],
  },
];

/** These run when the computer is turned on, the last one in front. */
export const RUNNING_AT_FIRST = [
  'com.apple.finder',
  'com.apple.reminders',
  'com.example.accounts',
  'com.apple.TextEdit',
];

function addReminder(_: Acts, window: Window): void {
  const field = named(window, 'New reminder');
  if (!field.value) return;
  const below = Math.max(...window.elements.map(({ frame }) => frame.y));
  window.elements.push(element('AXCheckBox', field.value, at(16, below + 32, 428, 28), { value: '0' }));
  field.value = '';
}

function changeText(app: App, change: (text: string) => string): void {
  const area = app.windows.at(-1)?.elements.find(({ role }) => role === 'AXTextArea');
  if (area) area.value = change(area.value ?? '');
}
