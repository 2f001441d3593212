import type { NativeArtifactCommand, SavedResult } from '../../../window-contract/requests/artifactNative.ts';
import type { DesktopPreviewState } from '../../../window-contract/requests/views/desktopPreviews.ts';
import type { IsolatedImageViewState } from '../../../window-contract/viewers/isolatedImage.ts';
import type { Language } from '../../state/settings.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import { playedChats } from '../playedChats.ts';
import type { Scene, Step } from '../scenes.ts';

const TITLES = { en: 'The sailing club’s new website', zh: '帆船俱乐部的新网站' };
const version = { artifactId: 'a', artifactVersionId: 'v' };
const file = (filePath: string, byteLength: number) => ({ filePath, mimeType: 'text/html', byteLength });
const artifact = (language: Language) => ({
  ...version,
  title: TITLES[language],
  artifactKind: 'web_page',
  versionNumber: 2,
  fileCount: 3,
  files: [file('index.html', 12_400), file('img/harbour-in-the-morning.jpg', 1_840_000), file('style.css', 3_100)],
});
const result = (at: number, more: Partial<SavedResult> = {}): SavedResult => ({
  id: `r${at}`,
  artifactId: 'a',
  artifactVersionId: `v${at}`,
  kind: 'library',
  fileName: `Report ${at}.html`,
  displayPath: `~/Documents/VeskBrell Artifacts/Documents/Report ${at}.html`,
  savedAt: 0,
  isThere: true,
  ...more,
});
const saved = result(0, {
  artifactVersionId: 'v',
  kind: 'folder',
  fileName: 'Website',
  displayPath: '~/Downloads/Website',
});
const tell = (command: Partial<NativeArtifactCommand>): Step => ({
  emit: [
    'artifactNative:update',
    { commandId: 'c', action: 'package', ...version, phase: 'running', files: { done: 1, total: 3 }, ...command },
  ],
});

export const olderShown: DesktopPreviewState = {
  status: 'open',
  code: null,
  message: null,
  reason: null,
  mode: 'artifact',
  ...version,
  deliveredArtifactVersionId: 'older',
  projectId: null,
  runtimeBindingId: null,
  workspaceGrantId: null,
  runId: null,
  draftId: null,
  rendererOrigin: null,
  source: null,
};

const PAGES = {
  en: '<h1>The sailing club</h1><p>Come out on the water with us, every Saturday from May to September.</p><h2>Opening hours</h2><ul><li>Saturday, 10 to 16</li><li>Sunday, 12 to 18</li></ul><p>Boats and vests are there.</p>',
  zh: '<h1>帆船俱乐部</h1><p>五月到九月，每个星期六和我们一起出海。</p><h2>开放时间</h2><ul><li>星期六 10 点到 16 点</li><li>星期日 12 点到 18 点</li></ul><p>船和救生衣都准备好了。</p>',
};

const garden = (language: Language) => ({
  ...version,
  title: language === 'zh' ? '傍晚的花园' : 'Garden in the evening',
  artifactKind: 'image',
  versionNumber: 1,
  files: [1, 2].map(at => ({ filePath: `garden-${at}.png`, mimeType: 'image/png', byteLength: 950_000 })),
});
const pictureShown: IsolatedImageViewState = {
  status: 'open',
  viewId: 'v:0',
  code: null,
  zoom: 'fit',
  image: { mimeType: 'image/png', width: 1_536, height: 1_024, byteLength: 950_000 },
};

const answers =
  (results: SavedResult[] = [], made: (language: Language) => object = artifact) =>
  (language: Language): FakeAnswers => ({
    ...playedChats({
      language,
      history: [TITLES[language], language === 'zh' ? '网站做好了。' : 'The site is ready.'],
      messages: { 1: { assistantArtifact: made(language) } },
    }),
    'assistantArtifact:readSource': () => ({ success: true, text: PAGES[language] }),
    'artifactNative:savedResults': () => ({ success: true, value: results }),
    'artifactNative:openSaved': () => ({ success: false, code: 'native_artifact_open_failed' }),
  });
const openChat = { 'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' } };
const versionTab = (artifactVersionId: string) => ({
  id: artifactVersionId,
  kind: 'artifact',
  ref: {
    artifactId: 'a',
    artifactVersionId,
    title: `Website ${artifactVersionId}`,
    files: [file('index.html', 12_400)],
  },
});
const chat = (steps: Step[] = [], results: SavedResult[] = []): Scene => ({
  kept: openChat,
  answers: answers(results),
  steps: [{ wait: 400 }, ...steps],
});

export const artifactScenes: Readonly<Record<string, Scene>> = {
  artifact: chat([{ click: '.ResultCard [aria-haspopup]' }, { wait: 200 }]),
  'artifact-saving': chat([tell({})]),
  'artifact-saved': chat([{ click: '.ResultCard > .IconButton' }, { wait: 100 }], [{ ...saved, kind: 'library' }]),
  'artifact-failed': chat([
    tell({ phase: 'failed', failureCode: 'native_artifact_write_failed', trouble: 'disk_full', saved }),
  ]),
  'artifact-picture': {
    ...chat([{ click: '.ResultCard-open' }, { wait: 600 }, { emit: ['isolatedImage:viewState', pictureShown] }]),
    answers: language => ({
      ...answers([], garden)(language),
      'isolatedImage:open': () => ({ status: 'idle', viewId: null, code: null }),
    }),
  },
  /** Of several answers, and it doesn't work. */
  'artifact-broken': {
    ...chat([{ click: '.ResultCard-open' }, { wait: 600 }]),
    answers: language => ({
      ...answers([{ ...saved, kind: 'library' }], spoken => ({
        ...artifact(spoken),
        series: { supersededBy: { artifactId: 'b' } },
      }))(language),
      'conversation:artifactCondition': () => ({
        success: true,
        condition: { isBroken: true, isRepairing: false, notReady: null, converted: null },
      }),
    }),
  },
  'artifact-file': chat([
    ...[{ click: '.ResultCard-open' }, { wait: 600 }],
    { answer: ['contextMenu:popup', 'file:0'] },
    { click: '.PaneMenu' },
  ]),
  /** Hidden marks turn the end of its name round. */
  'artifact-turned': {
    ...chat(),
    answers: answers([], spoken => ({
      ...artifact(spoken),
      title: 'Bill\u202efdp.exe',
      files: [file('Bill\u202efdp.exe', 12_400)],
    })),
  },
  'artifact-view': chat([{ click: '.ResultCard-open' }, { wait: 600 }]),
  /** Each in a tab of its own. */
  'artifact-versions': {
    ...chat(),
    kept: {
      ...openChat,
      'pane.lena': [['c0', { tabs: ['v', 'w'].map(versionTab), shown: 0, isOpen: true, wish: 560 }]],
    },
  },
  /** Core can't show this version yet, and gives the one before it. */
  'artifact-older': chat([
    ...[{ click: '.ResultCard-open' }, { wait: 600 }],
    { emit: ['preview:desktopState', olderShown] },
  ]),
  'artifact-results': {
    kept: { 'place.lena': { route: { page: 'place', id: 'projects', at: null }, conversationId: null } },
    answers: answers([saved, result(1, { isThere: false }), ...Array.from({ length: 24 }, (_, at) => result(at + 2))]),
    steps: [{ wait: 400 }],
  },
};
