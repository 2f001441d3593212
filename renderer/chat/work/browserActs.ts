/** What the assistant did in a browser, where Core has no words for it in the language of the window. */
import { isAssistantRunBrowserToolStepId } from '../../../core-adapter/run-step-facts/browser/browserFacts.ts';
import type { IN_APP_BROWSER_TOOL_NAMES } from '../../../core-contracts/run-step-facts/browser/browserAction.ts';
import type { Text } from '../../words/useWords.ts';

interface Act {
  words: Exclude<Text, string>;
  /** It changed nothing. */
  isLook?: true;
}

const ACTS: Readonly<Record<(typeof IN_APP_BROWSER_TOOL_NAMES)[number], Act>> = {
  'browser.navigate': { words: { zh: '打开网页', en: 'Opened a page' } },
  'browser.back': { words: { zh: '返回上一页', en: 'Went back a page' } },
  'browser.forward': { words: { zh: '前往下一页', en: 'Went on a page' } },
  'browser.reload': { words: { zh: '刷新网页', en: 'Loaded the page again' } },
  'browser.tabs': { words: { zh: '切换标签页', en: 'Changed the tab' } },
  'browser.snapshot': { words: { zh: '查看网页', en: 'Looked at the page' }, isLook: true },
  'browser.screenshot': { words: { zh: '截取网页', en: 'Took a picture of the page' }, isLook: true },
  'browser.read': { words: { zh: '阅读网页', en: 'Read the page' }, isLook: true },
  'browser.click': { words: { zh: '点按', en: 'Clicked' } },
  'browser.type': { words: { zh: '填写', en: 'Filled in a field' } },
  'browser.select_option': { words: { zh: '选择', en: 'Made a choice' } },
  'browser.press_key': { words: { zh: '按键', en: 'Pressed a key' } },
  'browser.scroll': { words: { zh: '滚动网页', en: 'Scrolled the page' }, isLook: true },
  'browser.hover': { words: { zh: '移动指针', en: 'Moved the pointer' }, isLook: true },
  'browser.wait': { words: { zh: '等待网页', en: 'Waited for the page' }, isLook: true },
};

/** Null for a step that is none of a browser. */
export const browserAct = (stepId: string): Act | null =>
  isAssistantRunBrowserToolStepId(stepId) ? ACTS[stepId.slice('tool.'.length) as keyof typeof ACTS] : null;
